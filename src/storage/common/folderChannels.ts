/*
 * Describes a stored folder, the requests that read or change folders, and the events that carry a
 * change to the windows. The global declaration merges the requests into the Bridge type, which
 * other channel files extend too.
 */
import { event, type PageSide, request } from '../../bridge/channels.ts';
import type { Failure } from '../../bridge/outcome.ts';
import type { SyncedRecord } from './syncedRecord.ts';

export interface FolderItem extends SyncedRecord {
  id: number;
  name: string;
  /** Comes with the application, and stays as it is. */
  is_default: 0 | 1;
  sort_order: number;
  created_at: string;
  updated_at: string;
  client_folder_id: string;
}

/**
 * Look at success first: only the successful answer is sure to carry a folder.
 */
export type FolderChange = { success: true; folder: FolderItem } | Failure;

/**
 * Deleting answers with noteIds beside the folder's own id. In the counts, a null folder_id stands
 * for the notes in no folder.
 */
export const folderChannels = {
  getFolders: request<() => FolderItem[]>('db-get-folders'),
  createFolder: request<(name: string) => FolderChange>('db-create-folder', 1),
  renameFolder: request<(id: number, name: string) => FolderChange>('db-rename-folder', 2),
  deleteFolder: request<(id: number) => { success: true; id: number; noteIds: number[] } | Failure>(
    'db-delete-folder',
    1,
  ),
  getFolderNoteCounts:
    request<() => { folder_id: number | null; count: number }[]>('db-get-folder-note-counts'),
};

/** Every window gets them, but no page listens: they are no part of its bridge. */
export const folderEvents = {
  created: event<FolderItem>('folder-created'),
  renamed: event<FolderItem>('folder-renamed'),
  deleted: event<{ id: number }>('folder-deleted'),
};

declare global {
  interface Bridge extends PageSide<typeof folderChannels> {}
}
