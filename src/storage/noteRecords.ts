/*
 * Reads and writes the rows of the `notes` table, each method as one operation handed to `run`
 * with the message for its failure. Deleting only sets `deleted_at`, so the lists and the search
 * leave such rows out, while `getNote` and `updateNote` still reach them. Saving and updating
 * return the row as the database has it afterwards, with its defaults and times. Nobody is told of
 * a change here; that is up to the caller.
 */
import { randomUUID } from 'node:crypto';
import { NOTE_CHANGES, type NoteItem, type NoteUpdates } from './common/noteChannels.ts';
import type { Database } from './database.ts';
import { asQuery, asWords } from './searchQuery.ts';

/** The notes. A deleted one stays as a tombstone until the cloud has deleted its copy. */
export function noteRecords(database: Database) {
  const { run } = database.withScope('notes');
  return {
    saveNote: (
      title: string,
      content: string,
      noteType: NoteItem['note_type'] = 'personal',
      sourceFile: string | null = null,
      audioDuration: number | null = null,
      folderId: number | null = null,
    ) =>
      run('Error saving note', (sql) => {
        // Used only when no folder is given, and 0 counts as none: `0 || null` is null, so
        // `coalesce` goes on to the lookup. The name must belong to a default folder; if there is
        // none, `folder_id` stays null.
        const usualFolder = noteType === 'meeting' ? 'Meetings' : 'Personal';
        const note = sql.get`
          INSERT INTO notes
            (title, content, note_type, source_file, audio_duration_seconds, client_note_id, folder_id)
          VALUES (${title}, ${content}, ${noteType}, ${sourceFile}, ${audioDuration}, ${randomUUID()},
            coalesce(${folderId || null}, (SELECT id FROM folders WHERE name = ${usualFolder} AND is_default = 1)))
          RETURNING *` as unknown as NoteItem;
        return { success: true as const, note };
      }),

    /** A tombstone, too. */
    getNote: (id: number) =>
      run(
        'Error getting note',
        (sql) => (sql.get`SELECT * FROM notes WHERE id = ${id}` as NoteItem | undefined) ?? null,
      ),

    /** Finds the ids first: sorting moves rows about, and these hold whole notes. */
    getNotes: (noteType: NoteItem['note_type'] | null = null, limit = 100, folderId: number | null = null) =>
      run(
        'Error getting notes',
        (sql) =>
          sql.all`SELECT * FROM notes WHERE id IN (
              SELECT id FROM notes WHERE deleted_at IS NULL
                AND (${noteType || null} IS NULL OR note_type = ${noteType})
                AND (${folderId || null} IS NULL OR folder_id = ${folderId})
              ORDER BY julianday(updated_at) DESC, id DESC LIMIT ${limit}
            ) ORDER BY julianday(updated_at) DESC, id DESC` as unknown as NoteItem[],
      ),

    /** For going through all of them, a few at a time. */
    getNotesAfter: (id: number, limit: number) =>
      run(
        'Error getting notes',
        (sql) =>
          sql.all`SELECT * FROM notes WHERE id > ${id} AND deleted_at IS NULL
            ORDER BY id LIMIT ${limit}` as unknown as NoteItem[],
      ),

    /** In the order of their ids, without the deleted ones. */
    getNotesByIds: (ids: number[]) =>
      run(
        'Error getting notes by ids',
        (sql) =>
          sql.all`SELECT notes.* FROM json_each(${JSON.stringify(ids)}) AS wanted JOIN notes ON notes.id = wanted.value
            WHERE deleted_at IS NULL ORDER BY wanted.key` as unknown as NoteItem[],
      ),

    /** Of those written since then, or of all. */
    getNoteIds: (since = '0000-01-01'): number[] =>
      run('Error getting note ids', (sql) =>
        sql.all`SELECT id FROM notes WHERE deleted_at IS NULL AND julianday(updated_at) >= julianday(${since})
          ORDER BY julianday(updated_at) DESC, id DESC`.map(({ id }) => Number(id)),
      ),

    updateNote(id: number, updates: NoteUpdates): { success: boolean; note?: NoteItem } {
      // Column names go into the SQL as text, so they come from this fixed list and not from the
      // keys of `updates`. With `{ title: 'A', content: undefined, id: 99 }` only `title = ?` is
      // left. Undefined leaves a column alone; null is written.
      const columns = NOTE_CHANGES.filter((column) => updates[column] !== undefined);
      // Without columns the statement would begin with `SET ,` and fail. An empty change doesn't
      // move `updated_at` either.
      if (!columns.length) return { success: false };
      return run('Error updating note', (_, connection) => {
        const assignments = columns.map((column) => `${column} = ?`).join(', ');
        // The values follow the same `columns` array as the question marks, and the id comes last;
        // the two orders must stay equal.
        const [note] = connection
          .prepare(`UPDATE notes SET ${assignments}, updated_at = CURRENT_TIMESTAMP WHERE id = ? RETURNING *`)
          .all(...columns.map((column) => updates[column] as string | number | null), id);
        // An id without a row is a success with `note` undefined, so callers that need the note
        // have to look at it and not at `success`.
        return { success: true, note: note as unknown as NoteItem | undefined };
      });
    },

    deleteNote: (id: number) =>
      run('Error deleting note', (sql) => {
        // The condition on `deleted_at` makes a second deletion change no row: it answers
        // `success: false`, and the time of the first one stays.
        const { changes } = sql.run`
          UPDATE notes SET deleted_at = CURRENT_TIMESTAMP, updated_at = CURRENT_TIMESTAMP, sync_status = 'pending'
          WHERE id = ${id} AND deleted_at IS NULL`;
        return { success: changes > 0, id };
      }),

    searchNotes: (query: string, limit = 50): NoteItem[] =>
      run('Error searching notes', (sql) => {
        // A smaller `rank` is a better match in FTS5, so ascending order puts the best first.
        // Tombstones drop out before the limit counts.
        const search = (match: string) =>
          sql.all`SELECT notes.* FROM notes_fts JOIN notes ON notes.id = notes_fts.rowid
            WHERE notes_fts MATCH ${match} AND deleted_at IS NULL
            ORDER BY rank LIMIT ${limit}` as unknown as NoteItem[];
        const wanted = asQuery(query);
        // Nothing to search for, as with ` ?! `, finds nothing.
        if (!wanted) return [];
        try {
          // FTS5 reports a malformed query only when it runs, hence the attempt and the second
          // search. If that one fails as well, its error goes on to `run`.
          return search(wanted);
        } catch {
          return search(asWords(wanted)); // such as "black AND": what was written, not what it would mean
        }
      }),

    // Leaves `updated_at` alone, so the note keeps its place among the newest.
    updateNoteCloudId: (id: number, cloudId: string) =>
      run(
        'Error updating note cloud_id',
        (sql) =>
          sql.get`UPDATE notes SET cloud_id = ${cloudId} WHERE id = ${id} RETURNING *` as
            | NoteItem
            | undefined,
      ),
  };
}
