/*
 * Keeps the local rows of transcriptions, notes, folders and conversations in step with their
 * cloud copies. One generic helper builds the queries they share, and the outer function gives
 * them their public names and settles which columns a cloud copy may overwrite. A row with
 * sync_status 'pending' is read by the pending queries and turns 'synced', with its cloud_id, when
 * it is marked or when a cloud copy is written over it. A pending row with deleted_at set is a
 * deletion still to be sent, and it stays in the table until it is purged. Copies find their row
 * by the client id, not by the local id.
 */
import type { SQLInputValue } from 'node:sqlite';
import { SUCCESS } from '../bridge/outcome.ts';
import type { Conversation } from './common/conversationChannels.ts';
import type { FolderItem } from './common/folderChannels.ts';
import type { NoteItem } from './common/noteChannels.ts';
import type { CloudCopy, CloudMessage } from './common/syncChannels.ts';
import type { TranscriptionItem } from './common/transcriptionChannels.ts';
import type { Database } from './database.ts';

/**
 * An undefined value leaves its column out of the INSERT in `upsert`, while null is written as
 * NULL.
 */
type Values = Record<string, SQLInputValue | undefined>;

/** How each kind of record stands towards its copy in the cloud. */
export function syncRecords(database: Database) {
  const transcriptions = syncedTable<TranscriptionItem>(
    database,
    'transcription',
    'transcriptions',
    'client_transcription_id',
  );
  const notes = syncedTable<NoteItem>(database, 'note', 'notes', 'client_note_id');
  const folders = syncedTable<FolderItem>(database, 'folder', 'folders', 'client_folder_id');
  const conversations = syncedTable<Conversation>(
    database,
    'conversation',
    'agent_conversations',
    'client_conversation_id',
  );

  return {
    getPendingTranscriptions: transcriptions.getPending,
    getPendingTranscriptionDeletes: transcriptions.getPendingDeletes,
    getTranscriptionByClientId: transcriptions.getByClientId,
    // An empty `raw_text` becomes NULL and an empty status 'completed', but an empty `text` stays
    // as it is. `created_at` counts only when the row is new.
    upsertTranscriptionFromCloud: (copy: CloudCopy<TranscriptionItem>) =>
      transcriptions.upsert(
        copy,
        { text: copy.text ?? '', raw_text: copy.raw_text || null, status: copy.status || 'completed' },
        { created_at: copy.created_at },
      ),
    markTranscriptionSynced: transcriptions.markSynced,
    hardDeleteTranscription: transcriptions.purge,

    getPendingNotes: notes.getPending,
    getPendingNoteDeletes: notes.getPendingDeletes,
    getNoteByClientId: notes.getByClientId,
    // The folder comes separately as a local row id, because `folder_id` points at folders.id in
    // this database. It is among the replaced columns, so null takes an existing note out of its
    // folder. An empty title or content is kept, whereas the optional texts turn from '' into
    // NULL.
    upsertNoteFromCloud: (copy: CloudCopy<NoteItem>, localFolderId: number | null) =>
      notes.upsert(
        copy,
        {
          title: copy.title ?? null,
          content: copy.content ?? null,
          enhanced_content: copy.enhanced_content || null,
          enhancement_prompt: copy.enhancement_prompt || null,
          enhanced_at_content_hash: copy.enhanced_at_content_hash || null,
          transcript: copy.transcript || null,
          participants: copy.participants || null,
          calendar_event_id: copy.calendar_event_id || null,
          folder_id: localFolderId ?? null,
          diarization_enabled: copy.diarization_enabled ?? null,
          expected_speaker_count: copy.expected_speaker_count ?? null,
          updated_at: copy.updated_at,
        },
        {
          note_type: copy.note_type || 'personal',
          source_file: copy.source_file || null,
          audio_duration_seconds: copy.audio_duration_seconds || null,
          created_at: copy.created_at,
        },
      ),
    markNoteSynced: notes.markSynced,
    // A note in 'error' matches neither pending query, so it isn't offered again until something
    // sets it back to 'pending'.
    markNoteSyncError: (id: number) =>
      database.run('Error marking note sync error', (sql) => {
        sql.run`UPDATE notes SET sync_status = 'error' WHERE id = ${id}`;
        return SUCCESS;
      }),
    hardDeleteNote: notes.purge,

    getPendingFolders: folders.getPending,
    getPendingFolderDeletes: folders.getPendingDeletes,
    getFolderByClientId: folders.getByClientId,
    // Answers whole rows of the folders that aren't deleted, whatever their sync status.
    getFolderIdMap: () =>
      database.run(
        'Error getting folder id map',
        (sql) => sql.all`SELECT * FROM folders WHERE deleted_at IS NULL` as unknown as FolderItem[],
      ),
    // `is_default` is turned into 1 or 0 because node:sqlite can't bind a boolean. It only counts
    // for a new folder.
    upsertFolderFromCloud: (copy: CloudCopy<FolderItem>) =>
      folders.upsert(
        copy,
        {
          name: copy.name ?? null,
          sort_order: copy.sort_order || 0,
          updated_at: copy.updated_at || copy.created_at,
        },
        { is_default: copy.is_default ? 1 : 0, created_at: copy.created_at },
      ),
    markFolderSynced: folders.markSynced,
    // The notes go first, and RETURNING collects their ids while they are being deleted, for
    // callers that must tell others. `success` depends on the folder's row alone: an unknown id
    // gives false and a null name.
    hardDeleteFolder: (id: number) =>
      database.transact('Error hard deleting folder', (sql) => {
        const noteIds = sql.all`DELETE FROM notes WHERE folder_id = ${id} RETURNING id`.map((note) =>
          Number(note.id),
        );
        const [folder] = sql.all`DELETE FROM folders WHERE id = ${id} RETURNING name`;
        return {
          success: folder !== undefined,
          id,
          noteIds,
          name: (folder?.name as string | undefined) ?? null,
        };
      }),

    getPendingConversations: conversations.getPending,
    getPendingConversationDeletes: conversations.getPendingDeletes,
    getConversationByClientId: conversations.getByClientId,
    // The given messages replace the stored ones entirely, so leaving them out empties the
    // conversation.
    upsertConversationFromCloud: (copy: CloudCopy<Conversation>, messages: CloudMessage[] = []) =>
      database.transact('Error upserting conversation from cloud', (sql) => {
        // One moment serves for each missing time, so the conversation and its messages agree.
        const now = new Date().toISOString();
        const conversation = conversations.upsert(
          copy,
          {
            title: copy.title ?? 'Untitled',
            note_id: copy.note_id ?? null,
            updated_at: copy.updated_at ?? now,
          },
          { created_at: copy.created_at ?? now },
        );
        // The upsert has to come first: a new conversation has no local id before it, and the
        // messages are filed under that id.
        sql.run`DELETE FROM agent_messages WHERE conversation_id = ${conversation.id}`;
        for (const { role, content, metadata, created_at } of messages) {
          sql.run`INSERT INTO agent_messages (conversation_id, role, content, metadata, created_at)
            VALUES (${conversation.id}, ${role ?? 'user'}, ${content ?? ''},
              ${metadata ? JSON.stringify(metadata) : null}, ${created_at ?? now})`;
        }
        return conversation;
      }),
    markConversationSynced: conversations.markSynced,
    hardDeleteConversation: (id: number) => ({ success: conversations.purge(id).success }),
  };
}

