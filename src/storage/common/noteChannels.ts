import { event, type PageSide, request } from '../../bridge/channels.ts';
import type { SyncedRecord } from './syncedRecord.ts';

/** A note as it is kept. Times are UTC, as `2027-01-31 08:05:00`. */
export interface NoteItem extends SyncedRecord {
  id: number;
  title: string;
  content: string;
  /** What a language model made of the content, with the prompt and the content's hash at that time. */
  enhanced_content: string | null;
  enhancement_prompt: string | null;
  enhanced_at_content_hash: string | null;
  /** Written, taken down in a meeting, or made of an audio file. */
  note_type: 'personal' | 'meeting' | 'upload';
  source_file: string | null;
  audio_duration_seconds: number | null;
  folder_id: number | null;
  /** Lists, as JSON: what was said, and who was there. */
  transcript: string | null;
  participants: string | null;
  calendar_event_id: string | null;
  diarization_enabled: 0 | 1 | null;
  expected_speaker_count: number | null;
  created_at: string;
  updated_at: string;
  client_note_id: string;
}

/** What may be changed of a note once it is there. */
export const NOTE_CHANGES = [
  'title',
  'content',
  'enhanced_content',
  'enhancement_prompt',
  'enhanced_at_content_hash',
  'folder_id',
  'transcript',
  'calendar_event_id',
  'participants',
  'diarization_enabled',
  'expected_speaker_count',
  'sync_status',
  'deleted_at',
  'client_note_id',
  'cloud_id',
] as const satisfies (keyof NoteItem)[];

export type NoteUpdates = Partial<Pick<NoteItem, (typeof NOTE_CHANGES)[number]>>;

export const noteChannels = {
  saveNote: request<
    (
      title: string,
      content: string,
      noteType?: NoteItem['note_type'],
      sourceFile?: string | null,
      audioDuration?: number | null,
      folderId?: number | null,
    ) => { success: true; note: NoteItem }
  >('db-save-note', 6),
  getNote: request<(id: number) => NoteItem | null>('db-get-note', 1),
  getNotes: request<
    (noteType?: NoteItem['note_type'] | null, limit?: number, folderId?: number | null) => NoteItem[]
  >('db-get-notes', 3),
  updateNote: request<(id: number, updates: NoteUpdates) => { success: boolean; note?: NoteItem }>(
    'db-update-note',
    2,
  ),
  deleteNote: request<(id: number) => { success: boolean; id: number }>('db-delete-note', 1),
  searchNotes: request<(query: string, limit?: number) => NoteItem[]>('db-search-notes', 2),
  updateNoteCloudId: request<(id: number, cloudId: string) => NoteItem | undefined>(
    'db-update-note-cloud-id',
    2,
  ),
  onNoteAdded: event<NoteItem>('note-added'),
  onNoteUpdated: event<NoteItem>('note-updated'),
  onNoteDeleted: event<{ id: number }>('note-deleted'),
};

declare global {
  interface Bridge extends PageSide<typeof noteChannels> {}
}
