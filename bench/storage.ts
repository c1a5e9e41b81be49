/*
 * Times what the storage does for a user with 10,000 notes and 100,000 dictations. Opening the
 * storage once creates the database, `fill` then puts rows straight into it, and the filled folder
 * is opened again for the measurements. Work through the storage is set beside bare SQLite
 * statements and file writes in the same folder, and the opening of the full storage beside that
 * of an empty one. The medians go back as rows for the table, with the comparison in `note`.
 */
import { mkdirSync, mkdtempDisposableSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { openStorage } from '../test/storage.ts';
import { median } from './tools/median.ts';

const NOTES = 10_000;
const DICTATIONS = 100_000;
const WORDS = 200;
const TRIES = 31;
const REBUILDS = 5;

/** One stands in every second note, the other in ten. */
const [COMMON, RARE] = ['совещание', 'редкость'];

/**
 * The numbers depend on `note` alone, so every run has the same texts. Note 1 has the common word
 * and begins its numbers with 7919; note 1000 has the rare word and not the common one.
 */
const noteText = (note: number): string =>
  [
    ...(note % 2 ? [COMMON] : []),
    ...(note % (NOTES / 10) ? [] : [RARE]),
    ...Array.from({ length: WORDS }, (_, i) => `слово${(note * 7919 + i * i) % 20_000}`),
  ].join(' ');

function fill(path: string): void {
  const database = new DatabaseSync(path);
  const note = database.prepare('INSERT INTO notes (title, content, folder_id) VALUES (?, ?, 1)');
  const dictation = database.prepare('INSERT INTO transcriptions (text) VALUES (?)');
  // One transaction spans the 110,000 inserts; without it SQLite would commit each by itself.
  database.exec('BEGIN');
  for (let i = 0; i < NOTES; i++) note.run(`Заметка ${i}`, noteText(i));
  for (let i = 0; i < DICTATIONS; i++) dictation.run(`Это продиктованное предложение номер ${i}.`);
  database.exec('COMMIT');
  database.close();
}

/**
 * The number of the try goes to `work`, which can so write to a new path each time.
 */
async function time(work: (tryNumber: number) => unknown, tries = TRIES): Promise<number> {
  const times: number[] = [];
  for (let i = 0; i < tries; i++) {
    const start = performance.now();
    await work(i);
    times.push(performance.now() - start);
  }
  return median(times);
}

/** What people wait for who have kept much, beside the same work done with SQLite and files alone. */
export default async function storage() {
  using temporary = mkdtempDisposableSync(join(tmpdir(), 'vorlen-storage-'));
  const userData = join(temporary.path, 'full');
  const openAndClose = async (folder: string) => {
    mkdirSync(folder, { recursive: true });
    (await openStorage(folder)).databaseManager.close();
  };
  await openAndClose(userData);
  fill(join(userData, 'transcriptions.db'));

  // The first try creates this folder and the other 30 reopen it, so the median is that of
  // reopening.
  const empty = await time(() => openAndClose(join(temporary.path, 'empty')));
  const full = await time(() => openAndClose(userData));

  const { page, sidecars } = await openStorage(userData);
  const database = new DatabaseSync(join(userData, 'transcriptions.db'));
  const content = noteText(1);
  const insert = database.prepare(
    'INSERT INTO notes (title, content, folder_id) VALUES (?, ?, 1) RETURNING *',
  );
  const newest = database.prepare('SELECT * FROM notes ORDER BY updated_at DESC LIMIT 50');
  const search = database.prepare(
    `SELECT notes.* FROM notes_fts JOIN notes ON notes.id = notes_fts.rowid
    WHERE notes_fts MATCH ? ORDER BY rank LIMIT 50`,
  );
  const all = database.prepare('SELECT id, content FROM notes');
  const writeAll = () => {
    for (const { id, content } of all.iterate()) writeFileSync(join(userData, `${id}.md`), content as string);
  };
  // The rows are measured in this order, one at a time. The rebuild comes first and switches the
  // note files on, so they are on when saving is measured.
  const figures: [name: string, ours: number, bare: number][] = [
    [
      'rebuild the note files',
      await time((i) => page.noteFilesSetEnabled(true, join(userData, `mirror${i}`)), REBUILDS),
      await time(writeAll, REBUILDS),
    ],
    [
      'save a note and its file',
      await time(async () => {
        await page.saveNote('Заметка', content);
        await sidecars.storage();
      }),
      await time((i) => {
        insert.get('Заметка', content);
        writeFileSync(join(userData, `new${i}.md`), content);
      }),
    ],
    ['open the newest 50 notes', await time(() => page.getNotes(null, 50)), await time(() => newest.all())],
    ['find a rare word', await time(() => page.searchNotes(RARE)), await time(() => search.all(RARE))],
    ['find a common word', await time(() => page.searchNotes(COMMON)), await time(() => search.all(COMMON))],
  ];
  return [
    ...figures.map(([name, value, bare]) => ({
      name,
      value,
      unit: 'ms',
      note: `bare: ${bare.toPrecision(3)}`,
    })),
    {
      name: 'open the storage at the start',
      value: full,
      unit: 'ms',
      note: `empty: ${empty.toPrecision(3)}`,
    },
  ];
}
