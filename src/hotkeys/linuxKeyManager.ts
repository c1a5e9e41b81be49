/*
 * Turns the lines that a child process prints into key events for one hotkey. `start` spawns the
 * program with the hotkey as its argument, `#listen` ties its output and its end to a `Listening`
 * record, and `#hear` updates that record and emits what a line means. The record in `#listening`
 * also marks which process counts: it is cleared before the old process is killed, so the handlers
 * of that process find themselves outdated and emit nothing more.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { createInterface } from 'node:readline';
import { debugLogger } from '../base/debugLogger.ts';
import { killProcess, resolveBinaryPath } from '../base/processUtils.ts';
import { hasFnOrGlobeToken } from './hotkeyKinds.ts';
import type { KeyListener, KeyListenerEvents } from './keyListener.ts';

/** The program says something every ten seconds, so one that is silent for this long hangs. */
const LONGEST_SILENCE_MS = 30_000;
/** As far apart may the program and the desktop tell of one press. */
const PRESS_TOLERANCE_MS = 250;

interface Listening {
  hotkey: string;
  child: ChildProcess;
  isReady: boolean;
  isDown: boolean;
  /**
   * Taken from `performance.now()`, which doesn't jump when the system clock is set; minus
   * infinity until the first KEY_DOWN.
   */
  lastPressAt: number;
}

/** Runs the program that tells when one hotkey is pressed and released, whichever application has the focus. */
export class LinuxKeyManager extends EventEmitter<KeyListenerEvents> implements KeyListener {
  readonly #platform: NodeJS.Platform;
  readonly #findBinary: (name: string) => string | undefined;
  #listening: Listening | undefined;

  constructor(platform = process.platform, findBinary = resolveBinaryPath) {
    super();
    this.#platform = platform;
    this.#findBinary = findBinary;
  }

  isAvailable(): boolean {
    return this.resolveListenerBinary() !== undefined;
  }

  serves(hotkey: string | null): boolean {
    return this.#listening?.isReady === true && this.#listening.hotkey === hotkey;
  }

  start(hotkey: string): void {
    if (this.#platform !== 'linux') return;
    if (hasFnOrGlobeToken(hotkey)) {
      debugLogger.warn('No Linux keyboard tells of its Fn key', { hotkey }, 'hotkey');
      return;
    }
    // This holds before READY too, so repeated calls don't kill a program that is still starting.
    // After a failed or missing program nothing is listening, and the same hotkey is tried again.
    if (this.#listening?.hotkey === hotkey) return;
    this.stop();
    const binary = this.resolveListenerBinary();
    if (!binary) {
      this.emit('unavailable', new Error('Linux key listener binary not found'));
      return;
    }
    this.#listen({
      hotkey,
      child: spawn(binary, [hotkey], { stdio: ['ignore', 'pipe', 'pipe'] }),
      isReady: false,
      isDown: false,
      lastPressAt: Number.NEGATIVE_INFINITY,
    });
  }

  stop(): void {
    const child = this.#listening?.child;
    this.#listening = undefined;
    killProcess(child);
  }

  /**
   * Looks 250 ms after the call for a press within the last 500 ms, so one from 250 ms before the
   * call to 250 ms after it will do. For a call at 1000 ms, a press at 800 ms passes and one at
   * 700 ms doesn't. The kill then surfaces as an 'error' through 'close', if the program is still
   * the current one.
   */
  expectPress(): void {
    const listening = this.#listening;
    setTimeout(() => {
      if (!listening) return;
      if (performance.now() - listening.lastPressAt > 2 * PRESS_TOLERANCE_MS) listening.child.kill('SIGKILL');
    }, PRESS_TOLERANCE_MS);
  }

  resolveListenerBinary(): string | undefined {
    // The build for this processor goes first; the plain name is the fallback.
    return this.#findBinary(`linux-key-listener-${process.arch}`) ?? this.#findBinary('linux-key-listener');
  }

  /** What a program still says or does after another took its place concerns nobody. */
  #listen(listening: Listening): void {
    this.#listening = listening;
    const { child, hotkey } = listening;
    const isCurrent = () => this.#listening === listening;
    const silence = setTimeout(() => {
      debugLogger.warn('The key listener is silent', { hotkey }, 'hotkey');
      // A killed program can't tell of the release any more, so a press under way is ended here
      // first. The error follows once the process has closed.
      if (isCurrent()) this.emit('key-up', hotkey);
      child.kill('SIGKILL');
    }, LONGEST_SILENCE_MS).unref();
    // Both 'error' and 'close' may come for one process. The first clears `#listening`, so the
    // second finds itself outdated and no second error is emitted.
    const end = (error?: Error) => {
      clearTimeout(silence);
      if (!isCurrent()) return;
      this.#listening = undefined;
      if (error) this.emit('error', error);
    };

    if (child.stdout) {
      createInterface(child.stdout).on('line', (line) => {
        // Any line counts as a sign of life, even one that `#hear` doesn't know.
        silence.refresh();
        if (isCurrent()) this.#hear(line.trim(), listening);
      });
    }
    child.stderr?.on('data', (text) =>
      debugLogger.debug(`Key listener: ${text}`.trim(), { hotkey }, 'hotkey'),
    );
    child.once('error', end);
    // 'close' waits for the output streams to end, unlike 'exit', so a last line without a line
    // break is still heard before this.
    child.once('close', (code, signal) => {
      end(code === 0 ? undefined : new Error(`Linux key listener exited with code ${code} signal ${signal}`));
    });
  }

  #hear(line: string, listening: Listening): void {
    const { hotkey } = listening;
    switch (line) {
      case 'READY':
        listening.isReady = true;
        this.emit('ready', listening.isDown);
        return;
      case 'NO_PERMISSION':
        this.emit('permission-denied');
        return;
      case 'KEY_DOWN':
        listening.isDown = true;
        listening.lastPressAt = performance.now();
        this.emit('key-down', hotkey);
        return;
      case 'KEY_UP':
        listening.isDown = false;
        this.emit('key-up', hotkey);
        return;
      // Noted without a 'key-down'; when it comes before READY, 'ready' is emitted with true.
      case 'KEY_HELD':
        listening.isDown = true;
        return;
      case 'OTHER_KEY':
        this.emit('other-key');
        return;
      case 'ALIVE':
        return;
      default:
        debugLogger.debug('Key listener said', { line }, 'hotkey');
    }
  }
}
