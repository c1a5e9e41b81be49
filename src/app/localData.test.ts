/*
 * Checks the debug report and the wipe through the handlers that a page's requests reach, on real
 * files in a user-data folder. The start function joins opened storage with a recording clipboard
 * and a small calendar; tests of reading and cutting call the report's functions directly. The
 * expected report is written out whole, so a change in its wording or order shows here.
 */
import { existsSync, mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { openStorage } from '../../test/storage.ts';
import {
  findLatestDebugLog,
  formatLogClipboardSection,
  previewDebugText,
  readLogFileTail,
} from './debugReport.ts';
import { localDataRequests } from './localDataRequests.ts';

/** An application with one window, whose page asks. */
async function start() {
  const storage = await openStorage();
  const [window] = storage.shell.windows.all();
  if (!window) throw new Error('no window');
  const clipboardManager = { writeClipboard: vi.fn(async (_: string) => ({ success: true as const })) };
  const googleCalendarManager = {
    stop() {},
    /** Can do so only as long as the tokens can be read. */
    revokeAllTokens: async () => void storage.databaseManager.googleAccounts.getGoogleAccounts(),
  };
  const windowManager = { mainWindow: window };
  const keepers = { ...storage, clipboardManager, windowManager, googleCalendarManager };
  const { copyDebugLogs, cleanupApp } = localDataRequests(storage.userData, keepers);
  const sender = { window, address: '' };
  return {
    ...storage,
    copyDebugLogs: () => copyDebugLogs(sender),
    cleanupApp: () => cleanupApp(sender),
    // Flattens the lists of arguments, so one copy gives [report] and not [[report]].
    copied: () => clipboardManager.writeClipboard.mock.calls.flat(),
  };
}

test('the report has the latest dictations and the ends of the logs', async () => {
  const { page, edit, userData, copyDebugLogs, copied } = await start();
  // Neither a log nor a dictation exists yet. This is the one combination that is refused; either
  // of them alone would make a report.
  expect(await copyDebugLogs()).toEqual({ success: false, error: 'No logs or dictations found' });
  // Text and raw text differ only in white space, so after folding they are equal and the report
  // below has no raw_text_preview for #1.
  await page.saveTranscription('Привет,\n  мир', 'Привет, мир', { clientTranscriptionId: 'first' });
  await page.saveTranscription('', 'э-э', {
    ...{ status: 'failed', errorMessage: 'No network', clientTranscriptionId: 'second' },
  });
  // Fixes what would differ from run to run. Both rows get the same time, yet #2 must still come
  // first, and id - 1 gives #1 a duration of 0, which has to be printed.
  edit("UPDATE transcriptions SET timestamp = '2027-01-01 08:00:00', audio_duration_ms = id - 1");
  const log = join(userData, 'logs', 'corvena-sidecar.log');
  writeFileSync(log, '');
  const report = `===== Last 10 dictations =====
#2 2027-01-01 08:00:00
status=failed provider=unknown model=unknown
client_transcription_id=second
error=unknown No network
audio_duration_ms=1
raw_text_preview="э-э"

#1 2027-01-01 08:00:00
status=completed provider=unknown model=unknown
client_transcription_id=first
audio_duration_ms=0
text_preview="Привет, мир"

===== ${log} =====
(empty log file)`;
  // Bytes are counted in UTF-8, where a Cyrillic letter takes two, so this is more than the
  // report's length.
  const answer = { success: true, bytes: Buffer.byteLength(report), files: [log], transcriptionCount: 2 };
  expect(await copyDebugLogs()).toEqual(answer);
  expect(copied()).toEqual([report]);
});

test('a long text is cut after its white space was folded', () => {
  // 451 characters fold and trim to 299, which is within the limit of 300. Cut before folding, the
  // text would lose its end and gain dots.
  expect(previewDebugText(` ${'a \n'.repeat(150)}`)).toBe('a '.repeat(150).trim());
  expect(previewDebugText('a'.repeat(301))).toBe(`${'a'.repeat(300)}...`);
  expect(previewDebugText(null)).toBe('');
});

test('of a long log only the end is read, and of several the newest', async () => {
  const { userData } = await openStorage();
  const [path, older] = [join(userData, 'debug-2.log'), join(userData, 'debug-1.log')];
  // Exactly the limit, which still counts as whole; the other file is one byte over, so its
  // leading "a" is what falls off.
  writeFileSync(path, 'x'.repeat(102_400));
  writeFileSync(older, `a${'x'.repeat(102_400)}`);
  // This file was written last, so without the old time it could pass for the newest.
  utimesSync(older, 0, 0);
  // Fits the name pattern and is newer than both logs, but is a folder and must be passed over.
  mkdirSync(join(userData, 'debug-3.log'));
  expect(await findLatestDebugLog(userData)).toBe(path);
  expect(await findLatestDebugLog(join(userData, 'nowhere'))).toBeUndefined();
  expect(await readLogFileTail(path)).toMatchObject({ truncated: false });
  const tail = await readLogFileTail(older);
  expect(tail && formatLogClipboardSection(tail)).toBe(
    `===== ${older} =====\nShowing last 102400 bytes of 102401 bytes.\n${'x'.repeat(102_400)}`,
  );
  expect(await readLogFileTail(userData)).toEqual({ path: userData, error: 'not a file' });
});

test('a wipe leaves nothing of what was kept, and says what it could not delete', async () => {
  const { page, userData, shell, cleanupApp } = await start();
  const { id } = await page.saveTranscription('Привет');
  await page.saveTranscriptionAudio(id, new Uint8Array(1));
  writeFileSync(join(userData, '.env'), 'UI_LANGUAGE=ru');
  // A folder with something in it under the name of an audio file: deleting it as a file fails,
  // whoever runs the test.
  const stuck = join(userData, 'audio', '9.webm');
  mkdirSync(join(stuck, 'more'), { recursive: true });

  const answer = await cleanupApp();
  // The list must have exactly this one entry. Were the database closed before the tokens are
  // revoked, the calendar's step would add a second.
  expect(answer).toMatchObject({
    success: false,
    errors: [expect.stringMatching(/^Audio delete: .*9\.webm/)],
  });
  // The recording saved above is gone, so one file that can't be deleted doesn't keep the others.
  expect(readdirSync(join(userData, 'audio'))).toEqual(['9.webm']);
  // The pattern also catches the files that SQLite keeps beside the database, whose names begin
  // with the database's own.
  expect(readdirSync(userData).filter((name) => /transcriptions|\.env/.test(name))).toEqual([]);
  expect(shell.callsTo('page.run')).toContainEqual(['localStorage.clear()']);
  // A request after the wipe is refused, and the next check shows that it didn't create the file
  // anew.
  await expect(page.getTranscriptions()).rejects.toThrow('Database not initialized');
  expect(existsSync(join(userData, 'transcriptions.db'))).toBe(false);
});
