import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../base/debugLogger.ts';
import type { ShellClipboard, ShellPage } from '../shell/contract.ts';
import { ClipboardContent, type SavedClipboard } from './clipboardContent.ts';
import type { PasteOptions, PasteOutcome } from './common/outputChannels.ts';
import { DictationJoiner } from './dictationJoiner.ts';
import { chooseKeystroke, pasteLinux, SHIFT_INSERT } from './linuxPaste.ts';
import { getLinuxSessionInfo } from './linuxSession.ts';
import { detectPasteTarget, focusedXWindow, type PasteTarget } from './pasteTarget.ts';
import { PasteTools } from './pasteTools.ts';
import { untilPasted } from './untilPasted.ts';

/** How long the text stays on the clipboard; where the desktop tells who reads it, from then on. */
const RESTORE_DELAYS = { linux: 200, linux_kde_wayland: 600 };

interface World {
  env?: NodeJS.ProcessEnv;
  tools?: PasteTools;
  /** Whether the focused window, too, sees the dictation key being pressed. */
  isHotkeySeen?: () => boolean;
}

/** Puts text into the application that has the focus, by way of the clipboard. */
export class ClipboardManager {
  readonly #env: NodeJS.ProcessEnv;
  readonly #tools: PasteTools;
  readonly #content: ClipboardContent;
  readonly #clipboard: ShellClipboard;
  readonly #joiner: DictationJoiner;
  /** Settles when the last paste is done and the clipboard holds again what it held before. */
  #pasteQueue: Promise<unknown> = Promise.resolve();

  constructor(
    clipboard: ShellClipboard,
    { env = process.env, tools = new PasteTools(env), isHotkeySeen = () => false }: World = {},
  ) {
    this.#env = env;
    this.#tools = tools;
    this.#clipboard = clipboard;
    this.#content = new ClipboardContent(clipboard, tools, () => getLinuxSessionInfo(env), env);
    const focusedWindow = () => focusedXWindow(getLinuxSessionInfo(env), tools, env);
    this.#joiner = new DictationJoiner(focusedWindow, isHotkeySeen);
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

  async #paste(given: string, options: PasteOptions, page?: ShellPage) {
    const { restoreClipboard = true, followsDictation = false } = options;
    const startedAt = performance.now();
    const session = getLinuxSessionInfo(this.#env);
    // Asking the desktop for the target takes as long as saving the clipboard, so both go on together.
    const [target, clipboard] = await Promise.all([
      detectPasteTarget(session, this.#tools, this.#env),
      restoreClipboard ? this.#content.save() : undefined,
    ]);
    const text = followsDictation ? this.#joiner.join(given, target) : given;
    await this.#content.writeText(text, page);
    const keystroke = chooseKeystroke(target, session);
    // A program that loses the primary selection also forgets what is marked in it, and the text would land beside
    // the marked words instead of in their place. So it is taken only where the key pastes from it.
    const primary =
      keystroke === SHIFT_INSERT ? await this.#replacePrimary(text, restoreClipboard) : undefined;
    const readyAt = performance.now();
    const paste = { text, keystroke, session, target, tools: this.#tools, env: this.#env };
    const method = await pasteLinux(paste).catch(async (error) => {
      await this.#content.writePrimary(text); // for whoever pastes by hand with the middle button
      throw error;
    });

    const outcome: PasteOutcome = {
      platform: process.platform,
      method,
      inserted: true,
      verified: false,
      fallback: false,
      reason: 'sent-unverified',
      verification: null,
    };
    const finishedAt = performance.now();
    const elapsedMs = Math.round(finishedAt - startedAt);
    const timings = {
      clipboardSetMs: Math.round(readyAt - startedAt),
      pasteCommandMs: Math.round(finishedAt - readyAt),
    };
    debugLogger.info('Text pasted', { ...outcome, textLength: text.length, elapsedMs, timings }, 'clipboard');

    const delay = session.isKde ? RESTORE_DELAYS.linux_kde_wayland : RESTORE_DELAYS.linux;
    const old = { clipboard, primary: restoreClipboard ? primary : text };
    return { outcome, putBack: this.#putBack(old, { text, target, delay }, page) };
  }

  async #replacePrimary(text: string, keepOld: boolean) {
    const old = keepOld ? await this.#content.readPrimary() : undefined;
    await this.#content.writePrimary(text);
    return old;
  }

  /** What isn't given stays as it is. */
  async #putBack(
    { clipboard, primary }: { clipboard?: SavedClipboard; primary?: string },
    { text, target, delay }: { text: string; target: PasteTarget; delay: number },
    page?: ShellPage,
  ) {
    try {
      if (!(await untilPasted(this.#clipboard, text, target))) return;
      await this.#joiner.remember(text, target);
      await pause(delay);
      if (clipboard) await this.#content.restore(clipboard, page);
      if (primary !== undefined) await this.#content.writePrimary(primary);
    } catch (error) {
      debugLogger.warn('The clipboard could not be put back', { error }, 'clipboard');
    }
  }
}
