/*
 * Reports how the text of a field changes after a paste, until a time limit, a new run or the
 * field's disappearance ends it. Each run has an AbortController whose signal stops its program
 * and its pauses and silences late reports. A helper program does the watching and writes lines
 * that are parsed here. On macOS, where the helper can't be started, the field is read at
 * intervals instead.
 */
import { spawn } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../base/debugLogger.ts';
import { resolveBinaryPath } from '../base/processUtils.ts';
import { enableAccessibility, queryMacOSValue } from './mac/focusedField.ts';

const DEFAULT_TIMEOUT_MS = 30_000;
const POLL_INTERVAL_MS = 500;
/** The field takes in the paste first. */
const INITIAL_QUERY_DELAY_MS = 500;
/**
 * Counts the first query, too: four queries with three pauses between them, 900 ms of waiting at
 * most besides the queries themselves.
 */
const INITIAL_QUERY_RETRIES = 4;
const INITIAL_QUERY_RETRY_DELAY_MS = 300;

const PROGRAMS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'macos-text-monitor',
  win32: 'windows-text-monitor.exe',
  linux: 'linux-text-monitor',
};

export interface TextEdited {
  originalText: string;
  /** All that stands in the field now. */
  newFieldValue: string;
}

interface Run {
  originalText: string;
  signal: AbortSignal;
  report(newFieldValue: string): void;
  end(): void;
}

/** Watches for a while what people make of a text that was pasted. One field at a time. */
export class TextEditMonitor extends EventEmitter<{ 'text-edited': [edit: TextEdited] }> {
  readonly #platform: NodeJS.Platform;
  readonly #env: NodeJS.ProcessEnv;
  readonly #findHelper: typeof resolveBinaryPath;
  /**
   * The latest run's controller. It stays here after the run has ended, as aborting it again does
   * nothing.
   */
  #run: AbortController | undefined;

  constructor({ platform = process.platform, env = process.env, findHelper = resolveBinaryPath } = {}) {
    super();
    this.#platform = platform;
    this.#env = env;
    this.#findHelper = findHelper;
  }

  /** Only macOS needs to know the process that the field belongs to. */
  startMonitoring(
    originalText: string,
    timeoutMs = DEFAULT_TIMEOUT_MS,
    { targetPid }: { targetPid?: number } = {},
  ): void {
    this.stopMonitoring();
    const controller = new AbortController();
    const { signal } = controller;
    this.#run = controller;
    const report = (newFieldValue: string) => {
      // Output that was already on its way can still arrive after the abort, and would otherwise
      // be reported for a run that is over.
      if (signal.aborted) return;
      debugLogger.debug('Text edited', { length: newFieldValue.length }, 'clipboard');
      this.emit('text-edited', { originalText, newFieldValue });
    };
    const end = () => controller.abort();
    const run = { originalText, signal, report, end };
    const limit = setTimeout(end, timeoutMs);
    (this.#platform === 'darwin' ? this.#watchOnMac(run, targetPid) : this.#watchByHelper(run))
      .catch((error) => {
        // Ending a run makes its waits fail with an abort error. That is the usual way out and not
        // worth a message.
        if (!signal.aborted) debugLogger.debug('Text monitoring failed', { error }, 'clipboard');
      })
      .finally(() => {
        clearTimeout(limit);
        end();
      });
  }

  stopMonitoring(): void {
    this.#run?.abort();
  }

  async #watchOnMac(run: Run, pid: number | undefined): Promise<void> {
    if (pid === undefined) return;
    await enableAccessibility(pid, this.#env);
    await pause(INITIAL_QUERY_DELAY_MS, undefined, { signal: run.signal });
    try {
      await this.#watchByHelper(run, `${pid}`);
    } catch {
      // An abort lands here as well, and must not start the reading. Only a helper that is absent
      // or can't be started leads on to it.
      run.signal.throwIfAborted();
      await this.#watchByReading(run, pid);
    }
  }

  /** Fulfilled when the program has ended; fails where it can't be started. */
  async #watchByHelper({ originalText, signal, report, end }: Run, ...args: string[]): Promise<void> {
    const helper = this.#findHelper(PROGRAMS[this.#platform] ?? '');
    if (!helper) throw new Error('No text monitor for this system');
    const child = spawn(helper, args, {
      signal,
      killSignal: 'SIGKILL',
      env: this.#env,
      windowsHide: true,
    });
    child.stdin.on('error', () => {}); // it has ended already
    child.stdin.end(`${originalText}\n`);
    child.stderr.on('data', (text) =>
      debugLogger.debug(`Text monitor: ${text}`.trim(), undefined, 'clipboard'),
    );
    // Output arrives in pieces that may end anywhere, so the last, incomplete line waits for the
    // next piece: 'CHAN' and then 'GED:one\r\n' give 'CHANGED:one' and an empty rest.
    let unfinished = '';
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      const lines = (unfinished + text).split(/\r?\n/);
      unfinished = lines.pop() ?? '';
      for (const line of lines) {
        // `value` is undefined for other lines but '' for a field that was emptied, which is
        // reported. The base64 form can carry line breaks, which would split a plain line.
        const [, encoding, value] = /^CHANGED(_B64)?:(.*)/s.exec(line) ?? [];
        if (value !== undefined) report(encoding ? Buffer.from(value, 'base64').toString() : value);
        if (line === 'NO_ELEMENT' || line === 'NO_VALUE') end();
      }
    });
    // `once` also fails on an 'error' event, which is how a failed start and an abort come out of
    // here.
    await once(child, 'close');
  }

  /**
   * An empty field is asked again, as its text may not be there yet; one that can't be read is
   * not. Without a first text there is nothing to compare with, and the watching ends.
   */
  async #watchByReading({ signal, report }: Run, pid: number): Promise<void> {
    let last = await queryMacOSValue(pid, this.#env);
    for (let tries = 1; last === '' && tries < INITIAL_QUERY_RETRIES; tries++) {
      await pause(INITIAL_QUERY_RETRY_DELAY_MS, undefined, { signal });
      last = await queryMacOSValue(pid, this.#env);
    }
    if (!last) return;
    for (;;) {
      await pause(POLL_INTERVAL_MS, undefined, { signal });
      const value = await queryMacOSValue(pid, this.#env);
      if (value === undefined) return;
      if (value !== last) report(value);
      // Remembered even when it was reported, so that each change counts once: after 'first', the
      // readings 'first', 'second', 'second' give one report.
      last = value;
    }
  }
}
