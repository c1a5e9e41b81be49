import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import type { Duplex } from 'node:stream';
import { debugLogger } from '../../base/debugLogger.ts';
import { frames } from './frames.ts';

export type HostArguments = Record<string, unknown>;
// biome-ignore lint/suspicious/noExplicitAny: each event has its own payload
export type HostPayload = Record<string, any>;

type Message =
  | [kind: 'event', name: string, payload: HostPayload]
  | [kind: 'answer', call: number, value: unknown]
  | [kind: 'failure', call: number, reason: string];

export class HostEndedError extends Error {}

interface Waiting {
  resolve(value: unknown): void;
  reject(reason: Error): void;
}

/**
 * The pipe to the desktop host (see `host/pipe.py`). Everything goes out and comes in in order. Arguments go by
 * name; one that is undefined is left out and takes the host's default. The host's None arrives as undefined.
 *
 * A host that died is started anew and knows nothing: what must outlive it is told again at each `started`.
 */
export class HostConnection {
  readonly #events = new EventEmitter();
  readonly #waiting = new Map<number, Waiting>();
  readonly #environment: NodeJS.ProcessEnv;
  /** See `ShellPage`; the host's keeper knows how. */
  hurry = () => {};
  #lastCall = 0;
  #pipe: Duplex | undefined;

  constructor(environment = process.env) {
    this.#environment = environment;
    this.#events.setMaxListeners(0);
    this.on('log', ({ level, message, context }) =>
      debugLogger[level as 'debug' | 'info' | 'warn' | 'error'](message, context, 'shell', 'desktop host'),
    );
  }

  /** Starts a host; what is called or told from now on reaches it, in this order. */
  start(): ChildProcess {
    // However this process ends, the host ends with it: one that hangs would keep the hotkeys from everybody.
    const endWithUs = ['--pdeathsig', 'KILL'];
    // Another python3 on the path may lack the GTK bindings; PYTHON* variables and user packages may break them.
    const child = spawn('/usr/bin/setpriv', [...endWithUs, '/usr/bin/python3', '-Es', '-m', 'host'], {
      cwd: import.meta.dirname,
      // Without a graphics card Mesa draws, on every core: waking them costs more than our small windows take to draw.
      env: { LP_NUM_THREADS: '2', ...this.#environment },
      stdio: ['ignore', 'pipe', 'pipe', 'pipe'],
      detached: true, // Ctrl+C in a terminal is for the main process alone
    });
    const pipe = child.stdio[3] as Duplex;
    this.#pipe = pipe;
    pipe.on(
      'data',
      frameSplitter((message) => this.#receive(message as Message)),
    );
    pipe.on('error', () => {}); // the child's end tells all there is to know
    child.once('exit', () => this.#lose(pipe));
    child.once('error', () => this.#lose(pipe));
    return child;
  }

  /** The host ends when nobody listens to it any more. */
  end(): void {
    this.#pipe?.end();
  }

  call<Answer = unknown>(command: string, args: HostArguments = {}): Promise<Answer> {
    return new Promise((resolve, reject) => {
      const call = ++this.#lastCall;
      this.#waiting.set(call, { resolve: resolve as Waiting['resolve'], reject });
      if (this.#send([call, command, args])) return;
      this.#waiting.delete(call);
      reject(new HostEndedError('The desktop host is not running'));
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
    for (const part of frames.encode(message)) this.#pipe.write(part);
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
    for (const { reject } of this.#waiting.values()) reject(new HostEndedError('The desktop host ended'));
    this.#waiting.clear();
  }
}

/** Takes chunks as they come and hands on the value of each whole frame. */
export function frameSplitter(receive: (value: unknown) => void): (chunk: Buffer) => void {
  let chunks: Buffer[] = [];
  let length = 0;
  let needed = 8;
  return (chunk) => {
    chunks.push(chunk);
    length += chunk.length;
    while (length >= needed) {
      const data = chunks.length === 1 ? chunk : Buffer.concat(chunks);
      needed = frames.frameLength(data);
      chunks = [data];
      if (length < needed) return;
      const frame = data.subarray(0, needed);
      chunk = data.subarray(needed);
      chunks = [chunk];
      length = chunk.length;
      needed = 8;
      try {
        receive(frames.decode(frame));
      } catch (error) {
        debugLogger.error('A message of the desktop host was not understood', { error }, 'shell');
      }
    }
  };
}
