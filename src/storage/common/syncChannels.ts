import { type PageSide, request } from '../../bridge/channels.ts';
import type { AgentMessage, Conversation } from './conversationChannels.ts';
import type { FolderItem } from './folderChannels.ts';
import type { NoteItem } from './noteChannels.ts';
import type { TranscriptionItem } from './transcriptionChannels.ts';

/** A record as the cloud has it, under an id of its own. The client id is the same on every device. */
export type CloudCopy<T> = Partial<Omit<T, 'id'>> & { id?: string };

type Done = { success: true };
type Purged = { success: boolean; id: number };

/**
 * What a client of a cloud service needs: what waits to be uploaded, or to be deleted there; how to take over a copy;
 * and to note down what was done. A purged record is gone for good.
 */
export const syncChannels = {
  getPendingTranscriptions: request<() => TranscriptionItem[]>('db-get-pending-transcriptions'),
  getPendingTranscriptionDeletes: request<() => TranscriptionItem[]>('db-get-pending-transcription-deletes'),
  getTranscriptionByClientId: request<(clientId: string) => TranscriptionItem | null>(
    'db-get-transcription-by-client-id',
    1,
  ),
  upsertTranscriptionFromCloud: request<
    (cloudTranscription: CloudCopy<TranscriptionItem>) => TranscriptionItem
  >('db-upsert-transcription-from-cloud', 1),
  markTranscriptionSynced: request<(id: number, cloudId: string) => Done>('db-mark-transcription-synced', 2),
  hardDeleteTranscription: request<(id: number) => Purged>('db-hard-delete-transcription', 1),

  getPendingNotes: request<() => NoteItem[]>('db-get-pending-notes'),
  getPendingNoteDeletes: request<() => NoteItem[]>('db-get-pending-note-deletes'),
  getNoteByClientId: request<(clientNoteId: string) => NoteItem | null>('db-get-note-by-client-id', 1),
  upsertNoteFromCloud: request<(cloudNote: CloudCopy<NoteItem>, localFolderId: number | null) => NoteItem>(
    'db-upsert-note-from-cloud',
    2,
  ),
  markNoteSynced: request<(id: number, cloudId: string) => Done>('db-mark-note-synced', 2),
  /** It isn't tried again until it changes. */
  markNoteSyncError: request<(id: number) => Done>('db-mark-note-sync-error', 1),
  hardDeleteNote: request<(id: number) => Purged>('db-hard-delete-note', 1),

  getPendingFolders: request<() => FolderItem[]>('db-get-pending-folders'),
  getPendingFolderDeletes: request<() => FolderItem[]>('db-get-pending-folder-deletes'),
  getFolderByClientId: request<(clientFolderId: string) => FolderItem | null>(
    'db-get-folder-by-client-id',
    1,
  ),
  /** Every folder there is, to find the one that a note of the cloud belongs to. */
  getFolderIdMap: request<() => FolderItem[]>('db-get-folder-id-map'),
  upsertFolderFromCloud: request<(cloudFolder: CloudCopy<FolderItem>) => FolderItem>(
    'db-upsert-folder-from-cloud',
    1,
  ),
  markFolderSynced: request<(id: number, cloudId: string) => Done>('db-mark-folder-synced', 2),
  /** Its notes go with it. */
  hardDeleteFolder: request<(id: number) => Purged & { noteIds: number[]; name: string | null }>(
    'db-hard-delete-folder',
    1,
  ),

  getPendingConversations: request<() => Conversation[]>('db-get-pending-conversations'),
  getPendingConversationDeletes: request<() => Conversation[]>('db-get-pending-conversation-deletes'),
  getConversationByClientId: request<(clientId: string) => Conversation | null>(
    'db-get-conversation-by-client-id',
    1,
  ),
  /** Its messages become exactly these. */
  upsertConversationFromCloud: request<
    (cloudConversation: CloudCopy<Conversation>, messages?: CloudMessage[]) => Conversation
  >('db-upsert-conversation-from-cloud', 2),
  markConversationSynced: request<(id: number, cloudId: string) => Done>('db-mark-conversation-synced', 2),
  hardDeleteConversation: request<(id: number) => { success: boolean }>('db-hard-delete-conversation', 1),
};

export type CloudMessage = Partial<Pick<AgentMessage, 'role' | 'content' | 'created_at'>> & {
  metadata?: unknown;
};

declare global {
  interface Bridge extends PageSide<typeof syncChannels> {}
}
