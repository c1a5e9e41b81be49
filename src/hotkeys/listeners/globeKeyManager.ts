/*
 * Keeps one child process running and turns its output lines into events about modifiers, the
 * Globe key and mouse buttons. `start` checks the program file and spawns it, `#listen` attaches
 * the handlers, `#hear` parses each line, and an exit goes to `#end`, which either restarts the
 * program after a delay or hands over to `#fail`. `#child` decides whose handlers still count, and
 * `stop` clears it before killing. The single `#timer` serves in turn to reset the restart count
 * and to delay a restart, so whoever sets it relies on the former one having been cleared.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { accessSync, chmodSync, closeSync, constants, openSync, readSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { debugLogger } from '../../base/debugLogger.ts';
import { killProcess, resolveBinaryPath } from '../../base/processUtils.ts';
import { isMouseButtonHotkey } from '../common/specialKeys.ts';

const MAX_RESTART_ATTEMPTS = 3;
const RESTART_DELAY_MS = 1000;
/** A program that has run for so long may be restarted as often as a new one. */
const RESTART_RESET_MS = 10_000;

const MACH_O_64 = 0xfeedfacf;
const ARCH_CPU_TYPE: Partial<Record<string, number>> = { arm64: 0x0100000c, x64: 0x01000007 };

/** Runs the key listener of macOS, which sees all keys that the desktop's shortcuts don't. */
export class GlobeKeyManager extends EventEmitter<{
  'globe-down': [];
  'globe-up': [];
  'right-modifier-down': [name: string];
  'right-modifier-up': [name: string];
  /** In lower case, whichever side. */
  'modifier-up': [name: string];
  'modifiers-changed': [held: string[]];
  'mouse-button-down': [button: string];
  'mouse-button-up': [button: string];
  /** Nobody will tell of what is released now. */
  ended: [];
  /** It doesn't start again by itself. */
  error: [error: Error];
}> {
  readonly #findBinary: typeof resolveBinaryPath;
  readonly #findFault: (binary: string) => string | undefined;
  #child: ChildProcess | undefined;
  #suppressedMouseButtons: string[] = [];
  /**
   * Restarts since a program last ran for ten seconds; at most `MAX_RESTART_ATTEMPTS`.
   */
  #restartCount = 0;
  /** While it runs, until it has proved itself; after its end, until the next one starts. */
  #timer: NodeJS.Timeout | undefined;

  constructor(findBinary = resolveBinaryPath, findFault = (binary: string) => checkArchMismatch(binary)) {
    super();
    this.#findBinary = findBinary;
    this.#findFault = findFault;
  }

  start(): void {
    if (this.#child) return;
    // A restart may be pending; left alone, its timer would outlive this start.
    clearTimeout(this.#timer);
    try {
      this.#listen(
        spawn(this.#prepareBinary(), this.#suppressedMouseButtons, { stdio: ['ignore', 'pipe', 'pipe'] }),
      );
    } catch (error) {
      // A missing, unfit or non-executable file ends up here, so callers learn of it by 'ended'
      // and 'error', emitted before `start` returns, and not by an exception.
      this.#fail(error as Error);
    }
  }

  stop(): void {
    clearTimeout(this.#timer);
    const child = this.#child;
    this.#child = undefined;
    killProcess(child);
  }

  /** These reach no other application. */
  setSuppressedMouseButtons(buttons: string[]): void {
    // Other names and duplicates are dropped, but the order stays and counts in the comparison
    // below: the same buttons in another order are a change.
    const wanted = [...new Set(buttons.filter(isMouseButtonHotkey))];
    if (wanted.join() === this.#suppressedMouseButtons.join()) return;
    this.#suppressedMouseButtons = wanted;
    // The buttons are passed as arguments when the program is spawned, so a running one must be
    // replaced. Otherwise the next start picks them up, a pending restart included.
    if (!this.#child) return;
    this.stop();
    this.start();
  }

  #prepareBinary(): string {
    const binary = this.#findBinary('macos-globe-listener');
    if (!binary)
      throw new Error('macOS Globe listener binary not found. Build it before packaging the application.');
    // Checked before the spawn, so that the error can name the wrong architecture instead of a
    // bare failure to run.
    const fault = this.#findFault(binary);
    if (fault) throw new Error(fault);
    try {
      accessSync(binary, constants.X_OK);
    } catch {
      try {
        chmodSync(binary, 0o755);
      } catch {
        throw new Error(`macOS Globe listener is not executable and chmod failed: ${binary}`);
      }
    }
    return binary;
  }

  /** What a program still says or does after another took its place concerns nobody. */
  #listen(child: ChildProcess): void {
    this.#child = child;
    // Until this fires, a quick exit adds to the count of the exits before it. `unref` keeps the
    // timer from holding the process open.
    this.#timer = setTimeout(() => {
      this.#restartCount = 0;
    }, RESTART_RESET_MS).unref();
    const isCurrent = () => this.#child === child;

    if (child.stdout)
      createInterface(child.stdout).on('line', (line) => isCurrent() && this.#hear(line.trim()));
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      if (!isCurrent()) return;
      // This complaint counts as a failure even if the program keeps running; `#fail` then kills
      // it, and its 'close' is ignored because `#child` is already cleared.
      if (text.includes('Failed to create event monitor')) this.#fail(new Error(text.trim()));
      else debugLogger.warn(`Globe key listener: ${text}`.trim(), undefined, 'hotkey');
    });
    child.once('error', (error) => isCurrent() && this.#fail(error));
    child.once('close', (code, signal) => isCurrent() && this.#end(code, signal));
  }

  /** It ends by itself, with code 0, when its events dry up, as they may while the machine sleeps. */
  #end(code: number | null, signal: NodeJS.Signals | null): void {
    // A process ended by a signal has the code null. SIGINT and SIGTERM are taken as a wanted end,
    // while SIGKILL, for example, is a failure.
    if (code !== 0 && signal !== 'SIGINT' && signal !== 'SIGTERM') {
      this.#fail(new Error(`Globe key listener exited with code ${code} signal ${signal}`));
    } else if (code === 0 && this.#restartCount === MAX_RESTART_ATTEMPTS) {
      const advice = 'Try restarting Vorlen.';
      this.#fail(
        new Error(
          `Globe key listener keeps exiting unexpectedly (${MAX_RESTART_ATTEMPTS} restarts failed). ${advice}`,
        ),
      );
    } else {
      // Besides clearing `#child`, without which `start` would return at once, this cancels the
      // ten-second timer. That timer would otherwise go on unseen once `#timer` is overwritten,
      // and set the count back to 0 between restarts.
      this.stop();
      this.emit('ended');
      // Ended by SIGINT or SIGTERM: no restart and no error.
      if (code !== 0) return;
      this.#restartCount++;
      debugLogger.warn('Globe key listener ended', { restart: this.#restartCount }, 'hotkey');
      this.#timer = setTimeout(() => this.start(), RESTART_DELAY_MS);
    }
  }

  /**
   * The stop comes first, so a listener that calls `start` in answer to 'error' isn't turned away
   * by the old child. 'ended' goes out before 'error', so held keys can be let go before the
   * failure is handled.
   */
  #fail(error: Error): void {
    this.stop();
    this.emit('ended');
    debugLogger.error('Globe key listener failed', { error }, 'hotkey');
    this.emit('error', error);
  }

  #hear(line: string): void {
    // Splits "MODIFIER_UP:Command" into its kind and its detail. A line of another shape leaves
    // `kind` undefined and emits nothing.
    const [, kind, detail = ''] = /^(\w+)(?::\s*(.*))?$/.exec(line) ?? [];
    // Handled before the check for an empty detail, because here that has a meaning: no modifier
    // is held, and the event carries an empty list. "Control, ,Option" becomes control and option.
    if (kind === 'MODIFIERS_CHANGED') {
      const held = detail.split(',').map((name) => name.trim().toLowerCase());
      this.emit('modifiers-changed', held.filter(Boolean));
    }
    if (kind === 'FN_DOWN') this.emit('globe-down');
    if (kind === 'FN_UP') this.emit('globe-up');
    if (!detail) return;
    if (kind === 'RIGHT_MOD_DOWN') this.emit('right-modifier-down', detail);
    if (kind === 'RIGHT_MOD_UP') this.emit('right-modifier-up', detail);
    if (kind === 'MODIFIER_UP') this.emit('modifier-up', detail.toLowerCase());
    if (kind === 'MOUSE_BUTTON_DOWN') this.emit('mouse-button-down', detail);
    if (kind === 'MOUSE_BUTTON_UP') this.emit('mouse-button-up', detail);
  }
}

