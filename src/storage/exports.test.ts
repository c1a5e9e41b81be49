/*
 * Exports notes and transcripts through the page and reads back what landed on disk. The save
 * dialog is played by a queue of answers: openNote makes a note, and its save function queues a
 * place before it sends the request. The tests share one target path, so each export overwrites
 * the one before.
 */
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openStorage } from '../../test/storage.ts';

const path = join(mkdtempSync(join(tmpdir(), 'vorlen-export-')), 'exported');

async function openNote(title: string, content: string, updates = {}) {
  const { page, shell, edit } = await openStorage();
  const { note } = await page.saveNote(title, content);
  await page.updateNote(note.id, updates);
  /** As if the person had chosen that place in the dialog. */
  const save = async (member: 'exportNote' | 'exportTranscript', format: string, place?: string) => {
    // Without a place nothing is queued, and the request ends as if the dialog had been cancelled.
    if (place) shell.dialogs.answers.push(place);
    return (page[member] as (id: number, format: string) => unknown)(note.id, format);
  };
  // What the dialog was last called with, or undefined if it never opened.
  return { page, save, edit, offered: () => shell.callsTo('dialogs.saveFile').at(-1) };
}

test('a note becomes a file where the person wants it', async () => {
  const markdown =
    '# Plan #1 ## for\n> **today** and [the day](http://a.b) after ![a cat](cat.png)![](x)\n~~`now`~~ 2 * 3\n';
  const { page, save, offered } = await openNote('And/or: "why"?', markdown, {
    enhanced_content: '# Better',
  });
  expect(await save('exportNote', 'txt', path)).toEqual({ success: true });
  // A heading mark goes even in the middle of a line, but "#1" stays because no space follows its
  // sign. The lone asterisk goes and leaves both its spaces, hence two between 2 and 3.
  expect(readFileSync(path, 'utf8')).toBe('Plan #1 for\ntoday and the day after a cat\nnow 2  3');
  expect(await save('exportNote', 'md', path)).toEqual({ success: true });
  expect(readFileSync(path, 'utf8')).toBe('# Better');
  // Slash, colon, quotes and question mark each become a hyphen, while spaces stay.
  expect(offered()).toMatchObject([
    { suggestedName: 'And-or- -why--.md', filters: [{ name: 'Markdown' }, {}] },
  ]);

  expect(await save('exportNote', 'md')).toEqual({ success: false });
  expect(await page.exportNote(99, 'md')).toEqual({ success: false, error: 'Note not found' });
  const nowhere = { success: false, error: expect.stringContaining('ENOTDIR') };
  // The exports above have made path a file, so nothing can be written below it.
  expect(await save('exportNote', 'md', join(path, 'below'))).toEqual(nowhere);
});

test('a transcript is written with the names of who spoke', async () => {
  const segments = [{ text: 'Привет', source: 'system', speaker: 'speaker_0', timestamp: 1 }];
  const { save, edit, offered } = await openNote('', '', { transcript: JSON.stringify(segments) });
  edit("INSERT INTO speaker_mappings (note_id, speaker_id, display_name) VALUES (1, 'speaker_0', 'Анна')");
  // The segment's timestamp of 1 becomes one second in the subtitles. The empty title becomes
  // "Untitled", both inside the file and in its suggested name.
  const starts = { txt: 'Untitled\n', srt: '1\n00:00:01,000', json: '{\n', md: '# Untitled\n' };
  for (const [format, start] of Object.entries(starts)) {
    expect(await save('exportTranscript', format, path)).toEqual({ success: true });
    expect(readFileSync(path, 'utf8').slice(0, start.length)).toBe(start);
    expect(readFileSync(path, 'utf8')).toContain('Анна');
    expect(offered()).toMatchObject([{ suggestedName: `Untitled.${format}` }]);
  }
});

// A missing and an empty transcript are refused on purpose. Text that isn't JSON throws while it
// is parsed, and the parser's own message comes back.
test.each([
  [null, 'No transcript available'],
  ['[]', 'No transcript available'],
  ['no JSON', expect.stringContaining('JSON')],
])('the transcript %j can’t be written', async (transcript, error) => {
  const { save, offered } = await openNote('Call', '', { transcript });
  expect(await save('exportTranscript', 'txt', path)).toEqual({ success: false, error });
  // The refusal comes before the dialog, so nobody picks a place for nothing.
  expect(offered()).toBeUndefined();
});
