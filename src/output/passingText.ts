import { setTimeout as pause } from 'node:timers/promises';
import type { ClipboardContent } from '../shell/contract.ts';
import type { LinuxClipboard } from './linuxClipboard.ts';

/** A page or an application can be busy for as long before it pastes. */
const LONGEST_WAIT_MS = 3000;
const LONGEST_BETWEEN_READINGS_MS = 800;
const LOOK_AGAIN_MS = 20;

interface Passage {
  text: string;
  /** On the clipboard of native windows, where there are two. */
  isNative: boolean;
  /** Of an X11 window that is to get it. */
  windowId?: string | undefined;
  /** The key may paste what is marked. */
  usesPrimary: boolean;
  /** Otherwise it stays, also for the middle button of the mouse. */
  isTakenBack: boolean;
}

/** A text that passes through the clipboard into another program, and what was there before. */
export class PassingText {
  readonly #clipboard: LinuxClipboard;
  readonly #passage: Passage;
  #old: ClipboardContent | undefined;
  #oldPrimary: string | undefined;

  constructor(clipboard: LinuxClipboard, passage: Passage) {
    this.#clipboard = clipboard;
    this.#passage = passage;
  }

  /** Fulfilled when it can be pasted. */
  async put(): Promise<void> {
    const { text, isNative, usesPrimary, isTakenBack } = this.#passage;
    if (isTakenBack) {
      this.#old = await this.#clipboard.readAll(isNative);
      if (usesPrimary) this.#oldPrimary = await this.#clipboard.readPrimary(isNative);
      await this.#clipboard.writeInPassing(text, isNative);
    } else {
      await this.#clipboard.write({ text }, isNative);
    }
    if (usesPrimary) await this.#clipboard.write({ text }, isNative, 'primary');
  }

  /** To be called after the paste key. False if nobody has read it; nobody can always tell. */
  async isTaken(): Promise<boolean> {
    return (await this.#untilRead(1, LONGEST_WAIT_MS)) !== 0;
  }

  /**
   * Fulfilled when nobody needs it any longer, as far as anybody can tell. False if it was read, and not for a field:
   * some programs look at the text themselves before the field that gets it does, and some desktops do, too.
   */
  async untilDone(): Promise<boolean> {
    const { windowId, isNative } = this.#passage;
    const read = isNative ? undefined : await this.#untilRead(2, LONGEST_BETWEEN_READINGS_MS);
    if (read === undefined) await pause(LONGEST_BETWEEN_READINGS_MS);
    return !(await this.#clipboard.isReadInVain(windowId, isNative));
  }

  /** Unless its person has copied something else meanwhile. */
  async takeBack(): Promise<void> {
    const { text, isNative, isTakenBack } = this.#passage;
    if ((await this.#clipboard.readAll(isNative))?.text !== text) return;
    if (this.#old) await this.#clipboard.write(this.#old, isNative);
    const marked = isTakenBack ? this.#oldPrimary : text;
    if (marked !== undefined) await this.#clipboard.write({ text: marked }, isNative, 'primary');
  }

  async #untilRead(times: number, limitMs: number): Promise<number | undefined> {
    const { windowId, isNative } = this.#passage;
    const end = performance.now() + limitMs;
    for (;;) {
      const read = await this.#clipboard.timesRead(windowId, isNative);
      if (read === undefined || read >= times || performance.now() > end) return read;
      await pause(LOOK_AGAIN_MS);
    }
  }
}
