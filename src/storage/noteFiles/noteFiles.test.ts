/*
 * Runs the note files from the page's requests down to real files in a temporary directory. Each
 * test gets its own storage and its own `place`, changes notes or folders through `page`, and then
 * compares names and contents on disk. Writing goes on in the background, so the tests read the
 * directory through `files()`, which waits for it first. Beside the usual path they cover files
 * that people put there themselves, directories shared by two folders, a place that can't be used
 * and a disk that hangs.
 */
import { execFileSync } from 'node:child_process';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { parse } from 'yaml';
import { openStorage } from '../../../test/storage.ts';
import { FakeDialogs } from '../../shell/fakeServices.ts';

/**
 * Shared by the tests and the helpers below, and made anew before each test, so note ids start at
 * 1 and the first folder that a test makes has id 3.
 */
let storage: Awaited<ReturnType<typeof openStorage>>;
let page: typeof storage.page;
let place: string;
beforeEach(async () => {
  storage = await openStorage();
  page = storage.page;
  // Only the outer directory exists. `my notes` doesn't, so the mirror has to make it, and a test
  // may put a plain file there instead.
  place = join(mkdtempSync(join(tmpdir(), 'vorlen-mirror-')), 'my notes');
});

/** Every file below the place, once all that was to be written is. */
async function files(): Promise<string[]> {
  await storage.sidecars.storage();
  const found = readdirSync(place, { recursive: true, withFileTypes: true });
  return found
    .filter((one) => one.isFile())
    .map(({ parentPath, name }) => join(parentPath, name).slice(place.length + 1))
    .sort();
}
const contentOf = (file: string) => readFileSync(join(place, file), 'utf8');
/**
 * The opening `---` stays in, as YAML takes it for the start of a document. Cutting at the closing
 * one keeps the note's text away from the parser.
 */
const headOf = (file: string) => parse(contentOf(file).split('\n---\n')[0] ?? '');
/**
 * Writes past the mirror, as a person would with an editor.
 */
const own = (file: string, content: string) => {
  mkdirSync(dirname(join(place, file)), { recursive: true });
  writeFileSync(join(place, file), content);
};

const TRANSCRIPT = JSON.stringify([{ text: 'Hello', source: 'mic', speaker: 'speaker_0', timestamp: 1 }]);

