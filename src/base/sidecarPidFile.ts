import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { debugLogger } from './debugLogger.ts';

/** Notes which child programs run, so that the next start finds those that outlived a crash. */
export class SidecarPidFile {
  readonly #folder: string;

  constructor(userDataFolder: string) {
    this.#folder = join(userDataFolder, 'sidecar-pids');
  }

  /** Call it right after starting the program. Never fails: the note is only the second net. */
  write(name: string, pid: number | undefined): void {
    if (!Number.isInteger(pid)) return;
    try {
      mkdirSync(this.#folder, { recursive: true });
      writeFileSync(this.#path(name), String(pid));
    } catch (error) {
      debugLogger.debug('Pid file not written (non-fatal)', { name, error }, 'process');
    }
  }

  /** Call it when the program has closed. Never fails. */
  clear(name: string): void {
    try {
      rmSync(this.#path(name), { force: true });
    } catch (error) {
      debugLogger.debug('Pid file not deleted (non-fatal)', { name, error }, 'process');
    }
  }

  readAll(): Array<{ name: string; pid: number }> {
    return this.#files().flatMap((file) => {
      try {
        const pid = Number(readFileSync(join(this.#folder, file), 'utf8').trim());
        return Number.isInteger(pid) && pid > 0 ? [{ name: file.slice(0, -'.pid'.length), pid }] : [];
      } catch (error) {
        debugLogger.warn('Unreadable pid file skipped', { file, error }, 'process');
        return [];
      }
    });
  }

  #files(): string[] {
    try {
      return readdirSync(this.#folder).filter((file) => file.endsWith('.pid'));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
        debugLogger.warn('Unreadable pid folder skipped', { folder: this.#folder, error }, 'process');
      }
      return [];
    }
  }

  #path(name: string): string {
    return join(this.#folder, `${name}.pid`);
  }
}
