/*
 * Answers two requests about the data kept on this machine: copying a debug report to the
 * clipboard and wiping what is stored. Both turn failures into an answer instead of throwing, but
 * copying gives up at the first one, while the wipe notes it and goes on. The report's text comes
 * from debugReport.ts; here its parts are gathered, joined and handed to the clipboard.
 */
import { rmSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { debugLogger } from '../base/debugLogger.ts';
import type { Handlers } from '../bridge/channels.ts';
import type { GoogleCalendarManager } from '../meetings/calendar/googleCalendarManager.ts';
import type { ClipboardManager } from '../output/clipboardManager.ts';
import type { Sender } from '../shell/contract.ts';
import type { DatabaseManager } from '../storage/databaseManager.ts';
import type { AudioStorageManager } from '../storage/dictations/audioStorageManager.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import type { localDataChannels } from './common/localDataChannels.ts';
import {
  DEBUG_TRANSCRIPTION_LIMIT,
  findLatestDebugLog,
  formatDebugTranscriptionsSection,
  formatLogClipboardSection,
  readLogFileTail,
} from './debugReport.ts';

/**
 * Names just the members used here, so a test can pass small objects.
 */
interface Keepers {
  databaseManager: Pick<DatabaseManager, 'transcriptions' | 'close' | 'path'>;
  audioStorageManager: Pick<AudioStorageManager, 'deleteAllAudio'>;
  clipboardManager: Pick<ClipboardManager, 'writeClipboard'>;
  windowManager: Pick<WindowManager, 'mainWindow'>;
  googleCalendarManager: Pick<GoogleCalendarManager, 'stop' | 'revokeAllTokens'>;
}

/**
 * Turns "lang=ru" into "lang=; max-age=0": an age of zero makes the browser drop the cookie at
 * once.
 */
const FORGET_COOKIES = `document.cookie.split('; ').forEach((cookie) => {
  document.cookie = cookie.split('=')[0] + '=; max-age=0';
})`;

export const localDataRequests = (
  userData: string,
  { databaseManager, audioStorageManager, clipboardManager, windowManager, googleCalendarManager }: Keepers,
): Handlers<typeof localDataChannels, Sender> => ({
  async copyDebugLogs() {
    try {
      // Comes before the path is asked for below, so that a log file started by this call can be
      // the one reported.
      debugLogger.ensureFileLogging();
      const folder = join(userData, 'logs');
      await mkdir(folder, { recursive: true });
      // The folder is searched only when the logger has no path of its own.
      const ownLog = debugLogger.getLogPath() ?? (await findLatestDebugLog(folder));
      const paths = [...(ownLog ? [ownLog] : []), join(folder, 'corvena-sidecar.log')];
      // Drops the logs that aren't there. One that exists but can't be read stays as a section
      // with its error, so it counts as found and is listed among the files.
      const logs = (await Promise.all(paths.map(readLogFileTail))).filter((log) => log !== undefined);
      const dictations = databaseManager.transcriptions.getTranscriptions(DEBUG_TRANSCRIPTION_LIMIT);
      if (!logs.length && !dictations.length) return { success: false, error: 'No logs or dictations found' };

      const report = [
        formatDebugTranscriptionsSection(dictations),
        ...logs.map(formatLogClipboardSection),
      ].join('\n\n');
      // Awaited inside the try, so a clipboard that rejects gives a failed answer and not a
      // success.
      await clipboardManager.writeClipboard(report);
      return {
        success: true,
        bytes: Buffer.byteLength(report),
        files: logs.map(({ path }) => path),
        transcriptionCount: dictations.length,
      };
    } catch (error) {
      const { message } = error as Error;
      debugLogger.warn('Failed to copy debug logs', { error: message }, 'debug');
      return { success: false, error: message };
    }
  },

  async cleanupApp({ window }) {
    // The order matters. Revoking may need the tokens in the database, so it precedes the close,
    // and the close precedes deleting the file. Cookies are cleared in the window that asked,
    // localStorage in the main one; without a main window that step counts as done.
    const steps: [name: string, work: () => unknown][] = [
      ['GCal stop', () => googleCalendarManager.stop()],
      ['GCal revoke', () => googleCalendarManager.revokeAllTokens()],
      ['DB close', () => databaseManager.close()],
      [
        'Audio delete',
        () => {
          const { errors } = audioStorageManager.deleteAllAudio();
          // The deletion returns its failures as a list; thrown as one error they reach the answer
          // as "Audio delete: first; second".
          if (errors.length) throw new Error(errors.join('; '));
        },
      ],
      [
        'DB file',
        () => {
          // The empty part is the database file itself, the others SQLite's write-ahead log and
          // its shared memory. With force, a missing one is no error.
          for (const part of ['', '-wal', '-shm']) rmSync(databaseManager.path + part, { force: true });
        },
      ],
      ['Env file', () => rmSync(join(userData, '.env'), { force: true })],
      ['Cookies', () => window.page.run(FORGET_COOKIES)],
      ['localStorage', () => windowManager.mainWindow?.page.run('localStorage.clear()')],
    ];
    const errors: string[] = [];
    // One after another, not side by side, or the order of the steps would mean nothing.
    for (const [name, work] of steps) {
      try {
        // The call is inside the try as well, so a step that throws at once is caught like one
        // whose promise rejects.
        await work();
      } catch (error) {
        errors.push(`${name}: ${(error as Error).message}`);
      }
    }
    if (errors.length) debugLogger.warn('Cleanup completed with errors', { errors }, 'cleanup');
    return { success: errors.length === 0, message: 'Cleanup completed', errors };
  },
});
