/*
 * Keeps one postponed version and the end of its postponement in a small JSON file in the user's
 * data folder. Reading, writing and removing go straight to that file, so nothing is held in
 * memory between calls.
 */
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { debugLogger } from '../base/debugLogger.ts';
import { replaceFile } from '../base/files.ts';

const DEFERRAL_MS = 24 * 60 * 60 * 1000;

/** Remembers for a day, also over a restart, which version somebody didn't want yet. */
export class UpdateDeferral {
  readonly #file: string;

  constructor(userData: string) {
    this.#file = join(userData, 'updater-skip.json');
  }

  covers(version: string): boolean {
    try {
      const deferred = JSON.parse(readFileSync(this.#file, 'utf8'));
      return (
        deferred.version === version && typeof deferred.until === 'number' && Date.now() < deferred.until
      );
    } catch {
      // A missing or damaged file means that nothing was postponed.
      return false;
    }
  }

  defer(version: string): void {
    try {
      replaceFile(this.#file, JSON.stringify({ version, until: Date.now() + DEFERRAL_MS }));
    } catch (error) {
      debugLogger.warn('The update will be offered again sooner', { error }, 'updates');
    }
  }

  clear(): void {
    rmSync(this.#file, { force: true });
  }
}
