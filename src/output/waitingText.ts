import { partFrom } from './dictationJoiner.ts';
import type { LinuxClipboard } from './linuxClipboard.ts';

/** Nobody pastes by hand sooner, and whoever keeps a history of the clipboard has read it by then. */
const SOON_MS = 1000;

/**
 * The sentences that no window took. They wait on the clipboard for their person, one after the other, until they are
 * pasted or something else is copied.
 */
export class WaitingText {
  readonly #clipboard: LinuxClipboard;
  #text = '';
  #isNative = false;
  /** The X11 window that it was meant for. */
  #windowId: string | undefined;
  /** How often histories have read it; undefined while only they can have. */
  #readByHistories: number | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(clipboard: LinuxClipboard) {
    this.#clipboard = clipboard;
  }

  /** To be called before another text comes on the clipboard, and afterwards `resume` or `add`. */
  async look(): Promise<void> {
    clearTimeout(this.#timer);
    if (!this.#text) return;
    const read = (await this.#clipboard.timesReadByAnybody(this.#isNative)) ?? 0;
    const isPasted =
      (this.#readByHistories !== undefined && read > this.#readByHistories) ||
      (this.#windowId && (await this.#clipboard.timesRead(this.#windowId, false))); // it had been busy
    const isThere = (await this.#clipboard.readAll(this.#isNative))?.text === this.#text;
    if (isPasted || !isThere) this.#text = '';
  }

  async add(text: string, isNative: boolean, windowId: string | undefined): Promise<void> {
    this.#text += partFrom(this.#text, text);
    this.#isNative = isNative;
    this.#windowId = isNative ? undefined : windowId;
    await this.#clipboard.write({ text: this.#text }, isNative);
    this.resume();
  }

  /** It is on the clipboard again. */
  resume(): void {
    this.#readByHistories = undefined;
    if (!this.#text) return;
    this.#timer = setTimeout(async () => {
      this.#readByHistories = (await this.#clipboard.timesReadByAnybody(this.#isNative)) ?? 0;
    }, SOON_MS);
    this.#timer.unref();
  }
}
