/*
 * Checks how recordings on disk and the audio columns of the dictation records stay in step
 * through saving, finding, expiry, deletion and retry. Most tests go through the `page` calls of a
 * storage opened for the test and then look at the files themselves in its `audio` folder. The ids
 * 1, 2 and 3 in file names rest on each test starting with no dictations and saving them in order.
 * Where a deletion has to fail, a folder with something in it stands where a file would be.
 */
import { mkdirSync, readdirSync, rmdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { openStorage } from '../../../test/storage.ts';
import { AudioStorageManager } from './audioStorageManager.ts';

const sound = new Uint8Array([1, 2, 3]);

/** A folder in a recording's place is something that can't be deleted. */
const stuck = (folder: string, name: string) => mkdirSync(join(folder, name, 'more'), { recursive: true });

test('a recording belongs to its dictation until it is deleted', async () => {
  const { page, news, userData, shell } = await openStorage();
  const { id } = await page.saveTranscription('Привет');
  // Takes what the saving of the text announced, so that the check further down sees just the one
  // update that the recording causes.
  await news();
  const metadata = { durationMs: 1200, provider: 'corvena', model: '' };
  const saved = await page.saveTranscriptionAudio(id, sound, metadata);
  const record = await page.getTranscriptionById(id);
  // The empty `model` given above is stored as null, the same as one left out.
  expect(record).toMatchObject({ has_audio: 1, audio_duration_ms: 1200, provider: 'corvena', model: null });
  expect(await news()).toEqual([['transcription-updated', record]]);

  // The name repeats the record's own timestamp with the colons turned into hyphens: '2024-05-06
  // 07:08:09' with id 1 ends in 2024-05-06-07-08-09-1.webm.
  const [date = '', time = ''] = record?.timestamp.split(' ') ?? [];
  const path = join(userData, 'audio', `Vorlen-${date}-${time.replaceAll(':', '-')}-${id}.webm`);
  expect(saved).toEqual({ success: true, path });
  expect(await page.getAudioPath(id)).toBe(path);
  expect(await page.getAudioBuffer(id)).toEqual(sound);
  expect(await page.showAudioInFolder(id)).toEqual({ success: true });
  expect(shell.callsTo('opener.showInFolder')).toEqual([[path]]);
  expect(await page.getAudioStorageUsage()).toEqual({ fileCount: 1, totalBytes: 3 });

  expect(await page.deleteTranscriptionAudio(id)).toEqual({ success: true });
  expect(await page.getTranscriptionById(id)).toMatchObject({ has_audio: 0, audio_duration_ms: null });
  expect(await page.getAudioBuffer(id)).toBeNull();
  expect(await page.showAudioInFolder(id)).toEqual({ success: false });
});

// The string fails as well, since the id has to be a safe integer above zero and not just look
// like one. The check comes before any write, so the folder stays empty.
test.each(['../../escaped', 0, -1, 1.5, Number.NaN, null])('%s is no dictation to save for', async (id) => {
  const { page, userData } = await openStorage();
  expect(await page.saveTranscriptionAudio(id as number, sound)).toEqual({ success: false });
  expect(readdirSync(join(userData, 'audio'))).toEqual([]);
});

test('finds a recording by the whole id, also under the name that earlier versions gave it', async () => {
  const { page, userData } = await openStorage();
  // No record has the id 42, so there is no timestamp to put in the name, and the file is plainly
  // Vorlen-42.webm.
  await page.saveTranscriptionAudio(42, sound);
  writeFileSync(join(userData, 'audio', '7.webm'), 'old');
  expect(readdirSync(join(userData, 'audio'))).toEqual(['7.webm', 'Vorlen-42.webm']);
  // 42 ends in 2, yet it is no recording of dictation 2: the digits are compared as a whole
  // number.
  expect(await page.getAudioPath(2)).toBeNull();
  expect(await page.getAudioPath(7)).toMatch(/7\.webm$/);
});

test('a start deletes recordings of more than 30 days', async () => {
  const before = await openStorage();
  const { page } = before;
  const folder = join(before.userData, 'audio');
  // Writes the file anew, empty, and sets its modification time back by `age` days. `utimesSync`
  // counts in seconds, hence the division by 1000 and 86,400 to a day.
  const days = (file: string, age: number) => {
    writeFileSync(join(folder, file), '');
    utimesSync(join(folder, file), Date.now() / 1000, Date.now() / 1000 - age * 86_400);
  };
  for (const text of ['old', 'young', 'recorded again']) {
    const { id } = await page.saveTranscription(text);
    await page.saveTranscriptionAudio(id, sound);
  }
  // Dictation 1 gets 31 days and goes; 2 and 3 get 29 and stay.
  for (const file of readdirSync(folder)) days(file, file.endsWith('-1.webm') ? 31 : 29);
  // A second, older file for dictation 3. It is deleted, but the record must keep its flag because
  // the 29-day file is still there.
  days('3.webm', 31);
  // A name without a number belongs to no dictation, but it expires like the others. The text file
  // after it is just as old and stays, because only .webm files are looked at.
  days('nobody’s.webm', 31);
  days('notes.txt', 31);
  before.databaseManager.close();

  const after = await openStorage(before.userData);
  expect(readdirSync(folder)).toEqual([
    expect.stringMatching(/-2\.webm$/),
    expect.stringMatching(/-3\.webm$/),
    'notes.txt',
  ]);
  const records = await after.page.getTranscriptions();
  expect(records.map(({ text, has_audio }) => [text, has_audio])).toEqual([
    ['recorded again', 1],
    ['young', 1],
    ['old', 0],
  ]);
});

test('what can’t be deleted doesn’t count as deleted', async () => {
  const { page, userData } = await openStorage();
  const folder = join(userData, 'audio');
  for (const text of ['first', 'second']) {
    const { id } = await page.saveTranscription(text);
    await page.saveTranscriptionAudio(id, sound);
  }
  // Stands beside the real recording of dictation 2 under the short form of the name. The listing
  // then has three entries, of which two can be deleted, so the answer is 2 and record 2 keeps its
  // flag.
  stuck(folder, '2.webm');
  expect(await page.deleteAllAudio()).toEqual({ deleted: 2 });
  expect(await page.getTranscriptionById(1)).toMatchObject({ has_audio: 0 });
  expect(await page.getTranscriptionById(2)).toMatchObject({ has_audio: 1 });
  expect(await page.deleteTranscriptionAudio(2)).toEqual({ success: false });
  // Only the stuck folder is left by now: one entry less one error makes 0 deleted.
  expect(new AudioStorageManager(userData).deleteAllAudio()).toMatchObject({
    deleted: 0,
    errors: [expect.stringContaining('2.webm')],
  });
  rmdirSync(join(folder, '2.webm', 'more'));
});

test('a dictation that failed becomes text when its recording is tried again', async () => {
  const heard = { text: '' };
  // `heard` is spread anew at each call, so setting its text later in the test changes what the
  // engine answers from then on.
  const engine = { transcribeAudioBuffer: vi.fn(async () => ({ ...heard, chunksTotal: 1 })) };
  const { page, news } = await openStorage(undefined, engine);
  const built = { corvenaBaseUrl: 'vorlen-local://corvena/v1', preferredLanguage: 'pt-BR' };
  const offline = { status: 'failed' as const, errorMessage: 'offline', errorCode: 'OFFLINE' };
  const { id } = await page.saveTranscription('', null, offline);
  expect(await page.retryTranscription(id, built)).toEqual({ success: false, error: 'Audio file not found' });
  await page.saveTranscriptionAudio(id, sound);
  const silent = { success: false, error: 'No transcription engine available' };
  // The engine answered with empty text. That counts as a failure, and the record keeps the error
  // it had.
  expect(await page.retryTranscription(id, built)).toEqual(silent);
  expect(await page.getTranscriptionById(id)).toMatchObject({ status: 'failed', error_code: 'OFFLINE' });

  const failure = Object.assign(new Error('No model'), {
    code: 'MODEL_PREPARATION_FAILED',
    stage: 'download',
  });
  // Holds for the next call only; after it the engine answers from `heard` again.
  engine.transcribeAudioBuffer.mockRejectedValueOnce(failure);
  const failed = { success: false, error: 'No model', code: 'MODEL_PREPARATION_FAILED', stage: 'download' };
  expect(await page.retryTranscription(id, built)).toEqual(failed);

  heard.text = 'Привет';
  await news();
  const answer = await page.retryTranscription(id, built);
  expect(answer).toMatchObject({
    success: true,
    transcription: {
      text: 'Привет',
      raw_text: 'Привет',
      status: 'completed',
      error_code: null,
      has_audio: 1,
    },
  });
  expect(await news()).toMatchObject([['transcription-updated', { text: 'Привет' }]]);
});
