/*
 * Keeps recordings as .webm files in one folder, with the file name as the only link to a
 * dictation: its last number is the id. Each lookup lists the folder anew and reads the ids from
 * the names, so there is no index to keep in step. A change to how names are built must therefore
 * still let that number be read. The records live elsewhere; `cleanupExpiredAudio` updates them
 * itself when it is given them, while after other deletions that is up to the caller.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { debugLogger } from '../../base/debugLogger.ts';
import { replaceFile } from '../../base/files.ts';
import type { TranscriptionRecords } from './transcriptionRecords.ts';

const DAY_MS = 86_400_000;

/** The dictation that a file belongs to, the last number of its name. Earlier versions wrote nothing else there. */
const dictationOf = (file: string): number => Number(/(?:^|-)(\d+)\.webm$/.exec(file)?.[1]);

/** What was recorded of each dictation, in a file of its own. Never throws: the log says what went wrong. */
export class AudioStorageManager {
  readonly audioDir: string;

  constructor(userData: string) {
    this.audioDir = join(userData, 'audio');
    this.ensureAudioDir();
  }

  /**
   * Called again before each save, in case the folder went away since the start. With `recursive`,
   * a folder that is already there is no error.
   */
  ensureAudioDir(): void {
    try {
      mkdirSync(this.audioDir, { recursive: true, mode: 0o700 });
    } catch (error) {
      complain('Failed to create audio directory', error);
    }
  }

  /** `timestamp` is the dictation's, as its record has it. */
  saveAudio(
    transcriptionId: number,
    audio: Uint8Array,
    timestamp?: string,
  ): { success: true; path: string } | { success: false } {
    try {
      // The id becomes part of a path, so strings, fractions, NaN, zero and negative numbers stop
      // here, before anything is written.
      if (!(Number.isSafeInteger(transcriptionId) && transcriptionId > 0))
        throw new Error('No such dictation');
      this.ensureAudioDir();
      const filename = this._buildFilename(transcriptionId, timestamp);
      const path = join(this.audioDir, filename);
      replaceFile(path, audio, 0o600);
      const details = { transcriptionId, filename, size: audio.length };
      debugLogger.debug('Audio saved', details, 'audio-storage');
      return { success: true, path };
    } catch (error) {
      complain('Failed to save audio', error, { transcriptionId });
      return { success: false };
    }
  }

  /**
   * '2024-05-06 07:08:09' with id 42 gives Vorlen-2024-05-06-07-08-09-42.webm; a missing or
   * different timestamp gives Vorlen-42.webm. The id has to stay last, since `dictationOf` reads
   * it from there.
   */
  _buildFilename(transcriptionId: number, timestamp = ''): string {
    const [, ...parts] = /^(\d{4}-\d\d-\d\d)[ T](\d\d):(\d\d):(\d\d)/.exec(timestamp) ?? [];
    return `${['Vorlen', ...parts, transcriptionId].join('-')}.webm`;
  }

  getAudioPath(transcriptionId: number): string | null {
    try {
      // Compares numbers, not text, so 2 doesn't find Vorlen-42.webm. With several files for one
      // dictation, the first in the listing is taken.
      const file = this.#files().find((file) => dictationOf(file) === transcriptionId);
      return file ? join(this.audioDir, file) : null;
    } catch {
      return null;
    }
  }

  getAudioBuffer(transcriptionId: number): Uint8Array | null {
    const path = this.getAudioPath(transcriptionId);
    try {
      return path === null ? null : readFileSync(path);
    } catch (error) {
      complain('Failed to read audio', error, { transcriptionId });
      return null;
    }
  }

  /** Succeeds also when there was none. */
  deleteAudio(transcriptionId: number): { success: boolean } {
    try {
      // A dictation can have more than one file, such as 7.webm beside a name with a date. So it
      // looks again after each deletion until none is found; a file that can't be deleted throws
      // and thereby ends the loop.
      for (let path = this.getAudioPath(transcriptionId); path; path = this.getAudioPath(transcriptionId)) {
        rmSync(path);
        debugLogger.debug('Audio deleted', { transcriptionId }, 'audio-storage');
      }
      return { success: true };
    } catch (error) {
      complain('Failed to delete audio', error, { transcriptionId });
      return { success: false };
    }
  }

  /** Deletes what is older than that, and has the records say so. */
  cleanupExpiredAudio(
    retentionDays: number,
    transcriptions?: Pick<TranscriptionRecords, 'clearAudioFlags'>,
  ): { deleted: number; kept: number } {
    // For 30 days this lies 2,592,000,000 ms back. A file changed exactly then is still kept.
    const oldest = Date.now() - retentionDays * DAY_MS;
    const deleted: number[] = [];
    let kept = 0;
    try {
      for (const file of this.#files()) {
        // One file that fails is logged and counts as neither deleted nor kept, and the rest still
        // get their turn.
        try {
          const path = join(this.audioDir, file);
          if (statSync(path).mtimeMs >= oldest) {
            kept++;
          } else {
            rmSync(path);
            deleted.push(dictationOf(file));
          }
        } catch (error) {
          complain('Failed to process audio file during cleanup', error, { file });
        }
      }
      // A deleted file doesn't prove that the dictation has none left, so ids with another file in
      // the folder are taken out before the flags are cleared.
      transcriptions?.clearAudioFlags(this.withoutAudio(deleted));
    } catch (error) {
      complain('Audio cleanup failed', error);
      return { deleted: 0, kept: 0 };
    }
    const result = { deleted: deleted.length, kept };
    debugLogger.info('Audio cleanup complete', { ...result, retentionDays }, 'audio-storage');
    return result;
  }

  /** `errors` has a message for each file that is still there. */
  deleteAllAudio(): { deleted: number; errors: string[] } {
    const errors: string[] = [];
    try {
      const files = this.#files();
      for (const file of files) {
        try {
          rmSync(join(this.audioDir, file));
        } catch (error) {
          complain('Failed to delete audio file', error, { file });
          errors.push((error as Error).message);
        }
      }
      // Each file that failed left one message, so three files with one stuck make 2 deleted.
      const deleted = files.length - errors.length;
      debugLogger.info('All audio deleted', { count: deleted }, 'audio-storage');
      return { deleted, errors };
    } catch (error) {
      complain('Failed to delete all audio', error);
      return { deleted: 0, errors: [(error as Error).message] };
    }
  }

  getStorageUsage(): { fileCount: number; totalBytes: number } {
    try {
      const sizes = this.#files().map((file) => {
        // A file that vanished after the listing adds 0 bytes instead of an error, though it still
        // counts as a file.
        return statSync(join(this.audioDir, file), { throwIfNoEntry: false })?.size ?? 0;
      });
      return { fileCount: sizes.length, totalBytes: sizes.reduce((sum, size) => sum + size, 0) };
    } catch (error) {
      complain('Failed to get storage usage', error);
      return { fileCount: 0, totalBytes: 0 };
    }
  }

  /** Those of the dictations that no file is left of. */
  withoutAudio(transcriptionIds: number[]): number[] {
    // Names without a number become NaN here, which matches no dictation's id.
    const recorded = new Set(this.#files().map(dictationOf));
    return transcriptionIds.filter((id) => !recorded.has(id));
  }

  #files(): string[] {
    // No folder means no recordings. Other errors while reading it go to the caller.
    if (!existsSync(this.audioDir)) return [];
    return readdirSync(this.audioDir).filter((file) => file.endsWith('.webm'));
  }
}

function complain(what: string, error: unknown, context?: object): void {
  debugLogger.error(what, { ...context, error: (error as Error).message }, 'audio-storage');
}
