/*
 * Brings a SQLite file to the current layout by running an ordered list of steps, each a function
 * of the connection. A step is SQL that bears repeating, a set of columns to add where they lack,
 * or a function where more has to be decided. A table comes before its later columns, and those
 * before the triggers, updates and indexes that use them. What is left to do is read from the file
 * itself. Whether it is finished is judged by the index that the last step makes, so a step
 * appended after that one goes unnoticed there unless the name changes too.
 */
import { randomUUID } from 'node:crypto';
import type { DatabaseSync } from 'node:sqlite';
import { debugLogger } from '../base/debugLogger.ts';
import { transaction } from './transaction.ts';

/**
 * Brings a file of any earlier version up to date. No version is stored: every step runs at every start, does what is
 * still to do, and leaves a finished file as it is.
 */
export function updateSchema(database: DatabaseSync, todo = steps): void {
  // SQL functions belong to the connection, not to the file, so this has to come before the loop:
  // the last steps call it. It isn't declared deterministic, so SQLite calls it anew for each row;
  // one value for all rows would break the unique indexes made right after.
  database.function('new_uuid', () => randomUUID());
  // One transaction for each step, not one for all: what earlier steps finished doesn't hang on a
  // later one, and the next run passes it by.
  for (const step of todo) transaction(database, () => step(database));
}

/** Whether the last step has been done before. */
export const isUpToDate = (database: DatabaseSync): boolean =>
  database.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'idx_transcriptions_client_id'").get() !==
  undefined;

/**
 * Synchronous, since the loop awaits nothing: what a step did must be there when the next one
 * begins.
 */
type Step = (database: DatabaseSync) => void;

/**
 * The SQL is fixed when the list is built and runs when the step is called. exec takes several
 * statements at once but binds no values, so the text must guard itself against a second run, by
 * IF NOT EXISTS or a WHERE clause.
 */
const run =
  (sql: string): Step =>
  (database) =>
    database.exec(sql);

