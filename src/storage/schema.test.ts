/*
 * Checks what opening a database file does to it: a new file is set up, an old one is brought up
 * to date with its content, and one that can't be read is refused untouched. Most tests open the
 * file through `Database` and then look at it with a plain SQLite connection. The steps of the
 * schema are also run one by one on databases in memory. The last two tests concern the open
 * database: the size of its journal, and undoing an operation that fails halfway.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Database } from './database.ts';
import { steps, updateSchema } from './schema.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vorlen-database-'));
  file = join(folder, 'transcriptions.db');
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Everything in the file: its tables, and what they hold. */
function contentOf(path: string) {
  // A plain connection, since `Database` would update the schema and so change what is being
  // looked at.
  const database = new DatabaseSync(path);
  const tables = database.prepare("SELECT name FROM sqlite_schema WHERE type = 'table' ORDER BY name").all();
  const content = tables.map(({ name }) => [name, database.prepare(`SELECT * FROM "${name}"`).all()]);
  database.close();
  return Object.fromEntries(content);
}

/**
 * One start of the program as far as the file is concerned: the constructor does the work, and
 * closing lets the file go.
 */
function open(): void {
  new Database(file).close();
}

test('a new file holds two folders and an action, and another start changes nothing', () => {
  open();
  const first = contentOf(file);
  expect(first.folders).toMatchObject([
    {
      name: 'Personal',
      is_default: 1,
      sort_order: 0,
      client_folder_id: expect.stringMatching(/^[\da-f-]{36}$/),
    },
    { name: 'Meetings', is_default: 1, sort_order: 1 },
  ]);
  expect(first.actions).toMatchObject([{ name: 'Generate Notes', is_builtin: 1, icon: 'sparkles' }]);
  // The mask drops the bits for the kind of file and leaves the permissions: the owner may read
  // and write, nobody else anything.
  expect(statSync(file).mode & 0o777).toBe(0o600);
  open();
  // Compares whole tables, so a second start may neither add the default rows again nor give them
  // new ids.
  expect(contentOf(file)).toEqual(first);
});

test('a file of the first version keeps its content and gains the rest', () => {
  const old = new DatabaseSync(file);
  // Tables with fewer columns than now, and rows that are awkward to carry over: a built-in action
  // with an old prompt, a note without a folder, and the same address twice among the calendar
  // tokens.
  old.exec(`
    CREATE TABLE transcriptions (id INTEGER PRIMARY KEY AUTOINCREMENT, text TEXT NOT NULL,
      timestamp DATETIME DEFAULT CURRENT_TIMESTAMP, created_at DATETIME DEFAULT CURRENT_TIMESTAMP);
    INSERT INTO transcriptions (text) VALUES ('Привет'), ('second');
    CREATE TABLE notes (id INTEGER PRIMARY KEY AUTOINCREMENT, title TEXT NOT NULL, content TEXT NOT NULL,
      note_type TEXT NOT NULL DEFAULT 'personal', updated_at DATETIME);
    INSERT INTO notes (title, content, updated_at) VALUES ('Список', 'молоко', '2020-01-01 00:00:00');
    CREATE TABLE folders (id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL UNIQUE,
      is_default INTEGER NOT NULL DEFAULT 0, sort_order INTEGER, created_at DATETIME);
    INSERT INTO folders (name, is_default, created_at) VALUES ('Personal', 1, '2019-01-01 00:00:00');
    CREATE TABLE actions (id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL, description TEXT,
      prompt TEXT NOT NULL, icon TEXT, is_builtin INTEGER, sort_order INTEGER);
    INSERT INTO actions (name, prompt, is_builtin) VALUES ('Summarise', 'Old prompt', 1), ('Mine', 'My prompt', 0);
    CREATE TABLE google_calendar_tokens (id INTEGER PRIMARY KEY AUTOINCREMENT, google_email TEXT NOT NULL,
      access_token TEXT, refresh_token TEXT, expires_at INTEGER, scope TEXT);
    INSERT INTO google_calendar_tokens (google_email) VALUES ('a@b.c'), ('a@b.c');
  `);
  old.close();

  const database = new Database(file);
  // The note is older than the search index, so it is found only if the update also filled the
  // index from the existing rows.
  const found = database.run(
    '',
    (sql) => sql.all`SELECT rowid FROM notes_fts WHERE notes_fts MATCH 'молоко'`,
  );
  expect(found).toHaveLength(1);
  database.close();
  const { transcriptions, notes, folders, actions, google_calendar_tokens } = contentOf(file);
  expect(transcriptions).toMatchObject([
    { text: 'Привет', has_audio: 0, status: 'completed', sync_status: 'pending' },
    { text: 'second' },
  ]);
  // Old rows get ids of their own, not one value shared by the whole column.
  expect(transcriptions[0].client_transcription_id).not.toBe(transcriptions[1].client_transcription_id);
  // The note lands in `Personal`, which has id 1, and filling in the folder doesn't pass for an
  // edit: its time stays.
  expect(notes).toMatchObject([{ folder_id: 1, updated_at: '2020-01-01 00:00:00' }]);
  // Folders had no such column, so the value comes from `created_at`.
  expect(folders).toMatchObject([{ updated_at: '2019-01-01 00:00:00' }]);
  // The old built-in action gives way to the present one; the action that a person wrote keeps its
  // prompt.
  expect(actions).toMatchObject([{ name: 'Generate Notes' }, { name: 'Mine', prompt: 'My prompt' }]);
  expect(google_calendar_tokens).toHaveLength(2); // without the index that they prevent
});

