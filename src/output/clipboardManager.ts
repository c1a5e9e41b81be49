import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../base/debugLogger.ts';
import { i18nMain } from '../base/i18nMain.ts';
import type { Shell, ShellPage } from '../shell/contract.ts';
import { ClipboardContent, ifItAnswers } from './clipboardContent.ts';
import type { PasteOptions, PasteOutcome } from './common/outputChannels.ts';
import { DictationJoiner } from './dictationJoiner.ts';
import { chooseKeystroke, pasteLinux, SHIFT_INSERT } from './linuxPaste.ts';
import { getLinuxSessionInfo } from './linuxSession.ts';
import { detectPasteTarget, focusedXWindow, type PasteTarget } from './pasteTarget.ts';
import { PasteTools } from './pasteTools.ts';
import { untilRead } from './untilRead.ts';

/** How long the text stays on the clipboard; where the desktop tells who reads it, from then on. */
const RESTORE_DELAYS = { linux: 200, linux_kde_wayland: 600 };
/** A page or an application can be busy for as long before it pastes. */
const LONGEST_WAIT_MS = 3000;
/** With the delay above it makes a second. */
const LONGEST_BETWEEN_READINGS_MS = 800;

interface World {
  env?: NodeJS.ProcessEnv;
  tools?: PasteTools;
  /** Whether the focused window, too, sees the dictation key being pressed. */
  isHotkeySeen?: () => boolean;
}

const describe = (result: Partial<PasteOutcome>): PasteOutcome => ({
  platform: process.platform,
  method: 'linux-tools',
  inserted: false,
  verified: false,
  fallback: false,
  reason: '',
  verification: null,
  ...result,
});

/** Puts text into the application that has the focus, by way of the clipboard. */
export class ClipboardManager {
  readonly #env: NodeJS.ProcessEnv;
  readonly #tools: PasteTools;
  readonly #content: ClipboardContent;
  readonly #shell: Pick<Shell, 'clipboard' | 'notify' | 'power'>;
  readonly #joiner: DictationJoiner;
  /** Settles when the last paste is done and the clipboard holds again what it held before. */
  #pasteQueue: Promise<unknown> = Promise.resolve();

  constructor(
    shell: Pick<Shell, 'clipboard' | 'notify' | 'power'>,
    { env = process.env, tools = new PasteTools(env), isHotkeySeen = () => false }: World = {},
  ) {
    this.#env = env;
    this.#tools = tools;
    this.#shell = shell;
    this.#content = new ClipboardContent(shell.clipboard, tools, () => getLinuxSessionInfo(env), env);
    const focusedWindow = () => focusedXWindow(getLinuxSessionInfo(env), tools, env);
    this.#joiner = new DictationJoiner(focusedWindow, isHotkeySeen);
  }

  /** Looks the paste helper up, so that the first paste needn't. */
  preWarm(): void {
    this.#tools.resolveLinuxFastPasteBinary();
  }

  /** To be called when somebody begins to speak: there is time to read all that the clipboard holds. */
  prepare(): void {
    void this.#content.save();
  }

  readClipboard(): Promise<string> {
    return this.#content.readText();
  }

  async writeClipboard(text: string, page?: ShellPage): Promise<{ success: true }> {
    await this.#content.writeText(text, page);
    return { success: true };
  }

  /** Before the application ends: its user's clipboard stays as it was. */
  async leave(): Promise<void> {
    await this.#pasteQueue;
    await this.#shell.clipboard.outlive();
  }

  /**
   * Pastes one text after the other. The caller is answered once the keystroke is sent; the next paste also waits
   * until the clipboard is put back, or it would save this text as the user's.
   */
  pasteText(text: string, options: PasteOptions = {}, page?: ShellPage): Promise<PasteOutcome> {
    const paste = this.#pasteQueue.then(() => this.#paste(text, options, page));
    this.#pasteQueue = paste.then(
      ({ isOver }) => isOver,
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
    // A locked screen would take it for a password.
    if ((await this.#shell.power.isLocked()) || (target.isElsewhere && !session.isWayland)) {
      this.#sayWhereTheTextIs();
      return { outcome: describe({ fallback: true, reason: 'no-edit-field' }) };
    }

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

    const outcome = describe({ method, inserted: true, reason: 'sent-unverified' });
    const finishedAt = performance.now();
    const elapsedMs = Math.round(finishedAt - startedAt);
    const timings = {
      clipboardSetMs: Math.round(readyAt - startedAt),
      pasteCommandMs: Math.round(finishedAt - readyAt),
    };
    debugLogger.info('Text pasted', { ...outcome, textLength: text.length, elapsedMs, timings }, 'clipboard');

    const putBack = async () => {
      if (method !== 'xdotool-type' && !(await this.#isTaken(text, target))) return;
      await pause(session.isKde ? RESTORE_DELAYS.linux_kde_wayland : RESTORE_DELAYS.linux);
      if (clipboard) await this.#content.restore(clipboard, page);
      const marked = restoreClipboard ? primary : text;
      if (marked !== undefined) await this.#content.writePrimary(marked);
    };
    const failed = (error: Error) =>
      debugLogger.warn('The clipboard could not be put back', { error }, 'clipboard');
    return { outcome, isOver: putBack().catch(failed) };
  }

  async #replacePrimary(text: string, keepOld: boolean) {
    const old = keepOld ? await this.#content.readPrimary() : undefined;
    await this.#content.writePrimary(text);
    return old;
  }

  /**
   * Fulfilled when the target has read the text, as far as anybody can tell. False when the clipboard must stay as it
   * is: nobody wanted the text, or the user has copied something else.
   */
  async #isTaken(text: string, target: PasteTarget): Promise<boolean> {
    const { windowId } = target;
    const read = windowId ? await untilRead(this.#shell.clipboard, windowId, 1, LONGEST_WAIT_MS) : undefined;
    if (read === 0) {
      this.#sayWhereTheTextIs();
      return false;
    }
    if (windowId && read === undefined && (await ifItAnswers(this.#shell.clipboard.readText())) !== text)
      return false;
    await this.#joiner.remember(text, target);
    // Some programs look at the text themselves before the field that gets it does.
    if (windowId) await untilRead(this.#shell.clipboard, windowId, 2, LONGEST_BETWEEN_READINGS_MS);
    return true;
  }

  #sayWhereTheTextIs(): void {
    const [title, body] = [i18nMain.t('paste.notTaken.title'), i18nMain.t('paste.notTaken.description')];
    void this.#shell.notify({ title, body });
  }
}
