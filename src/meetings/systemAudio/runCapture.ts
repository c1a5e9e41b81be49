/*
 * Launches a capture program and turns its output into callbacks: stdout carries samples, stderr
 * one JSON status per line. The run goes from `starting` to `capturing` at the `start` status, and
 * to `stopping` once `stop` is called. `started` settles at the first success or failure, `ended`
 * when the process has closed.
 */
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { debugLogger } from '../../base/debugLogger.ts';
import { gracefulStopProcess } from '../../base/processUtils.ts';

/** A line that the program says of itself. */
export interface CaptureStatus {
  type?: string;
  code?: string;
  message?: string;
  restoreToken?: string;
}

export interface CaptureOptions {
  /** For the messages. */
  name: string;
  startLimitMs: number;
  /** Says that it took longer, and what may help. */
  lateMessage: string;
  env?: NodeJS.ProcessEnv;
  onChunk(samples: Uint8Array): void;
  onStatus(status: CaptureStatus): void;
  /** Hears what goes wrong after the start; the capture may go on. */
  onError(error: Error): void;
}

export type CaptureRun = ReturnType<typeof runCapture>;

/** Runs a program that hears what the machine plays. One that doesn't start is ended. */
export function runCapture([program = '', ...args]: string[], options: CaptureOptions) {
  const { name, startLimitMs, lateMessage, env, onChunk, onStatus, onError } = options;
  const child = spawn(program, args, { env, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
  const { promise: started, resolve, reject } = Promise.withResolvers<void>();
  const ended = new Promise<void>((resolve) => child.once('close', () => resolve()));

  const run = {
    state: 'starting' as 'starting' | 'capturing' | 'stopping',
    started,
    ended,
    async stop(): Promise<void> {
      // Set before the program is told to end, so its last samples and statuses are dropped and
      // its exit isn't reported as an error.
      run.state = 'stopping';
      await gracefulStopProcess(child);
      await ended;
    },
  };
  const fail = (message: string, cause?: unknown) => {
    const error = new Error(message, { cause });
    if (run.state === 'capturing') onError(error);
    else reject(error); // harmless when it had started
  };

  const limit = setTimeout(fail, startLimitMs, lateMessage);
  // Whatever makes the start fail, be it the time limit or an `error` status, also stops the
  // program.
  started.finally(() => clearTimeout(limit)).catch(run.stop);
  child.stdout.on('data', (samples: Buffer) => {
    if (run.state !== 'stopping') onChunk(samples);
  });
  createInterface(child.stderr).on('line', (line) => {
    const status = readStatus(line);
    if (!status || run.state === 'stopping') return;
    // Comes before `fail` and `resolve`, so the owner has learned the status when `started`
    // settles.
    onStatus(status);
    if (status.type === 'error') fail(status.message ?? `${name} failed`, status);
    if (status.type !== 'start') return;
    run.state = 'capturing';
    resolve();
  });
  child.once('error', (error) => fail(error.message, error));
  child.once('close', (code, signal) => {
    const when = run.state === 'capturing' ? 'unexpectedly' : 'before start';
    fail(`${name} exited ${when} (code ${code}, signal ${signal}).`);
  });
  return run;
}

function readStatus(line: string): CaptureStatus | undefined {
  if (!line.trim()) return undefined;
  try {
    return JSON.parse(line);
  } catch {
    debugLogger.warn('Non-JSON stderr output', { line }, 'meeting');
    return undefined;
  }
}