test('wherever an earlier version stopped, or a start that was cut off, the next one goes on', () => {
  // For each table that is synced, a text column that is enough to insert a row.
  const texts = { transcriptions: 'text', notes: 'title', folders: 'name', agent_conversations: 'title' };
  const columnsOf = (database: DatabaseSync) =>
    database
      .prepare(
        `SELECT tables.name AS "table", columns.name AS "column"
        FROM sqlite_schema AS tables, pragma_table_info(tables.name) AS columns ORDER BY 1, 2`,
      )
      .all();
  // What all steps give in one go, as the measure for the databases that stop on the way.
  const whole = new DatabaseSync(':memory:');
  updateSchema(whole);
  // `entries()` yields the index first. With `last` = 0 just the first step has run, with 1 the
  // first two, up to all of them.
  for (const [last] of steps.entries()) {
    const database = new DatabaseSync(':memory:');
    updateSchema(database, steps.slice(0, last + 1));
    // A table that a later step creates can't take a row yet.
    const there = Object.entries(texts).filter(([table]) =>
      columnsOf(database).some((column) => column.table === table),
    );
    // Inserted between the two updates, so the remaining steps have to carry a filled table and
    // not just an empty one.
    for (const [table, column] of there) database.exec(`INSERT INTO ${table} (${column}) VALUES ('Привет')`);
    updateSchema(database);
    // Sorted by name, so it doesn't matter in which order the columns were added.
    expect(columnsOf(database)).toEqual(columnsOf(whole));
    for (const [table, column] of there) {
      const kept = database.prepare(`SELECT * FROM ${table} WHERE ${column} = 'Привет'`).all();
      // Exactly one row: neither lost nor doubled by the steps that followed.
      expect(kept).toMatchObject([{ sync_status: 'pending' }]);
    }
  }
});

/** A file of an earlier version, half of it written over. */
function damagedFile(): Buffer {
  const old = new DatabaseSync(file);
  // About 50,000 bytes of text spread over many pages, so there is plenty behind the middle to
  // damage.
  old.exec(`CREATE TABLE transcriptions (id INTEGER PRIMARY KEY AUTOINCREMENT, text TEXT NOT NULL);
    INSERT INTO transcriptions (text) VALUES ('${'word '.repeat(10_000)}')`);
  old.close();
  const content = readFileSync(file);
  // Fills from the middle to the end and repeats the text as needed. The head of the file stays
  // whole, so it still passes for a database at first sight.
  return content.fill('milk, bread ', content.length / 2);
}

// The contents come as functions because `damagedFile` needs `file`, which is set only before each
// test.
test.each([
  ['no database', () => Buffer.from('Shopping list: milk, bread'), 'file is not a database'],
  ['a damaged one', damagedFile, 'The database is damaged'],
])('a file that is %s stays as it is', (_name, makeContent, reason) => {
  const content = makeContent();
  writeFileSync(file, content);
  expect(open).toThrow(reason);
  expect(readFileSync(file).equals(content)).toBe(true);
  // Neither a journal nor a copy may be left beside the refused file.
  expect(readdirSync(folder)).toEqual(['transcriptions.db']);
});

test('the journal is emptied while records are only ever added', () => {
  const database = new Database(file);
  const text = 'x'.repeat(100_000);
  // Some 20 MB in all, far above the limit below, so the journal must have been moved into the
  // database and reused along the way.
  for (let i = 0; i < 200; i++) {
    database.run('', (sql) => sql.get`INSERT INTO transcriptions (text) VALUES (${text}) RETURNING id`);
  }
  // Measured while the database is open, as SQLite removes this file when the last connection
  // closes.
  expect(statSync(`${file}-wal`).size).toBeLessThan(6_000_000);
  database.close();
});

test('after a failure in the middle nothing of an operation stays', () => {
  const database = new Database(file);
  // The first insert succeeds and the second breaks the `NOT NULL` rule. Without a transaction
  // around both, `half` would stay.
  const fail = () =>
    database.transact('Error', (sql) => {
      sql.run`INSERT INTO transcriptions (text) VALUES ('half')`;
      sql.run`INSERT INTO transcriptions (text) VALUES (NULL)`;
    });
  expect(fail).toThrow('NOT NULL');
  expect(database.run('', (sql) => sql.all`SELECT * FROM transcriptions`)).toEqual([]);
  database.close();
  // After closing, an operation fails with a message of its own and its function isn't needed.
  expect(() => database.run('', () => 0)).toThrow('Database not initialized');
});
