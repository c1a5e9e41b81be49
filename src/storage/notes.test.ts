/*
 * Checks the records of notes and folders against a real database file, without the requests and
 * followers above them. Each test starts with a new database that holds the two default folders.
 * Where a test needs a state that the records don't offer, such as a chosen time or a cloud id, it
 * writes the SQL itself through `database.run`.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Database } from './database.ts';
import { folderRecords } from './folderRecords.ts';
import { noteRecords } from './noteRecords.ts';

let temporary: string;
let database: Database;
let notes: ReturnType<typeof noteRecords>;
let folders: ReturnType<typeof folderRecords>;
beforeEach(() => {
  temporary = mkdtempSync(join(tmpdir(), 'vorlen-notes-'));
  database = new Database(join(temporary, 'notes.db'));
  notes = noteRecords(database);
  folders = folderRecords(database);
});
// Closed first, so that no open file is in the way of removing the directory.
afterEach(() => {
  database.close();
  rmSync(temporary, { recursive: true });
});

const titles = (found: { title: string }[]) => found.map(({ title }) => title);
const idOf = (folder: string) => folders.getFolders().find(({ name }) => name === folder)?.id as number;

test('a note goes to the folder of its kind, and keeps every letter', () => {
  const { note } = notes.saveNote('Список 🛒', 'молоко\n\tハム');
  expect(note).toMatchObject({
    title: 'Список 🛒',
    content: 'молоко\n\tハム',
    note_type: 'personal',
    folder_id: idOf('Personal'),
    sync_status: 'pending',
    transcript: null,
  });
  expect(notes.getNote(note.id)).toEqual(note);
  expect(notes.saveNote('Call', '', 'meeting').note.folder_id).toBe(idOf('Meetings'));
  // A folder that is named wins over the one that the note's type would choose.
  const there = notes.saveNote('Call', '', 'meeting', null, null, idOf('Personal')).note;
  expect(there.folder_id).toBe(idOf('Personal'));
});

test('the newest notes come first, whichever way their time is written', () => {
  // Compared as text, the form with `T` would come first, because `T` sorts after a space. As
  // moments in time, 08:00 is the oldest of the three.
  for (const time of ['2027-01-01 20:00:00', '2027-01-01T08:00:00.000Z', '2027-01-01 12:00:00']) {
    const { id } = notes.saveNote(time, '').note;
    // Written directly, since `updateNote` would put the present time there.
    database.run('', (sql) => sql.run`UPDATE notes SET updated_at = ${time} WHERE id = ${id}`);
  }
  const newestFirst = ['2027-01-01 20:00:00', '2027-01-01 12:00:00', '2027-01-01T08:00:00.000Z'];
  expect(titles(notes.getNotes())).toEqual(newestFirst);
  // Folder 0 means no folder filter, as null does.
  expect(titles(notes.getNotes(null, 1, 0))).toEqual(newestFirst.slice(0, 1));
  expect(notes.getNotes('meeting')).toEqual([]);
  expect(notes.getNotes(null, 100, idOf('Meetings'))).toEqual([]);
});

test('a change touches what it names, and only what may be changed', () => {
  const { id } = notes.saveNote('Plan', 'text').note;
  // `title` and `transcript` are written, the latter as null; `content` is undefined and stays;
  // `id` and `created_at` aren't columns that an update may name.
  const changes = { title: 'План', transcript: null, content: undefined, id: 99, created_at: 'never' };
  expect(notes.updateNote(id, changes)).toMatchObject({
    success: true,
    note: { id, title: 'План', content: 'text', created_at: expect.stringMatching(/^\d/) },
  });
  // The type can't be changed, so no column is left and nothing runs.
  expect(notes.updateNote(id, { note_type: 'meeting' } as object)).toEqual({ success: false });
  // No row has this id, which isn't a failure but leaves `note` undefined.
  expect(notes.updateNote(99, { title: 'nobody' })).toEqual({ success: true, note: undefined });
});

test('a deleted note is found by its id alone', () => {
  const { id } = notes.saveNote('Plan', 'text').note;
  expect(notes.deleteNote(id)).toEqual({ success: true, id });
  expect(notes.deleteNote(id)).toEqual({ success: false, id });
  expect([...notes.getNotes(), ...notes.searchNotes('plan')]).toEqual([]);
  // The row is kept, and waits as `pending` for the sync.
  expect(notes.getNote(id)).toMatchObject({ deleted_at: expect.any(String), sync_status: 'pending' });
});

test('a search finds words in every script, and takes whatever people write', () => {
  notes.saveNote('Список', 'хлеб и молоко');
  notes.saveNote('買い物', 'ハム');
  notes.saveNote('भाषा', 'हिन्दी');
  notes.saveNote('Bread', 'milk');
  notes.saveNote('Tea', 'milk');
  notes.saveNote('Black and white', 'not milk');
  // Words match from their beginning, in any case, and must all occur: `молок` finds `молоко`. A
  // complete `NOT` works as an operator. `milk AND` is cut short, so it is searched as two plain
  // words, which only the note `Black and white` has.
  const found = {
    молок: ['Список'],
    'МОЛОКО хлеб': ['Список'],
    ハム: ['買い物'],
    हिन्दी: ['भाषा'],
    'milk\u3000BRE': ['Bread'],
    '"milk* (bread):': ['Bread'],
    'milk NOT bread NOT black': ['Tea'],
    'milk AND': ['Black and white'],
    NOT: ['Black and white'],
    ' ?! ': [],
    [`milk ${'bread '.repeat(1000)}`]: ['Bread'],
  };
  for (const [query, expected] of Object.entries(found)) {
    // The query goes along as the message, to tell which of them failed.
    expect(titles(notes.searchNotes(query)), query).toEqual(expected);
  }
});

test('folders have names of their own, and the first two stay', () => {
  const refused = (error: string) => ({ success: false, error });
  const made = folders.createFolder('  Работа ');
  // The name is trimmed, and the order goes on after 0 and 1 of the default folders.
  expect(made).toMatchObject({ success: true, folder: { name: 'Работа', sort_order: 2, is_default: 0 } });
  const id = idOf('Работа');
  expect(folders.createFolder('Работа')).toEqual(refused('A folder with that name already exists'));
  expect(folders.createFolder(' ')).toEqual(refused('Folder name is required'));
  expect(folders.renameFolder(id, 'Meetings')).toEqual(refused('A folder with that name already exists'));
  // A folder's own name doesn't count as taken.
  expect(folders.renameFolder(id, 'Работа')).toMatchObject({ success: true });
  // Both the missing folder and the default one are refused for what they are, before the empty
  // name is looked at.
  expect(folders.renameFolder(99, '')).toEqual(refused('Folder not found'));
  expect(folders.renameFolder(idOf('Meetings'), '')).toEqual(refused('Cannot rename default folders'));
  expect(folders.deleteFolder(idOf('Meetings'))).toEqual(refused('Cannot delete default folders'));
});

test('a folder takes its notes along, and leaves its name', () => {
  folders.createFolder('Work');
  const id = idOf('Work');
  const noteIds = ['a', 'b'].map((title) => notes.saveNote(title, '', 'personal', null, null, id).note.id);
  // A tombstone in the folder: the count leaves it out, but deleting the folder takes it along and
  // names its id too.
  notes.deleteNote(noteIds[1] as number);
  expect(folders.getFolderNoteCounts()).toEqual([{ folder_id: id, count: 1 }]);
  database.run('', (sql) => sql.run`UPDATE folders SET cloud_id = 'c' WHERE id = ${id}`);
  expect(folders.deleteFolder(id)).toEqual({ success: true, id, noteIds });
  // The rows are gone, unlike after `deleteNote`, which leaves a tombstone.
  expect(noteIds.map(notes.getNote)).toEqual([null, null]);
  // The deleted folder still has its row, here as `__deleted_3_Work`. That frees the unique name
  // `Work` for the new folder below.
  expect(folders.getFolderName(id)).toBe(`__deleted_${id}_Work`);
  expect(folders.createFolder('Work')).toMatchObject({ success: true });
});
