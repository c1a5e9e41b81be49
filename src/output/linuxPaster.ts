import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../base/debugLogger.ts';
import type { Shell } from '../shell/contract.ts';
import type { PasteOptions, PasteOutcome } from './common/outputChannels.ts';
import { DictationJoiner } from './dictationJoiner.ts';
import type { LinuxClipboard } from './linuxClipboard.ts';
import { chooseKeystroke, pasteLinux, SHIFT_INSERT } from './linuxPaste.ts';
import { getLinuxSessionInfo } from './linuxSession.ts';
import { type Pasted, type Paster, sayWhereTheTextIs } from './paster.ts';
import { detectPasteTarget, focusedXWindow, type PasteTarget } from './pasteTarget.ts';
import type { PasteTools } from './pasteTools.ts';
import { PortalPaste } from './portalPaste.ts';
import { untilRead } from './untilRead.ts';

/** How long the text stays on the clipboard; where the desktop tells who reads it, from then on. */
const RESTORE_DELAYS = { linux: 200, linux_kde_wayland: 600 };
/** A page or an application can be busy for as long before it pastes. */
const LONGEST_WAIT_MS = 3000;
/** With the delay above it makes a second. */
const LONGEST_BETWEEN_READINGS_MS = 800;

interface World {
  env: NodeJS.ProcessEnv;
  tools: PasteTools;
  clipboard: LinuxClipboard;
  /** Whether the focused window, too, sees the dictation key being pressed. */
  isHotkeySeen: () => boolean;
}

interface SentText {
  text: string;
  target: PasteTarget;
  followsDictation: boolean;
}

const describe = (result: Partial<PasteOutcome>): PasteOutcome => ({
  platform: 'linux',
  method: 'linux-tools',
  inserted: false,
  verified: false,
  fallback: false,
  reason: '',
  verification: null,
  ...result,
});

/** Pastes into X11 and Wayland windows alike. */
export class LinuxPaster implements Paster {
  readonly #env: NodeJS.ProcessEnv;
  readonly #tools: PasteTools;
  readonly #portal: PortalPaste;
  readonly #clipboard: LinuxClipboard;
  readonly #shell: Pick<Shell, 'clipboard' | 'notify' | 'power'>;
  readonly #joiner: DictationJoiner;

  constructor(
    shell: Pick<Shell, 'clipboard' | 'notify' | 'power'>,
    { env, tools, clipboard, isHotkeySeen }: World,
  ) {
    this.#env = env;
    this.#tools = tools;
    this.#portal = new PortalPaste(env);
    this.#clipboard = clipboard;
    this.#shell = shell;
    const focusedWindow = () => focusedXWindow(getLinuxSessionInfo(env), tools, env);
    this.#joiner = new DictationJoiner(focusedWindow, isHotkeySeen);
  }

  preWarm(): void {
    this.#tools.resolveLinuxFastPasteBinary();
  }

  async paste(given: string, options: PasteOptions): Promise<Pasted> {
    const { restoreClipboard = true, followsDictation = false } = options;
    const startedAt = performance.now();
    const session = getLinuxSessionInfo(this.#env);
    const [target, isLocked] = await Promise.all([
      detectPasteTarget(session, this.#tools, this.#env),
      this.#shell.power.isLocked(),
    ]);
    const isNative = session.isWayland && Boolean(target.isElsewhere);
    const old = restoreClipboard ? await this.#clipboard.readAll(isNative) : undefined;
    const text = followsDictation ? this.#joiner.join(given, target) : given;
    await this.#clipboard.write({ text }, isNative);
    // A locked screen would take it for a password.
    if (isLocked || (target.isElsewhere && !isNative)) {
      sayWhereTheTextIs(this.#shell);
      return { outcome: describe({ fallback: true, reason: 'no-edit-field' }) };
    }

    const keystroke = chooseKeystroke(target, session);
    // A program that loses the primary selection also forgets what is marked in it, and the text would land beside
    // the marked words instead of in their place. So it is taken only where the key pastes from it.
    const usesPrimary = keystroke === SHIFT_INSERT;
    const oldPrimary =
      usesPrimary && restoreClipboard ? await this.#clipboard.readPrimary(isNative) : undefined;
    const writePrimary = (text: string) => this.#clipboard.write({ text }, isNative, 'primary');
    if (usesPrimary) await writePrimary(text);
    const readyAt = performance.now();
    const [tools, portal, env] = [this.#tools, this.#portal, this.#env];
    const paste = { text, keystroke, session, target, tools, portal, env };
    const method = await pasteLinux(paste).catch(async (error) => {
      await writePrimary(text); // for whoever pastes by hand with the middle button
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
      const isTyped = method === 'xdotool-type';
      if (!isTyped && !(await this.#isTaken({ text, target, followsDictation }))) return;
      await pause(session.isKde ? RESTORE_DELAYS.linux_kde_wayland : RESTORE_DELAYS.linux);
      // The user may have copied something else meanwhile.
      if ((await this.#clipboard.readAll(isNative))?.text !== text) return;
      if (old) await this.#clipboard.write(old, isNative);
      const marked = restoreClipboard ? oldPrimary : text;
      if (marked !== undefined) await writePrimary(marked);
    };
    const failed = (error: Error) =>
      debugLogger.warn('The clipboard could not be put back', { error }, 'clipboard');
    return { outcome, isOver: putBack().catch(failed) };
  }

  /** Fulfilled when the target needs the clipboard no longer, as far as anybody can tell. False if it never did. */
  async #isTaken({ text, target, followsDictation }: SentText): Promise<boolean> {
    const { windowId } = target;
    const untilTargetRead = (times: number, limitMs: number) =>
      windowId ? untilRead(this.#shell.clipboard, windowId, times, limitMs) : undefined;
    const read = await untilTargetRead(1, LONGEST_WAIT_MS);
    if (read === 0) {
      sayWhereTheTextIs(this.#shell);
      return false;
    }
    if (followsDictation) await this.#joiner.remember(text, target);
    // Some programs look at the text themselves before the field that gets it does.
    if (read) await untilTargetRead(2, LONGEST_BETWEEN_READINGS_MS);
    else await pause(LONGEST_BETWEEN_READINGS_MS);
    return true;
  }
}
