import type { PasteOptions, PasteOutcome } from './common/outputChannels.ts';

export interface Pasted {
  outcome: PasteOutcome;
  /** Settles when the clipboard holds what it shall hold afterwards; the next paste waits for it. */
  isOver?: Promise<unknown>;
}

/** How texts come into the focused application on one system. */
export interface Paster {
  /** Gets ready what the first paste needn't wait for. */
  preWarm?(): void;
  /** Fulfilled once the keystroke is sent. */
  paste(text: string, options: PasteOptions): Promise<Pasted>;
}
