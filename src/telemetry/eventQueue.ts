import { appendFileSync, rmSync } from 'node:fs';
import { debugLogger } from '../base/debugLogger.ts';
import { readText, replaceFile } from '../base/files.ts';

const MOST_ENTRIES = 1000;

interface QueueOptions<Entry> {
  file: string;
  /** What is damaged or too old isn't. */
  isWorthSending(entry: Partial<Entry>): boolean;
  batchSize: number;
  /** Fails unless the server has taken them all. */
  send(batch: Entry[]): Promise<void>;
  onFailure(details: { error: string; count: number }): void;
}

interface Flushed {
  sent: number;
  error?: string;
}

/** Events on their way to a server. Each waits in a file until the server has taken it, also over several runs. */
export class EventQueue<Entry extends object> {
  readonly #options: QueueOptions<Entry>;
  #entries: Entry[];
  #sending: Promise<Flushed> | undefined;

  constructor(options: QueueOptions<Entry>) {
    this.#options = options;
    this.#entries = readEntries(options.file);
  }

  get length(): number {
    return this.#entries.length;
  }

  add(entry: Entry): void {
    appendFileSync(this.#options.file, toLine(entry), { mode: 0o600 });
    this.#entries.push(entry);
  }

  /** Sends the oldest, unless some are under way. Never fails. */
  async flush(): Promise<Flushed> {
    if (this.#sending) return { sent: 0 };
    this.#sending = this.#sendBatch();
    const flushed = await this.#sending;
    this.#sending = undefined;
    return flushed;
  }

  /** The last flush. What is under way is waited for: given up now, it would be sent again. */
  async finish(): Promise<void> {
    const underWay = await this.#sending;
    if (!underWay?.error) await this.flush();
  }

  async #sendBatch(): Promise<Flushed> {
    const { isWorthSending, batchSize, send, onFailure } = this.#options;
    this.#keep(this.#entries.filter(isWorthSending).slice(-MOST_ENTRIES));
    const batch = this.#entries.slice(0, batchSize);
    if (batch.length === 0) return { sent: 0 };
    try {
      await send(batch);
    } catch (error) {
      const reason = String((error as Error).cause ?? error);
      onFailure({ error: reason, count: batch.length });
      return { sent: 0, error: reason };
    }
    this.#keep(this.#entries.filter((entry) => !batch.includes(entry))); // others may have come meanwhile
    return { sent: batch.length };
  }

  #keep(entries: Entry[]): void {
    if (entries.length === this.#entries.length) return;
    this.#entries = entries;
    const { file } = this.#options;
    try {
      if (entries.length > 0) replaceFile(file, entries.map(toLine).join(''), 0o600);
      else rmSync(file, { force: true });
    } catch (error) {
      debugLogger.warn('A queue could not be written', { file, error }, 'telemetry');
    }
  }
}

const toLine = (entry: object) => `${JSON.stringify(entry)}\n`;

function readEntries<Entry>(file: string): Entry[] {
  return (readText(file) ?? '').split('\n').flatMap((line) => {
    try {
      return JSON.parse(line) ?? [];
    } catch {
      return []; // a crash or a full disk cut it off
    }
  });
}