/** Adds the columns that the table lacks, and says which those were. */
function addColumns(database: DatabaseSync, table: string, columns: Record<string, string>): string[] {
  const present = database.prepare('SELECT name FROM pragma_table_info(?)').all(table);
  // A new google_calendars table already has account_email, so of account_email and is_primary
  // only the second is missing there.
  const missing = Object.keys(columns).filter((column) => !present.some(({ name }) => name === column));
  // Names can't be bound, so they are put into the text; they come from the constants in this
  // module. SQLite adds a NOT NULL column only with a default that isn't null, which the rows
  // already there then show: has_audio is 0 for them.
  for (const column of missing) database.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${columns[column]}`);
  return missing;
}

/**
 * For steps that needn't know which columns were new; a step that does calls addColumns itself.
 */
const columns =
  (table: string, added: Record<string, string>): Step =>
  (database) => {
    addColumns(database, table, added);
  };

/** The one action that comes with the application. */
const GENERATE_NOTES = {
  name: 'Generate Notes',
  description: 'Clean up, structure, and enhance your notes',
  prompt:
    "Transform the provided content into clean, well-structured notes in markdown. Preserve the user's intent and all substantive information. Remove filler, small talk, false starts, and redundant content. For personal notes, improve grammar and structure for readability. For meeting transcripts, extract key discussion points, decisions, action items, and follow-ups.",
  key: 'notes.actions.builtin.generateNotes',
};

/**
 * Spread into four tables. The default holds for rows that were there before the column too, so
 * they all start as pending, and as not deleted. The inner quotes are part of the SQL.
 */
const SYNCED = { sync_status: "TEXT DEFAULT 'pending'", deleted_at: 'TEXT' };

/**
 * Changing a CREATE TABLE here does nothing to a file that has the table; a new column needs a
 * columns step. The notes_fts triggers run at each UPDATE of notes, also those of later steps that
 * fill folder_id and client_note_id. They first take the old text out of the index, which is only
 * right for a note that is in it, so the step that indexes the missing notes must stay before
 * those updates.
 */
export const steps: Step[] = [
  run(`CREATE TABLE IF NOT EXISTS transcriptions (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    text TEXT NOT NULL,
    timestamp DATETIME DEFAULT CURRENT_TIMESTAMP,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`),
  columns('transcriptions', {
    raw_text: 'TEXT',
    has_audio: 'INTEGER NOT NULL DEFAULT 0',
    audio_duration_ms: 'INTEGER',
    provider: 'TEXT',
    model: 'TEXT',
    status: "TEXT NOT NULL DEFAULT 'completed'",
    error_message: 'TEXT',
    error_code: 'TEXT',
  }),

  run(`CREATE TABLE IF NOT EXISTS notes (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    title TEXT NOT NULL DEFAULT 'Untitled Note',
    content TEXT NOT NULL DEFAULT '',
    note_type TEXT NOT NULL DEFAULT 'personal',
    source_file TEXT,
    audio_duration_seconds REAL,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`),
  columns('notes', {
    enhanced_content: 'TEXT',
    enhancement_prompt: 'TEXT',
    enhanced_at_content_hash: 'TEXT',
    cloud_id: 'TEXT',
  }),
  run(`CREATE VIRTUAL TABLE IF NOT EXISTS notes_fts USING fts5(
    title, content, enhanced_content, content='notes', content_rowid='id'
  )`),
  run(`
    CREATE TRIGGER IF NOT EXISTS notes_fts_insert AFTER INSERT ON notes BEGIN
      INSERT INTO notes_fts(rowid, title, content, enhanced_content)
      VALUES (new.id, new.title, new.content, new.enhanced_content);
    END;
    CREATE TRIGGER IF NOT EXISTS notes_fts_update AFTER UPDATE ON notes BEGIN
      INSERT INTO notes_fts(notes_fts, rowid, title, content, enhanced_content)
      VALUES ('delete', old.id, old.title, old.content, old.enhanced_content);
      INSERT INTO notes_fts(rowid, title, content, enhanced_content)
      VALUES (new.id, new.title, new.content, new.enhanced_content);
    END;
    CREATE TRIGGER IF NOT EXISTS notes_fts_delete AFTER DELETE ON notes BEGIN
      INSERT INTO notes_fts(notes_fts, rowid, title, content, enhanced_content)
      VALUES ('delete', old.id, old.title, old.content, old.enhanced_content);
    END;
  `),
  // Asked for its rows, the index itself would name every note; only its sizes tell which it holds.
  // That none is missing is known without reading the notes.
  run(`INSERT INTO notes_fts(rowid, title, content, enhanced_content)
    SELECT id, title, content, coalesce(enhanced_content, '') FROM notes
    WHERE EXISTS (SELECT 1 FROM notes WHERE id NOT IN (SELECT id FROM notes_fts_docsize))
    AND id NOT IN (SELECT id FROM notes_fts_docsize)`),

  run(`CREATE TABLE IF NOT EXISTS folders (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL UNIQUE,
    is_default INTEGER NOT NULL DEFAULT 0,
    sort_order INTEGER NOT NULL DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`),
  run(`INSERT INTO folders (name, is_default, sort_order)
    SELECT column1, 1, column2 FROM (VALUES ('Personal', 0), ('Meetings', 1))
    WHERE NOT EXISTS (SELECT 1 FROM folders)`),
  columns('notes', { folder_id: 'INTEGER REFERENCES folders(id)' }),
  run(`UPDATE notes SET folder_id = personal.id
    FROM (SELECT id FROM folders WHERE name = 'Personal' AND is_default = 1) AS personal
    WHERE folder_id IS NULL`),

  run(`CREATE TABLE IF NOT EXISTS actions (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL,
    description TEXT NOT NULL DEFAULT '',
    prompt TEXT NOT NULL,
    icon TEXT NOT NULL DEFAULT 'sparkles',
    is_builtin INTEGER NOT NULL DEFAULT 0,
    sort_order INTEGER NOT NULL DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`),
  columns('actions', { translation_key: 'TEXT' }),

  run(`CREATE TABLE IF NOT EXISTS agent_conversations (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    title TEXT NOT NULL DEFAULT 'Untitled',
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS agent_messages (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    conversation_id INTEGER NOT NULL REFERENCES agent_conversations(id) ON DELETE CASCADE,
    role TEXT NOT NULL CHECK (role IN ('user', 'assistant', 'system')),
    content TEXT NOT NULL,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_agent_messages_conversation ON agent_messages(conversation_id)`),
  columns('agent_messages', { metadata: 'TEXT' }),
  columns('agent_conversations', { archived_at: 'DATETIME', cloud_id: 'TEXT', note_id: 'INTEGER' }),
  run('CREATE INDEX IF NOT EXISTS idx_agent_conversations_note ON agent_conversations(note_id)'),

  (database) => {
    const { name, description, prompt, key } = GENERATE_NOTES;
    // The SELECT without a table gives one row, or none as soon as there is any action, even one
    // that isn't built in. Once all actions are gone, the next run puts this one back.
    database
      .prepare(
        `INSERT INTO actions (name, description, prompt, icon, is_builtin, sort_order, translation_key)
        SELECT ?, ?, ?, 'sparkles', 1, 0, ? WHERE NOT EXISTS (SELECT 1 FROM actions)`,
      )
      .run(name, description, prompt, key);
    // IS NOT also matches a key that is NULL, where <> would pass it over. Once the key is right
    // the row is left alone, so later edits of its name or prompt survive the next start. It
    // follows that new wording in GENERATE_NOTES under the same key doesn't reach a file that has
    // the action.
    database
      .prepare(
        `UPDATE actions SET name = ?1, description = ?2, prompt = ?3, translation_key = ?4
        WHERE is_builtin = 1 AND translation_key IS NOT ?4`,
      )
      .run(name, description, prompt, key);
  },

  run(`CREATE TABLE IF NOT EXISTS google_calendar_tokens (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    google_email TEXT NOT NULL UNIQUE,
    access_token TEXT NOT NULL,
    refresh_token TEXT NOT NULL,
    expires_at INTEGER NOT NULL,
    scope TEXT NOT NULL,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`),
  makeAccountsUnique,
  run(`CREATE TABLE IF NOT EXISTS google_calendars (
    id TEXT PRIMARY KEY,
    summary TEXT NOT NULL,
    description TEXT,
    background_color TEXT,
    is_selected INTEGER NOT NULL DEFAULT 1,
    sync_token TEXT,
    account_email TEXT,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`),
  columns('google_calendars', { account_email: 'TEXT', is_primary: 'INTEGER NOT NULL DEFAULT 0' }),
  run(`CREATE TABLE IF NOT EXISTS calendar_events (
    id TEXT PRIMARY KEY,
    calendar_id TEXT NOT NULL,
    summary TEXT,
    start_time TEXT NOT NULL,
    end_time TEXT NOT NULL,
    is_all_day INTEGER NOT NULL DEFAULT 0,
    status TEXT NOT NULL DEFAULT 'confirmed',
    hangout_link TEXT,
    conference_data TEXT,
    organizer_email TEXT,
    attendees_count INTEGER DEFAULT 0,
    synced_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`),
  columns('notes', { transcript: 'TEXT', calendar_event_id: 'TEXT' }),
  columns('calendar_events', { attendees: 'TEXT' }),
  columns('notes', {
    participants: 'TEXT',
    diarization_enabled: 'INTEGER',
    expected_speaker_count: 'INTEGER',
  }),

  run(`CREATE TABLE IF NOT EXISTS contacts (
    email TEXT PRIMARY KEY,
    display_name TEXT,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS speaker_profiles (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    display_name TEXT NOT NULL,
    email TEXT,
    embedding BLOB NOT NULL,
    sample_count INTEGER DEFAULT 1,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS speaker_mappings (
    note_id INTEGER NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
    speaker_id TEXT NOT NULL,
    profile_id INTEGER REFERENCES speaker_profiles(id) ON DELETE SET NULL,
    display_name TEXT NOT NULL,
    PRIMARY KEY (note_id, speaker_id)
  );
  CREATE TABLE IF NOT EXISTS note_speaker_embeddings (
    note_id INTEGER NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
    speaker_id TEXT NOT NULL,
    embedding BLOB NOT NULL,
    PRIMARY KEY (note_id, speaker_id)
  )`),

  columns('notes', { client_note_id: 'TEXT', ...SYNCED }),
  (database) => {
    // updated_at is for a folders table that was there without it. It gets no default, since ALTER
    // TABLE refuses CURRENT_TIMESTAMP for a table with rows.
    const added = addColumns(database, 'folders', {
      client_folder_id: 'TEXT',
      cloud_id: 'TEXT',
      ...SYNCED,
      updated_at: 'DATETIME',
    });
    // Only in the run that adds the column; otherwise each start would set the time of every
    // folder back to its creation.
    if (added.includes('updated_at')) database.exec('UPDATE folders SET updated_at = created_at');
  },
  columns('agent_conversations', { client_conversation_id: 'TEXT', ...SYNCED }),
  columns('transcriptions', { client_transcription_id: 'TEXT', cloud_id: 'TEXT', ...SYNCED }),
  ...[
    ['notes', 'client_note_id', 'idx_notes_client_note_id'],
    ['folders', 'client_folder_id', 'idx_folders_client_folder_id'],
    ['agent_conversations', 'client_conversation_id', 'idx_conversations_client_id'],
    ['transcriptions', 'client_transcription_id', 'idx_transcriptions_client_id'],
  ].map(([table, clientId, index]) =>
    run(`UPDATE ${table} SET ${clientId} = new_uuid() WHERE ${clientId} IS NULL;
      CREATE UNIQUE INDEX IF NOT EXISTS ${index} ON ${table}(${clientId})`),
  ),
];

/** Old files may lack it, and may hold an address twice; such a one goes on without. */
function makeAccountsUnique(database: DatabaseSync): void {
  // One row for each unique index, with its columns joined by commas, including the index that
  // SQLite makes for a UNIQUE in the table's definition. An index over two columns gives a text
  // with a comma, and so doesn't pass for one on google_email alone.
  const indexes = database
    .prepare(
      `SELECT (SELECT group_concat(name) FROM pragma_index_info(list.name)) AS columns
      FROM pragma_index_list('google_calendar_tokens') AS list WHERE list."unique"`,
    )
    .all();
  // A table created by the step before ends here, as does one that got its index below in an
  // earlier run. Columns are compared because the index names differ.
  if (indexes.some(({ columns }) => columns === 'google_email')) return;
  // An error that left this function would end the loop in updateSchema, and none of the steps
  // after it would run. When two rows share a google_email only this statement is undone, and the
  // transaction can go on.
  try {
    database.exec(
      'CREATE UNIQUE INDEX idx_google_calendar_tokens_email ON google_calendar_tokens(google_email)',
    );
  } catch (error) {
    const reason = { error: (error as Error).message };
    // The index is tried again at every run, so this entry returns until no google_email is there
    // twice.
    debugLogger.error('Migration: google_email unique index', reason, 'database');
  }
}
