import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../base/debugLogger.ts';
import { i18nMain } from '../base/i18nMain.ts';
import type { ClipboardContent, Shell, ShellClipboard } from '../shell/contract.ts';
import type { PasteOptions, PasteOutcome } from './common/outputChannels.ts';
import type { PasteVerifier } from './mac/pasteVerification.ts';

export interface PasteCall extends PasteOptions {
  /** Only where the text can be read back. */
  verifyPaste?: PasteVerifier;
}

export interface Pasted {
  outcome: PasteOutcome;
  /** Settles when the clipboard holds what it shall hold afterwards; the next paste waits for it. */
  isOver?: Promise<unknown>;
}

/** How texts come into the focused application on one system. */
export interface Paster {
  /** Gets ready what the first paste needn't wait for. */
  preWarm?(): void;
  /** Where the system has to allow it, asks its person, and answers whether it does. */
  askPermission?(): Promise<boolean>;
  /** Takes that question from the screen. */
  stopAsking?(): void;
  /** Fulfilled once the keystroke is sent. */
  paste(text: string, options: PasteCall): Promise<Pasted>;
}

/** Gives the clipboard back after a while, unless somebody has copied something else meanwhile. Never fails. */
export async function putBack(
  clipboard: ShellClipboard,
  old: ClipboardContent | undefined,
  text: string,
  delayMs: number,
): Promise<void> {
  await pause(delayMs);
  try {
    if (old && (await clipboard.readText()) === text) await clipboard.write(old);
  } catch (error) {
    debugLogger.warn('The clipboard could not be put back', { error }, 'clipboard');
  }
}

/** Tells about pasting where people look while they dictate. Of a longer body some desktops show only the beginning. */
export function say(shell: Pick<Shell, 'notify'>, what: 'notTaken' | 'refused' | 'question'): void {
  const [title, body] = [i18nMain.t(`paste.${what}.title`), i18nMain.t(`paste.${what}.description`)];
  void shell.notify({ title, body, about: 'paste' });
}