test('a note’s file follows the note', async () => {
  await page.noteFilesSetEnabled(true, place);
  const { note } = await page.saveNote('Список: 🛒', 'молоко');
  // The colon and the space each become a hyphen, hence two in a row. In the header the title
  // keeps its colon and therefore needs quotes.
  expect(await files()).toEqual(['Personal/1-список--🛒.md']);
  expect(contentOf('Personal/1-список--🛒.md')).toBe(
    `---\nid: 1\ntitle: "Список: 🛒"\ntype: personal\nfolder: Personal\ncreated: ${note.created_at}\nupdated: ${note.updated_at}\n---\n\nмолоко`,
  );
  await page.createFolder('Work/Home');
  // Title, folder and transcript change at once: the old file must go from `Personal`, and two new
  // ones appear in the directory of folder 3.
  await page.updateNote(1, {
    title: 'Call',
    folder_id: 3,
    enhanced_content: '# Milk',
    transcript: TRANSCRIPT,
  });
  expect(await files()).toEqual(['Work-Home/1-call-transcript.md', 'Work-Home/1-call.md']);
  expect(contentOf('Work-Home/1-call.md')).toMatch(/\nfolder: Work\/Home\n.*\n---\n\n# Milk$/s);
  expect(contentOf('Work-Home/1-call-transcript.md')).toContain('**Speaker 1** `00:00:01`\nHello');
  expect(await page.showNoteFile(1)).toEqual({ success: true });
  // There is no note 2, so no path is found and the opener isn't called; the list of its calls
  // below holds just the one for note 1.
  expect(await page.showNoteFile(2)).toEqual({ success: false });
  expect(await page.showFolderInExplorer('Personal')).toEqual({ success: true });
  expect(await page.showFolderInExplorer('Meetings')).toEqual({ success: false });
  expect(storage.shell.callsTo('opener.showInFolder')).toEqual([[join(place, 'Work-Home/1-call.md')]]);

  // As a directory `..` would lead out of the place. A name of dots alone gets a hyphen in front,
  // which makes it `-..`.
  await page.renameFolder(3, '..');
  expect(await files()).toEqual(['-../1-call-transcript.md', '-../1-call.md']);
  await page.deleteNote(1);
  // The row is still there as a tombstone and takes the update, but that must not bring the file
  // back.
  await page.updateNote(1, { title: 'Once more' });
  expect(await files()).toEqual([]);
});

test('two thousand titles stand in their files letter for letter', async () => {
  // Letters of several bytes, emoji joined from many code points, and a title whose line breaks
  // would end the header early and bring in a second `id` if they weren't escaped.
  const alphabets = [
    'Съешь ещё этих мягких французских булок, да выпей чаю',
    'いろはにほへと散りぬるを',
    '👩‍👩‍👧‍👦🏳️‍🌈🎙️',
    'a "b"\\c: d\n---\nid: 7',
  ];
  // For i = 9 that is two x's, the second alphabet and the number, five times over. The x's shift
  // the text, so the cut at 60 UTF-16 units falls on different places, also inside an emoji.
  const titles = Array.from({ length: 2000 }, (_, i) => {
    return `${'x'.repeat(i % 7)}${alphabets[i % 4]} ${i} `.repeat(1 + (i % 5)).trim();
  });
  // Saved straight into the records, past the requests that announce a change, so the files come
  // from the rebuild alone.
  for (const title of titles) storage.databaseManager.notes.saveNote(title, `«${title}»`);
  expect(await page.noteFilesSetEnabled(true, place)).toEqual({ success: true });
  const written = await files();
  expect(written).toHaveLength(titles.length);
  for (const file of written) {
    const { id, title } = headOf(file);
    // Ids count from 1 in the order of saving, and the array from 0.
    expect(title).toBe(titles[id - 1]);
    expect(contentOf(file).endsWith(`\n\n«${title}»`)).toBe(true);
  }
  await page.noteFilesRebuild(); // finds every name as it was written
  expect(await files()).toEqual(written);
});

test('what people keep beside the notes is theirs', async () => {
  // Each of these resembles a file of note 1 and fails in one point: the first has no header, the
  // second looks like a transcript but isn't named as one, and the third has an id that differs
  // from its name's.
  own('Personal/1-ideas.md', 'my own ideas');
  own('Personal/1-old.md', '# Old\n\n**Date:** of mine');
  own('Work/1-copy.md', '---\nid: 7\n---\n');
  own('Work/plan.md', 'my plan');
  const theirs = ['Personal/1-ideas.md', 'Personal/1-old.md', 'Work/1-copy.md', 'Work/plan.md'];
  await page.noteFilesSetEnabled(true, place);
  await page.saveNote('Ideas', 'for the talk');
  await page.updateNote(1, { transcript: TRANSCRIPT });
  // `1-ideas.md` is taken by a file that isn't the mirror's, so the note moves on to `-2`. The
  // transcript's name is free.
  expect(await files()).toEqual(
    [...theirs, 'Personal/1-ideas-2.md', 'Personal/1-ideas-transcript.md'].sort(),
  );
  // The new title gives the note the very name that its transcript has had until now. The
  // transcript must make way, not be overwritten or lost.
  await page.updateNote(1, { title: 'Ideas transcript' });
  expect(await files()).toEqual(
    [...theirs, 'Personal/1-ideas-transcript.md', 'Personal/1-ideas-transcript-transcript.md'].sort(),
  );
  expect(headOf('Personal/1-ideas-transcript.md').title).toBe('Ideas transcript');
  // Moved and renamed by hand, the file still has id 1 in both its name and its header, so
  // deleting the note finds it there.
  renameSync(join(place, 'Personal/1-ideas-transcript.md'), join(place, 'Work/1-moved.md'));
  await page.deleteNote(1);
  expect(await files()).toEqual(theirs);
  expect(contentOf('Personal/1-ideas.md')).toBe('my own ideas');
});

test('a folder takes only its own notes’ files along', async () => {
  await page.noteFilesSetEnabled(true, place);
  // `a/b` and `a:b` both become the directory `a-b`, so folders 3 and 4 share it.
  for (const name of ['a/b', 'a:b', 'alone']) await page.createFolder(name);
  for (const folder of [3, 4, 5]) await page.saveNote(`in ${folder}`, '', 'personal', null, null, folder);
  expect(await files()).toEqual(['a-b/1-in-3.md', 'a-b/2-in-4.md', 'alone/3-in-5.md']);
  await page.deleteFolder(3);
  await page.deleteFolder(5);
  expect(await files()).toEqual(['a-b/2-in-4.md']);
  // `alone` went with its last file; `a-b` stays for the note of folder 4.
  expect(readdirSync(place)).toEqual(['a-b']);
});

test('nothing is written while people don’t want it, and everything once they do', async () => {
  const off = { success: false, error: 'Note files not enabled' };
  expect(await page.noteFilesRebuild()).toEqual(off);
  expect(await page.noteFilesSetPath(place)).toEqual(off);
  await page.saveNote('first', '');
  await storage.news();
  // Sets the place without writing what is already there, which is why `first` has no file below.
  await page.noteFilesSetEnabled(true, place, { skipRebuild: true });
  await page.saveNote('second', '');
  expect(await files()).toEqual(['Personal/2-second.md']);
  await page.noteFilesSetEnabled(false);
  await page.updateNote(2, { title: 'third' });
  expect(await files()).toEqual(['Personal/2-second.md']);
  // No path means the default place, not the one used before. This time there is a rebuild, so it
  // also writes the note and the title saved while the files were off.
  await page.noteFilesSetEnabled(true);
  expect(readdirSync(join(storage.userData, 'notes/Personal'))).toEqual(['1-first.md', '2-third.md']);
  expect(await page.noteFilesGetDefaultPath()).toBe(join(storage.userData, 'notes'));
});

test('people choose the place in a dialog', async () => {
  expect(await page.noteFilesPickFolder()).toEqual({ canceled: true });
  storage.shell.dialogs.answers.push(place);
  expect(await page.noteFilesPickFolder()).toEqual({ canceled: false, path: place });
  // A dialog that fails looks to the page like one that was cancelled.
  vi.spyOn(FakeDialogs.prototype, 'openFolder').mockRejectedValueOnce(new Error('The desktop is gone'));
  expect(await page.noteFilesPickFolder()).toEqual({ canceled: true });
});

test('a place that takes no files is told of, and no note is lost', async () => {
  // A plain file stands where the directory should be made, and that gives `EEXIST`.
  writeFileSync(place, 'a file');
  await page.saveNote('first', '');
  expect(await page.noteFilesSetEnabled(true, place)).toEqual({
    success: false,
    error: expect.stringMatching(/^EEXIST: .*my notes/),
  });
  // The mirror stays enabled after the failure, so this write fails too, but in the background:
  // the note itself is saved.
  expect(await page.saveNote('second', '')).toMatchObject({ success: true });
  await storage.news();
  rmSync(place);
  expect(await page.noteFilesRebuild()).toEqual({ success: true });
  expect(await files()).toEqual(['Personal/1-first.md', 'Personal/2-second.md']);

  // A transcript that can't be read makes one note fail. The rebuild says so, and the files of
  // both notes are still there afterwards.
  await page.updateNote(1, { transcript: 'no JSON' });
  expect(await page.noteFilesRebuild()).toMatchObject({ success: false, error: /^1 of 2 notes/ });
  expect(await files()).toEqual(['Personal/1-first.md', 'Personal/2-second.md']);
});

test('a disk that doesn’t answer holds up nobody', async () => {
  await page.noteFilesSetEnabled(true, place);
  const silent = join(place, 'Personal/1-first.md');
  mkdirSync(dirname(silent));
  // Opening a named pipe to read waits until somebody opens it to write, so whoever looks into
  // this file hangs like on a dead network disk.
  execFileSync('mkfifo', [silent]);
  await page.saveNote('first', '');
  await page.saveNote('second', '');
  const heard = () => storage.shell.callsTo('page.send').filter(([channel]) => channel === 'note-added');
  // Both notes are announced while the pipe is still silent, so neither waited for the files.
  await vi.waitUntil(() => heard().length === 2);
  // Lets the waiting reader go on. What it reads isn't the mirror's, so the note takes `-2`; the
  // pipe is missing from the list because `files()` keeps regular files only.
  writeFileSync(silent, 'now it does');
  expect(await files()).toEqual(['Personal/1-first-2.md', 'Personal/2-second.md']);
});
