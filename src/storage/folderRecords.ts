/*
 * Keeps the folders table and the rules for changing it: names are trimmed, not empty and not used
 * twice, and default folders can be neither renamed nor deleted. A broken rule is returned as a
 * refusal, not thrown. Successful changes return the row as stored, or, for a deletion, the ids of
 * the notes that went too, so that the caller can pass them on.
 */
import { randomUUID } from 'node:crypto';
import type { SQLTagStore } from 'node:sqlite';
import { refuse } from '../bridge/outcome.ts';
import type { FolderChange, FolderItem } from './common/folderChannels.ts';
import type { Database } from './database.ts';

const find = (sql: SQLTagStore, id: number) =>
  sql.get`SELECT * FROM folders WHERE id = ${id}` as FolderItem | undefined;

/**
 * Tombstones count as well, so a deleted folder would hold on to its name if deleteFolder didn't
 * change it. The default of 0 leaves no folder out, since row ids count from 1.
 */
const isTaken = (sql: SQLTagStore, name: string, exceptId = 0): boolean =>
  sql.get`SELECT 1 FROM folders WHERE name = ${name} AND id <> ${exceptId}` !== undefined;

const TAKEN = 'A folder with that name already exists';

/** The folders of the notes. A deleted one that the cloud knows stays as a tombstone, with its name free again. */
export function folderRecords(database: Database) {
  const { run, transact } = database.withScope('notes');
  return {
    getFolders: () =>
      run(
        'Error getting folders',
        (sql) =>
          sql.all`SELECT * FROM folders WHERE deleted_at IS NULL
            ORDER BY sort_order, julianday(created_at), id` as unknown as FolderItem[],
      ),

    /** What a note's folder is called, deleted or not. */
    getFolderName: (id: number | null): string =>
      run('Error getting folder name', (sql) => (id && find(sql, id)?.name) || 'Personal'),

    createFolder: (text: string): FolderChange =>
      run('Error creating folder', (sql) => {
        // Null and undefined become an empty name and are refused, where String alone would make a
        // folder called "null".
        const name = String(text ?? '').trim();
        if (!name) return refuse('Folder name is required');
        if (isTaken(sql, name)) return refuse(TAKEN);
        // A new folder goes to the end: after a highest sort_order of 4 it gets 5, and in an empty
        // table it gets 1.
        const folder = sql.get`INSERT INTO folders (name, sort_order, client_folder_id)
          VALUES (${name}, (SELECT coalesce(max(sort_order), 0) + 1 FROM folders), ${randomUUID()})
          RETURNING *` as unknown as FolderItem;
        return { success: true, folder };
      }),

    renameFolder: (id: number, text: string): FolderChange =>
      run('Error renaming folder', (sql) => {
        const known = find(sql, id);
        const name = String(text ?? '').trim();
        if (!known) return refuse('Folder not found');
        if (known.is_default) return refuse('Cannot rename default folders');
        if (!name) return refuse('Folder name is required');
        // The folder itself is left out of the check, so giving it the name it already has is no
        // conflict.
        if (isTaken(sql, name, id)) return refuse(TAKEN);
        // Setting sync_status back to pending marks the row as changed since it was last synced.
        const folder = sql.get`
          UPDATE folders SET name = ${name}, sync_status = 'pending', updated_at = CURRENT_TIMESTAMP
          WHERE id = ${id} RETURNING *` as unknown as FolderItem;
        return { success: true, folder };
      }),

    /** Its notes go with it, for good: the cloud deletes those of a deleted folder itself. */
    deleteFolder: (id: number) =>
      transact('Error deleting folder', (sql) => {
        const folder = find(sql, id);
        if (!folder) return refuse('Folder not found');
        if (folder.is_default) return refuse('Cannot delete default folders');
        // The ids have to be collected by the deletion itself, because afterwards no row tells
        // which notes were in the folder.
        const notes = sql.all`DELETE FROM notes WHERE folder_id = ${id} RETURNING id`;
        if (folder.cloud_id) {
          // Folder 7 called "Work" becomes "__deleted_7_Work". The id keeps two tombstones apart
          // when a second "Work" is created and deleted later.
          sql.run`UPDATE folders SET name = ${`__deleted_${id}_${folder.name}`}, sync_status = 'pending',
            deleted_at = CURRENT_TIMESTAMP, updated_at = CURRENT_TIMESTAMP WHERE id = ${id}`;
        } else {
          // The cloud has never heard of this one, so no trace of it is needed.
          sql.run`DELETE FROM folders WHERE id = ${id}`;
        }
        return { success: true as const, id, noteIds: notes.map((note) => note.id as number) };
      }),

    // Folders without notes have no entry here, and notes without a folder are counted together
    // under null.
    getFolderNoteCounts: () =>
      run(
        'Error getting folder note counts',
        (sql) =>
          sql.all`SELECT folder_id, count(*) AS count FROM notes WHERE deleted_at IS NULL
            GROUP BY folder_id` as unknown as { folder_id: number | null; count: number }[],
      ),

    // Only the default folder counts, not one that somebody named "Meetings". Null if there is
    // none.
    getMeetingsFolder: () =>
      run(
        'Error getting meetings folder',
        (sql) =>
          (sql.get`SELECT id FROM folders WHERE name = 'Meetings' AND is_default = 1` as
            | { id: number }
            | undefined) ?? null,
      ),
  };
}
