import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../base/debugLogger.ts';
import type { Shell } from '../shell/contract.ts';
import type { PasteOptions, PasteOutcome } from './common/outputChannels.ts';
import { DictationJoiner, isSameWindow } from './dictationJoiner.ts';
import type { LinuxClipboard } from './linuxClipboard.ts';
import { chooseKeystroke, pasteLinux, SHIFT_INSERT } from './linuxPaste.ts';
import { getLinuxSessionInfo } from './linuxSession.ts';
import { PassingText } from './passingText.ts';
import { type Pasted, type Paster, say } from './paster.ts';
import { detectPasteTarget, focusedXWindow, type PasteTarget } from './pasteTarget.ts';
import type { PasteTools } from './pasteTools.ts';
import { WaitingText } from './waitingText.ts';
import { NativeWindows } from './wayland/nativeWindows.ts';
import { PortalKeyboard } from './wayland/portalKeyboard.ts';

/** How long the text stays on the clipboard; where the desktop tells who reads it, from then on. */
const RESTORE_DELAYS = { linux: 200, linux_kde_wayland: 600 };
/** The desktop's question closes, and the keyboard returns to the window from before. */
const FOCUS_MS = 200;

interface World {
  env: NodeJS.ProcessEnv;
  tools: PasteTools;
  clipboard: LinuxClipboard;
  /** Whether the focused window, too, sees the dictation key being pressed. */
  isHotkeySeen: () => boolean;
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
  readonly #portal: PortalKeyboard;
  readonly #nativeWindows: NativeWindows;
  readonly #clipboard: LinuxClipboard;
  readonly #shell: Pick<Shell, 'clipboard' | 'notify' | 'power'>;
  readonly #joiner: DictationJoiner;
  readonly #waiting: WaitingText;

  constructor(
    shell: Pick<Shell, 'clipboard' | 'notify' | 'power'>,
    { env, tools, clipboard, isHotkeySeen }: World,
  ) {
    this.#env = env;
    this.#tools = tools;
    this.#portal = new PortalKeyboard(env, () => say(shell, 'question'));
    this.#nativeWindows = new NativeWindows(env);
    this.#clipboard = clipboard;
    this.#waiting = new WaitingText(clipboard);
    this.#shell = shell;
    const focusedWindow = () => focusedXWindow(getLinuxSessionInfo(env), tools, env);
    this.#joiner = new DictationJoiner(focusedWindow, isHotkeySeen);
  }

  preWarm(): void {
    this.#tools.resolveLinuxFastPasteBinary();
    void this.#nativeWindows.focused(getLinuxSessionInfo(this.#env));
  }

  /** A text for which somebody had to give permission first was meant for the window that had the focus then. */
  async paste(given: string, options: PasteOptions, meantFor?: PasteTarget): Promise<Pasted> {
    const { restoreClipboard: isTakenBack = true, followsDictation = false } = options;
    const startedAt = performance.now();
    const session = getLinuxSessionInfo(this.#env);
    const [target, isLocked] = await Promise.all([
      detectPasteTarget(session, this.#tools, this.#nativeWindows, this.#env),
      this.#shell.power.isLocked(),
      this.#waiting.look(),
    ]);
    // On its way from X11 to KWin 6 a text would forget that it isn't to be remembered.
    const isNative = session.isPlasma6 || (session.isWayland && Boolean(target.isElsewhere));
    const text = followsDictation ? this.#joiner.join(given, target) : given;
    /** For its person to paste. */
    const leave = async (why: 'notTaken' | 'refused'): Promise<Pasted> => {
      await this.#waiting.add(given, isNative, target.windowId);
      say(this.#shell, why);
      return { outcome: describe({ fallback: true, reason: 'no-edit-field' }) };
    };
    const isTooLate = meantFor && !isSameWindow(meantFor, target);
    // A locked screen would take it for a password.
    if (isLocked || target.isBackground || (target.isElsewhere && !isNative) || isTooLate) {
      return leave('notTaken');
    }

    const keystroke = chooseKeystroke(target, session);
    // A program that loses the primary selection also forgets what is marked in it, and the text would land beside
    // the marked words instead of in their place. So it is taken only where the key pastes from it.
    const usesPrimary = keystroke === SHIFT_INSERT;
    const passage = { text, isNative, windowId: target.windowId, usesPrimary, isTakenBack };
    const passingText = new PassingText(this.#clipboard, passage);
    await passingText.put();
    const readyAt = performance.now();
    const [tools, portal, env] = [this.#tools, this.#portal, this.#env];
    const paste = { text, keystroke, session, target, tools, portal, env };
    const method = await pasteLinux(paste).catch(async (error) => {
      if (portal.isRefused) return 'refused';
      await this.#waiting.add(given, isNative, target.windowId);
      await this.#clipboard.write({ text: given }, isNative, 'primary'); // for whoever pastes by hand with the middle button
      throw error;
    });
    if (method === 'refused') return leave(method);
    if (method === 'allowed') {
      await pause(FOCUS_MS);
      await passingText.takeBack();
      return this.paste(text, options, target);
    }

    const outcome = describe({ method, inserted: true, reason: 'sent-unverified' });
    const finishedAt = performance.now();
    const elapsedMs = Math.round(finishedAt - startedAt);
    const timings = {
      clipboardSetMs: Math.round(readyAt - startedAt),
      pasteCommandMs: Math.round(finishedAt - readyAt),
    };
    debugLogger.info('Text pasted', { ...outcome, textLength: text.length, elapsedMs, timings }, 'clipboard');

    const finish = async () => {
      if (method !== 'xdotool-type') {
        if (!(await passingText.isTaken())) return leave('notTaken');
        if (followsDictation) await this.#joiner.remember(text, target);
        const isReadOnly = this.#tools.isFocusReadOnly();
        if (!(await passingText.untilDone()) || (await isReadOnly)) {
          this.#joiner.forget();
          return leave('notTaken');
        }
      }
      await pause(session.isKde ? RESTORE_DELAYS.linux_kde_wayland : RESTORE_DELAYS.linux);
      await passingText.takeBack();
      this.#waiting.resume();
    };
    const failed = (error: Error) =>
      debugLogger.warn('The clipboard could not be put back', { error }, 'clipboard');
    return { outcome, isOver: finish().catch(failed) };
  }

  async askPermission(): Promise<boolean> {
    return this.#portal.ask();
  }

  stopAsking(): void {
    this.#portal.stopAsking();
  }
}
