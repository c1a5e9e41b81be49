import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../base/debugLogger.ts';
import type { ShellClipboard, ShellPage } from '../shell/contract.ts';
import { ClipboardContent } from './clipboardContent.ts';
import type { PasteOptions, PasteOutcome } from './common/outputChannels.ts';
import { pasteLinux } from './linuxPaste.ts';
import { getLinuxSessionInfo } from './linuxSession.ts';
import { detectPasteTarget } from './pasteTarget.ts';
import { PasteTools } from './pasteTools.ts';

/** How long the application that pastes gets to read the clipboard before its old content comes back. */
const RESTORE_DELAYS = { linux: 200, linux_kde_wayland: 600 };

/** Puts text into the application that has the focus, by way of the clipboard. */
export class ClipboardManager {
  readonly #env: NodeJS.ProcessEnv;
  readonly #tools: PasteTools;
  readonly #content: ClipboardContent;
  /** Settles when the last paste is done and the clipboard holds again what it held before. */
  #pasteQueue: Promise<unknown> = Promise.resolve();

  constructor(clipboard: ShellClipboard, env: NodeJS.ProcessEnv = process.env, tools = new PasteTools(env)) {
    this.#env = env;
    this.#tools = tools;
    this.#content = new ClipboardContent(clipboard, tools, () => getLinuxSessionInfo(env), env);
  }

  /** Looks the paste helper up, so that the first paste needn't. */
  preWarm(): void {
    this.#tools.resolveLinuxFastPasteBinary();
  }

  readClipboard(): Promise<string> {
    return this.#content.readText();
  }

  async writeClipboard(text: string, page?: ShellPage): Promise<{ success: true }> {
    await this.#content.writeText(text, page);
    return { success: true };
  }

  /**
   * Pastes one text after the other. The caller is answered once the keystroke is sent; the next paste also waits
   * until the clipboard is put back, or it would save this text as the user's.
   */
  pasteText(text: string, options: PasteOptions = {}, page?: ShellPage): Promise<PasteOutcome> {
    const paste = this.#pasteQueue.then(() => this.#paste(text, options, page));
    this.#pasteQueue = paste.then(
      ({ putBack }) => putBack,
      () => {},
    );
    return paste.then(({ outcome }) => outcome);
  }

  async #paste(text: string, { restoreClipboard = true }: PasteOptions, page?: ShellPage) {
    const startedAt = performance.now();
    const session = getLinuxSessionInfo(this.#env);
    // Asking the desktop for the target takes as long as the clipboard work, so both go on together.
    const [target, putBack] = await Promise.all([
      detectPasteTarget(session, this.#tools, this.#env),
      this.#replaceContent(text, restoreClipboard, page),
    ]);
    const readyAt = performance.now();
    const method = await pasteLinux({ text, session, target, tools: this.#tools, env: this.#env });

    const outcome: PasteOutcome = {
      platform: process.platform,
      method,
      inserted: true,
      verified: false,
      fallback: false,
      reason: 'sent-unverified',
      verification: null,
    };
    const timings = {
      clipboardSetMs: Math.round(readyAt - startedAt),
      pasteCommandMs: Math.round(performance.now() - readyAt),
    };
    debugLogger.info('Text pasted', { ...outcome, textLength: text.length, timings }, 'clipboard');

    const delay = session.isKde ? RESTORE_DELAYS.linux_kde_wayland : RESTORE_DELAYS.linux;
    return { outcome, putBack: putBack && pause(delay).then(putBack) };
  }

  /** Puts the text where any paste key finds it; what was there can be put back. */
  async #replaceContent(text: string, keepOld: boolean, page?: ShellPage) {
    const [clipboard, primary] = keepOld
      ? await Promise.all([this.#content.save(), this.#content.readPrimary()])
      : [undefined, undefined];
    await Promise.all([this.#content.writeText(text, page), this.#content.writePrimary(text)]);
    if (!clipboard) return undefined;
    return async () => {
      try {
        await this.#content.restore(clipboard, page);
        if (primary !== undefined) await this.#content.writePrimary(primary);
      } catch (error) {
        debugLogger.warn('The clipboard could not be put back', { error }, 'clipboard');
      }
    };
  }
}