/** What is the same for all of them. `name` is what the log calls one. */
function syncedTable<T>(database: Database, name: string, table: string, clientId: string) {
  // Table and condition become part of the SQL text, so they must come from code; only `values`
  // are bound.
  const select = (what: string, condition: string, ...values: SQLInputValue[]) =>
    database.run(
      `Error getting ${what}`,
      (_, connection) =>
        connection.prepare(`SELECT * FROM ${table} WHERE ${condition}`).all(...values) as unknown as T[],
    );
  return {
    getPending: () => select(`pending ${name}s`, "sync_status = 'pending' AND deleted_at IS NULL"),
    // A deleted row without a cloud_id has no known copy to delete there, so it isn't listed.
    getPendingDeletes: () =>
      select(
        `pending ${name} deletes`,
        "sync_status = 'pending' AND deleted_at IS NOT NULL AND cloud_id IS NOT NULL",
      ),
    // Deleted rows are found too, as deleted_at isn't looked at.
    getByClientId: (id: string): T | null => select(`${name} by client id`, `${clientId} = ?`, id)[0] ?? null,

    /** The cloud's copy wins in everything but `kept`, which only a new record takes from it. */
    upsert: (copy: CloudCopy<T>, replaced: Values, kept: Values): T =>
      database.run(`Error upserting ${name} from cloud`, (_, connection) => {
        const id = (copy as Values)[clientId];
        // SQLite doesn't treat two NULLs as a conflict, so without an id the upsert couldn't find
        // the existing row. An empty id is refused as well.
        if (!id) throw new Error(`The ${name} has no client id`);
        // These columns also overwrite an existing row. As the status is among them, a local
        // change that was still pending is replaced and no longer sent.
        const taken: Values = { ...replaced, cloud_id: copy.id ?? null, sync_status: 'synced' };
        const row: Values = { ...taken, ...kept, [clientId]: id };
        const columns = Object.keys(row).filter((column) => row[column] !== undefined); // the rest has defaults
        // Arrays in the template are joined by commas: the columns text and status give
        // "(text,status) VALUES (?,?)", and the values are bound in that same order. ON CONFLICT
        // needs a unique index on the client id column. RETURNING yields the row with its local
        // id, whether it was inserted or updated.
        const [record] = connection
          .prepare(
            `INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => '?')})
            ON CONFLICT (${clientId}) DO UPDATE SET
            ${Object.keys(taken).map((column) => `${column} = excluded.${column}`)} RETURNING *`,
          )
          .all(...columns.map((column) => row[column] as SQLInputValue));
        return record as T;
      }),

    // The cloud id is stored along with the status, since a later deletion is only listed when it
    // has one.
    markSynced: (id: number, cloudId: string) =>
      database.run(`Error marking ${name} synced`, (_, connection) => {
        connection
          .prepare(`UPDATE ${table} SET sync_status = 'synced', cloud_id = ? WHERE id = ?`)
          .run(cloudId, id);
        return SUCCESS;
      }),

    /** For good, and with all that belongs to it. */
    purge: (id: number) =>
      database.run(`Error hard deleting ${name}`, (_, connection) => {
        // No changed row means that the id was unknown, which is reported as `success: false` and
        // not as an error.
        const { changes } = connection.prepare(`DELETE FROM ${table} WHERE id = ?`).run(id);
        return { success: changes > 0, id };
      }),
  };
}