/** Why a program file can't run on this Mac; undefined when it can, or when nobody knows. */
export function checkArchMismatch(path: string, arch: string = process.arch): string | undefined {
  // Filled with zeros, so a file shorter than eight bytes still gives defined numbers; an empty
  // one is reported with the magic 0x0.
  const head = Buffer.alloc(8);
  try {
    const file = openSync(path, 'r');
    readSync(file, head);
    closeSync(file);
  } catch (error) {
    debugLogger.warn("The Globe key listener can't be read", { error }, 'hotkey');
    // An unreadable file is no proof of a mismatch, so the start goes on and a real obstacle shows
    // there.
    return undefined;
  }
  const hex = (number: number) => `0x${number.toString(16)}`;
  // Read as unsigned: the signed value would be negative and never equal the constant.
  const magic = head.readUInt32LE(0);
  if (magic !== MACH_O_64) {
    return `Globe listener binary is not a valid 64-bit Mach-O file (magic: ${hex(magic)})`;
  }
  const cpuType = head.readInt32LE(4);
  const wanted = ARCH_CPU_TYPE[arch];
  // An architecture without an entry in the table, such as riscv64, can't be judged and passes.
  if (wanted === undefined || wanted === cpuType) return undefined;
  const names = new Map([
    [ARCH_CPU_TYPE.arm64, 'arm64'],
    [ARCH_CPU_TYPE.x64, 'x86_64'],
  ]);
  const found = names.get(cpuType) ?? `unknown(${hex(cpuType)})`;
  return `Globe listener binary architecture mismatch: binary is ${found} but this Mac requires ${arch}. The app may have been built incorrectly. Reinstall it, or build the listener for ${arch}.`;
}
