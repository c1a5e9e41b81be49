import type { FocusedWindow, PasteTarget } from './pasteTarget.ts';

interface LastText {
  text: string;
  target: PasteTarget;
  /** When something was last typed or clicked there: our own paste key. Undefined where the window doesn't tell. */
  lastInput?: string;
  at: number;
}

/** Who goes on after a longer pause may well have typed something. */
const LONGEST_PAUSE_MS = 60_000;

/** Keeps two dictations in a row from standing together like one word. */
export class DictationJoiner {
  readonly #focusedWindow: () => Promise<FocusedWindow>;
  /** Whether the focused window sees the dictation key being pressed, and then can't tell what was typed before. */
  readonly #isHotkeySeen: () => boolean;
  #last: LastText | undefined;

  constructor(focusedWindow: () => Promise<FocusedWindow>, isHotkeySeen: () => boolean) {
    this.#focusedWindow = focusedWindow;
    this.#isHotkeySeen = isHotkeySeen;
  }

  /** The text as it must be pasted: with a blank before it when it goes on where the last one ended. */
  join(text: string, target: PasteTarget): string {
    const last = this.#last;
    this.#last = undefined;
    return last && this.#isUntouched(last, target) ? partFrom(last.text, text) : text;
  }

  /** To be called when the target has just taken the text. */
  async remember(text: string, target: PasteTarget): Promise<void> {
    const { windowId, lastInput } = await this.#focusedWindow();
    // A window that didn't notice the paste key won't notice other keys.
    const canTell = windowId === target.windowId && lastInput !== target.lastInput;
    this.#last = { text, target, lastInput: canTell ? lastInput : undefined, at: performance.now() };
  }

  /** To be called when it turns out that the target had no place for it. */
  forget(): void {
    this.#last = undefined;
  }

  #isUntouched(last: LastText, target: PasteTarget): boolean {
    if (!isSameWindow(last.target, target)) return false;
    const canTell = last.lastInput !== undefined && !this.#isHotkeySeen();
    return canTell ? target.lastInput === last.lastInput : performance.now() - last.at < LONGEST_PAUSE_MS;
  }
}

/** Two of which nobody tells anything may be one. */
export const isSameWindow = (one: FocusedWindow, other: FocusedWindow): boolean =>
  one.windowId === other.windowId && one.nativeId === other.nativeId;

const NEEDS_NO_BLANK_BEHIND = /(^|[\s([{«„])$/;
const NEEDS_NO_BLANK_BEFORE = /^($|[\s,.;:!?…)\]}»])/;
/** Chinese and Japanese are written without blanks. */
const DENSE = /[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\uff00-\uffef]/u;

/** The text with a blank before it, if one belongs between it and what stands before. */
export function partFrom(before: string, text: string): string {
  const isParted =
    NEEDS_NO_BLANK_BEHIND.test(before) ||
    NEEDS_NO_BLANK_BEFORE.test(text) ||
    DENSE.test(before.at(-1) ?? '') ||
    DENSE.test(text.charAt(0));
  return isParted ? text : ` ${text}`;
}
