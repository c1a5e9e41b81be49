import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../../base/debugLogger.ts';
import type { HostConnection } from './hostConnection.ts';

interface KeeperOptions {
  host: HostConnection;
  /** Tells a new host what it must know before anything else. */
  prepare(): Promise<void>;
  /** Hears what the host complained of last. */
  giveUp(lastWords: string): void;
  /** How often a host must show that it is alive. */
  heartbeat?: number;
}

const MOST_ENDS_IN_A_MINUTE = 3;
const STOPS_AT_LATEST_MS = 1000;
const HURRY_MS = 2000;

/** Keeps a desktop host running. */
export class HostKeeper {
  readonly #options: KeeperOptions;
  #ends: number[] = [];
  #isWanted = true;
  #child: ChildProcess | undefined;
  #ended: Promise<unknown> = Promise.resolve();

  constructor(options: KeeperOptions) {
    this.#options = options;
  }

  /** Fails when the desktop can't be reached. */
  async start(): Promise<void> {
    const { host, prepare } = this.#options;
    const child = host.start();
    this.#child = child;
    this.#ended = once(child, 'exit').then(
      () => wakeFamily(child),
      () => {},
    );
    const lastWords = logOutput(child);
    try {
      await prepare();
    } catch (error) {
      await pause(100); // what it complained of may still be on its way
      throw new Error(`${(error as Error).message}\n${lastWords()}`.trim());
    }
    const heartbeat = this.#listenTo(child);
    child.once('exit', (code, signal) => {
      clearInterval(heartbeat);
      if (!this.#isWanted) return;
      debugLogger.error('The desktop host ended', { code, signal, lastWords: lastWords() }, 'shell');
      this.#startAnew(lastWords());
    });
  }

  /** Fulfilled when the host has ended, or hangs: then it ends with this process. */
  async stop(): Promise<void> {
    this.#isWanted = false;
    this.#options.host.end();
    if (this.#child) wakeFamily(this.#child);
    await Promise.race([this.#ended, pause(STOPS_AT_LATEST_MS)]);
  }

  #startAnew(lastWords: string): void {
    if (!this.#isWanted) return;
    this.#ends = [...this.#recentEnds(), Date.now()];
    if (this.#ends.length >= MOST_ENDS_IN_A_MINUTE) {
      this.#options.giveUp(lastWords);
      return;
    }
    this.start().catch((error) => {
      debugLogger.error('The desktop host did not start', { error }, 'shell');
      this.#startAnew(error.message);
    });
  }

  #recentEnds = () => this.#ends.filter((end) => Date.now() - end < 60_000);

  /** A host that is silent is ended, and so started anew. */
  #listenTo(child: ChildProcess): NodeJS.Timeout {
    const { host, heartbeat = 5000 } = this.#options;
    const ask = async (patience: number) => {
      let isSilent = true;
      const hear = () => {
        isSilent = false;
      };
      host.call('ping').then(hear, hear);
      // In turns: this process itself may have been held, and then finds the answer in the pipe a moment later.
      for (let turn = 0; isSilent && turn < 10; turn++) await pause(patience / 10, undefined, { ref: false });
      if (!isSilent || !child.kill('SIGKILL')) return;
      debugLogger.error('The desktop host is silent', { patience }, 'shell');
    };
    host.hurry = () => {
      // On a machine that is so slow the application is not to end for it.
      if (this.#recentEnds().length < MOST_ENDS_IN_A_MINUTE - 1) void ask(HURRY_MS);
    };
    return setInterval(ask, heartbeat, 2 * heartbeat).unref();
  }
}

/**
 * Whatever of it is stopped would never hear that the others have gone. Newer versions of WebKit give each page a
 * session of its own, whose parent is still in the host's group.
 */
function wakeFamily({ pid }: ChildProcess): void {
  const wake = `pkill --signal CONT --pgroup ${pid}
    pgrep --pgroup ${pid} --delimiter , | xargs pgrep --delimiter , --parent | xargs pkill --signal CONT --session`;
  if (pid) spawn('/bin/sh', ['-c', wake], { stdio: 'ignore' });
}

/** WebKit misses them at every recording, and nothing here needs them. */
const MISSED = /^.*(WebVTT encoder|fakevideosink|'automatic-eos').*\n*/gm;

/** GTK and the page processes print much that only a search for a fault needs. Gives the end of it. */
function logOutput({ stdout, stderr }: ChildProcess): () => string {
  let words = '';
  for (const output of [stdout, stderr]) {
    output?.setEncoding('utf8').on('data', (printed: string) => {
      const text = printed.replace(MISSED, '');
      words = (words + text).slice(-2000);
      debugLogger.logProcessOutput('desktop host', 'output', text);
    });
  }
  return () => words.trim();
}
