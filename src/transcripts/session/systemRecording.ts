import { createWriteStream, type WriteStream } from 'node:fs';
import { join } from 'node:path';
import { finished } from 'node:stream/promises';
import { debugLogger } from '../../base/debugLogger.ts';
import { makeTempFolder } from '../../base/tempFolder.ts';

type TempFolder = Awaited<ReturnType<typeof makeTempFolder>>;

/**
 * What the machine played during a meeting, in a file from which its voices are told apart afterwards. A meeting does
 * without where it can't be written.
 */
export class SystemRecording {
  readonly #folder?: TempFolder;
  #file?: WriteStream;
  /** When the first sound arrived, in epoch milliseconds. */
  startedAt: number | null = null;

  static async create(): Promise<SystemRecording> {
    return new SystemRecording(await makeTempFolder().catch(sayWhy));
  }

  private constructor(folder?: TempFolder) {
    this.#folder = folder;
  }

  /** The samples as they came; nothing before there were any. */
  get path(): string | null {
    return this.#file ? String(this.#file.path) : null;
  }

  append(pcm: Uint8Array): void {
    if (!this.#folder) return;
    if (!this.#file) {
      this.startedAt = Date.now();
      const path = join(this.#folder.path, `hv-diarize-raw-${this.startedAt}.pcm`);
      this.#file = createWriteStream(path, { flags: 'wx', mode: 0o600 }).on('error', sayWhy);
    }
    if (this.#file.writable) this.#file.write(pcm);
  }

  /** Waits until all of it is written. */
  async close(): Promise<void> {
    if (!this.#file || this.#file.destroyed) return;
    this.#file.end();
    await finished(this.#file).catch(() => {});
  }

  /** With everything else in its folder. */
  async remove(): Promise<void> {
    await this.close();
    await this.#folder?.remove().catch(() => {});
  }
}

function sayWhy(error: Error): undefined {
  debugLogger.warn('The sound of the meeting cannot be kept', { error: error.message }, 'meeting');
}
