import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { createInterface } from 'node:readline';
import { debugLogger } from '../../base/debugLogger.ts';
import { killProcess } from '../../base/processUtils.ts';
import { hasFnOrGlobeToken } from '../hotkeyKinds.ts';
import type { KeyListener, KeyListenerEvents } from './keyListener.ts';

/** The program says something every ten seconds, so one that is silent for this long hangs. */
const LONGEST_SILENCE_MS = 30_000;
/** So much later than the desktop may the program tell of a press. */
const PRESS_TOLERANCE_MS = 250;
/** Some desktops tell of a held key again and again, sooner than this. */
const LONGEST_REPEAT_MS = 1000;

interface Listening {
  hotkey: string;
  child: ChildProcess;
  isReady: boolean;
  isDown: boolean;
  /** Of a press that the desktop may still tell of. */
  hasTold: boolean;
}

/** Runs a program that tells when one hotkey is pressed and released, whichever application has the focus. */
export class KeyListenerProgram extends EventEmitter<KeyListenerEvents> implements KeyListener {
  readonly #system: 'Linux' | 'Windows';
  readonly #findBinary: () => string | undefined;
  #listening: Listening | undefined;
  #expectedAt = Number.NEGATIVE_INFINITY;

  constructor(system: 'Linux' | 'Windows', findBinary: () => string | undefined) {
    super();
    this.#system = system;
    this.#findBinary = findBinary;
  }

  isAvailable(): boolean {
    return this.#findBinary() !== undefined;
  }

  async canHear(hotkey: string): Promise<boolean> {
    const binary = this.#findBinary();
    if (!binary) return false;
    const trial = spawn(binary, [hotkey], { stdio: ['ignore', 'pipe', 'ignore'], windowsHide: true });
    trial.on('error', () => {});
    for await (const line of createInterface(trial.stdout)) {
      if (line !== 'READY') continue;
      trial.kill();
      return true;
    }
    return false;
  }

  serves(hotkey: string | null): boolean {
    return this.#listening?.isReady === true && this.#listening.hotkey === hotkey;
  }

  start(hotkey: string): void {
    if (hasFnOrGlobeToken(hotkey)) {
      debugLogger.warn('Only a Mac tells of its Fn key', { hotkey }, 'hotkey');
      return;
    }
    this.run(hotkey, hotkey);
  }

  stop(): void {
    const child = this.#listening?.child;
    this.#listening = undefined;
    killProcess(child);
  }

  expectPress(): void {
    const listening = this.#listening;
    const isRepeated = performance.now() - this.#expectedAt < LONGEST_REPEAT_MS;
    this.#expectedAt = performance.now();
    setTimeout(() => {
      if (!listening || isRepeated) return;
      if (!listening.hasTold) listening.child.kill('SIGKILL');
      listening.hasTold = false;
    }, PRESS_TOLERANCE_MS);
  }

  /** The program that serves this now, with this argument; one that does already goes on. */
  protected run(hotkey: string, argument: string): ChildProcess | undefined {
    if (this.#listening?.hotkey === hotkey) return this.#listening.child;
    this.stop();
    const binary = this.#findBinary();
    if (!binary) {
      this.emit('unavailable', new Error(`${this.#system} key listener binary not found`));
      return undefined;
    }
    const child = spawn(binary, [argument], { stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
    this.#listen({ hotkey, child, isReady: false, isDown: false, hasTold: false });
    return child;
  }

  /** What a program still says or does after another took its place concerns nobody. */
  #listen(listening: Listening): void {
    this.#listening = listening;
    const { child, hotkey } = listening;
    const isCurrent = () => this.#listening === listening;
    const silence = setTimeout(() => {
      debugLogger.warn('The key listener is silent', { hotkey }, 'hotkey');
      if (isCurrent()) this.emit('key-up', hotkey);
      child.kill('SIGKILL');
    }, LONGEST_SILENCE_MS).unref();
    const end = (error?: Error) => {
      clearTimeout(silence);
      if (!isCurrent()) return;
      this.#listening = undefined;
      // After a failure another one is started, and sees whether the key is still down.
      if (error) this.emit('error', error);
      else if (listening.isDown) this.emit('key-up', hotkey);
    };

    if (child.stdout) {
      createInterface(child.stdout).on('line', (line) => {
        silence.refresh();
        if (isCurrent()) this.#hear(line.trim(), listening);
      });
    }
    child.stderr?.on('data', (text) =>
      debugLogger.debug(`Key listener: ${text}`.trim(), { hotkey }, 'hotkey'),
    );
    child.once('error', end);
    child.once('close', (code, signal) => {
      const how = `exited with code ${code} signal ${signal}`;
      end(code === 0 ? undefined : new Error(`${this.#system} key listener ${how}`));
    });
  }

  #hear(line: string, listening: Listening): void {
    const { hotkey } = listening;
    const [, captured] = /^CAPTURE\s+(.+)/.exec(line) ?? [];
    if (captured) {
      this.emit('capture', captured);
      return;
    }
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
        listening.hasTold = true;
        this.emit('key-down', hotkey);
        return;
      case 'KEY_UP':
        listening.isDown = false;
        this.emit('key-up', hotkey);
        return;
      case 'KEY_HELD':
        listening.isDown = true;
        return;
      case 'OTHER_KEY':
        this.emit('other-key');
        return;
      case 'CAPTURE_CANCEL':
        this.emit('capture-cancel');
        return;
      case 'ALIVE':
        return;
      default:
        debugLogger.debug('Key listener said', { line }, 'hotkey');
    }
  }
}
