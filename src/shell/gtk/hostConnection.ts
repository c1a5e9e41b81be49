import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import type { Duplex } from 'node:stream';
import { debugLogger } from '../../base/debugLogger.ts';

export type HostArguments = Record<string, unknown>;
// biome-ignore lint/suspicious/noExplicitAny: each event has its own payload
export type HostPayload = Record<string, any>;

type Message =
  | [kind: 'event', name: string, payload: HostPayload]
  | [kind: 'answer', call: number, value: unknown]
  | [kind: 'failure', call: number, reason: string];

interface Waiting {
  resolve(value: unknown): void;
  reject(reason: Error): void;
}

/**
 * The pipe to the desktop host (see `host/pipe.py`). Everything goes out and comes in in order. Arguments go by
 * name; one that is undefined is left out and takes the host's default. The host's None arrives as undefined.
 */
export class HostConnection {
  readonly #events = new EventEmitter();
  readonly #waiting = new Map<number, Waiting>();
  #lastCall = 0;
  #pipe: Duplex | undefined;

  /** Starts a host; the promise is fulfilled once it answers. */
  async start(environment = process.env): Promise<ChildProcess> {
    // Another python3 on the path may lack the GTK bindings; PYTHON* variables and user packages may break them.
    const child = spawn('/usr/bin/python3', ['-Es', '-m', 'host'], {
      cwd: import.meta.dirname,
      env: environment,
      stdio: ['ignore', 'inherit', 'inherit', 'pipe'],
    });
    const pipe = child.stdio[3] as Duplex;
    this.#pipe = pipe;
    const frames = new FrameReader((message) => this.#receive(message));
    pipe.on('data', (chunk: Buffer) => frames.push(chunk));
    pipe.on('error', () => {}); // the child's end is reported by `exit`
    child.once('exit', () => this.#lose(pipe));
    child.once('error', () => this.#lose(pipe));
    await this.call('ping');
    return child;
  }

  call<Answer = unknown>(command: string, args: HostArguments = {}): Promise<Answer> {
    return new Promise((resolve, reject) => {
      const call = ++this.#lastCall;
      this.#waiting.set(call, { resolve: resolve as (value: unknown) => void, reject });
      if (!this.#send([call, command, args])) {
        this.#waiting.delete(call);
        reject(new Error('The desktop host is not running'));
      }
    });
  }

  /** Without an answer; a failure is logged. */
  tell(command: string, args: HostArguments = {}): void {
    this.#send([null, command, args]);
  }

  on(event: string, listener: (payload: HostPayload) => void): void {
    this.#events.on(event, listener);
  }

  #send(message: unknown): boolean {
    if (!this.#pipe) return false;
    for (const part of encodeFrame(message)) this.#pipe.write(part);
    return true;
  }

  #receive(message: Message): void {
    if (message[0] === 'event') {
      this.#events.emit(message[1], message[2]);
      return;
    }
    const [kind, call, value] = message;
    const waiting = this.#waiting.get(call);
    this.#waiting.delete(call);
    if (kind === 'failure') waiting?.reject(new Error(value));
    else waiting?.resolve(value ?? undefined);
  }

  #lose(pipe: Duplex): void {
    if (pipe !== this.#pipe) return;
    this.#pipe = undefined;
    for (const { reject } of this.#waiting.values()) reject(new Error('The desktop host ended'));
    this.#waiting.clear();
  }
}

/** Two lengths, a JSON text, and the bytes that the text names by their place. */
export function encodeFrame(message: unknown): Uint8Array[] {
  const attached: Uint8Array[] = [];
  let length = 0;
  const detach = (value: unknown): unknown => {
    if (value instanceof Uint8Array) {
      attached.push(value);
      length += value.length;
      return { $bytes: [length - value.length, value.length] };
    }
    if (Array.isArray(value)) return value.map(detach);
    if (value === null || typeof value !== 'object') return value;
    return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, detach(entry)]));
  };
  const text = Buffer.from(JSON.stringify(detach(message)));
  const header = Buffer.alloc(8);
  header.writeUInt32LE(text.length, 0);
  header.writeUInt32LE(length, 4);
  return [Buffer.concat([header, text]), ...attached];
}

export class FrameReader {
  readonly #onMessage: (message: Message) => void;
  #chunks: Buffer[] = [];
  #length = 0;
  #needed = 8;

  constructor(onMessage: (message: Message) => void) {
    this.#onMessage = onMessage;
  }

  push(chunk: Buffer): void {
    this.#chunks.push(chunk);
    this.#length += chunk.length;
    while (this.#length >= this.#needed) {
      const data = this.#chunks.length === 1 ? (this.#chunks[0] as Buffer) : Buffer.concat(this.#chunks);
      const textEnd = 8 + data.readUInt32LE(0);
      const end = textEnd + data.readUInt32LE(4);
      this.#chunks = [data];
      this.#needed = end;
      if (data.length < end) return;
      this.#chunks = [data.subarray(end)];
      this.#length = data.length - end;
      this.#needed = 8;
      this.#deliver(data.toString('utf8', 8, textEnd), data.subarray(textEnd, end));
    }
  }

  #deliver(text: string, attached: Buffer): void {
    const message: Message = JSON.parse(text, (_key, value) => {
      const place = value?.$bytes;
      return place ? new Uint8Array(attached.subarray(place[0], place[0] + place[1])) : value;
    });
    try {
      this.#onMessage(message);
    } catch (error) {
      debugLogger.error('A listener of the desktop host failed', { error: String(error) }, 'shell');
    }
  }
}
