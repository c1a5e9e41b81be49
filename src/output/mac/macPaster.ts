/*
 * Puts a text on the clipboard, presses Cmd+V and, if the caller gave a verifier, polls it before
 * deciding what the clipboard keeps. The order matters: the old content is read, the text written,
 * the permission checked, the keys pressed with one retry, and only then is the arrival looked
 * for. The keys go through the native helper while there is one, otherwise through osascript. The
 * old content comes back only after a confirmed arrival; in the other cases the text stays for
 * pasting by hand.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../../base/debugLogger.ts';
import { i18nMain } from '../../base/i18nMain.ts';
import { resolveBinaryPath } from '../../base/processUtils.ts';
import { runTool, ToolError } from '../../base/runTool.ts';
import type { Shell } from '../../shell/contract.ts';
import type { PasteOutcome } from '../common/outputChannels.ts';
import { type PasteCall, type Pasted, type Paster, putBack, say } from '../paster.ts';
import type { AccessibilityPermission } from './accessibilityPermission.ts';
import { verifyMacOSPasteWithPolling } from './pasteVerification.ts';

const PASTE_DELAY_MS = 120;
/** Texts that come in pieces wait less for each. */
const STREAMING_DELAYS = { cgevent: 15, applescript: 50 };
const KEYSTROKE_LIMIT_MS = 3000;
const RETRY_DELAY_MS = 200;
const RESTORE_DELAY_MS = 450;

/** Key 9 is the one with the "v". */
const PRESS_CMD_V = ['-e', 'tell application "System Events" to key code 9 using command down'];

interface World {
  env: NodeJS.ProcessEnv;
  findHelper?: typeof resolveBinaryPath;
}

/** Pastes by Cmd+V, and reads back whether the text has arrived before it touches the clipboard again. */
export class MacPaster implements Paster {
  readonly #shell: Pick<Shell, 'clipboard' | 'notify'>;
  readonly #permission: AccessibilityPermission;
  readonly #env: NodeJS.ProcessEnv;
  /** Undefined also after it has failed: from then on AppleScript does the work. */
  #helper: string | undefined;

  constructor(
    shell: Pick<Shell, 'clipboard' | 'notify'>,
    permission: AccessibilityPermission,
    { env, findHelper = resolveBinaryPath }: World,
  ) {
    this.#shell = shell;
    this.#permission = permission;
    this.#env = env;
    // Looked up once, so a helper that was dropped, or that appears later, is not found again by
    // this instance.
    this.#helper = findHelper('macos-fast-paste');
  }

  async paste(text: string, options: PasteCall): Promise<Pasted> {
    const { restoreClipboard = true, allowClipboardFallback = false, verifyPaste } = options;
    const { clipboard } = this.#shell;
    const keepText = () => clipboard.write({ text });
    // Must come before keepText, or the old content would be the text itself.
    const old = restoreClipboard ? await clipboard.readAll() : undefined;
    await keepText();
    const method = this.#helper ? 'cgevent' : 'applescript';
    // The given result is spread last, so it overrides these defaults, which claim nothing about
    // the arrival.
    const describe = (result: Partial<PasteOutcome>): PasteOutcome => ({
      platform: 'darwin',
      method,
      inserted: false,
      verified: false,
      fallback: false,
      reason: 'sent-unverified',
      verification: null,
      ...result,
    });

    // The text is already on the clipboard at this point, so a refusal leaves it there whether it
    // ends in an error or in an outcome.
    if (!this.#permission.checkAccessibilityPermissions(allowClipboardFallback)) {
      if (!allowClipboardFallback) throw new Error(i18nMain.t('paste.failed.notPermitted'));
      say(this.#shell, 'notTaken');
      return { outcome: describe({ fallback: true, reason: 'accessibility-permission-denied' }) };
    }

    const press = () =>
      this.#pasteMacOS(options.fromStreaming).catch(async (error) => {
        await keepText(); // for whoever pastes by hand
        throw error;
      });
    // A second failure is not caught and rejects the paste. If both programs exit with an error,
    // the calls are helper, osascript, osascript, because the first try has already dropped the
    // helper.
    await press().catch(async () => {
      await pause(RETRY_DELAY_MS);
      await press();
    });
    // Nothing has to be put back, so no later step depends on the arrival; the verifier is not
    // asked and the text is assumed to be inserted.
    if (!restoreClipboard) return { outcome: describe({ inserted: true }) };

    const verification = verifyPaste
      ? await verifyMacOSPasteWithPolling(text, verifyPaste, {
          intervalMs: options.verificationIntervalMs,
          timeoutMs: options.verificationTimeoutMs,
          queryTimeoutMs: options.verificationQueryTimeoutMs,
        })
      : null;
    // Without a verifier these defaults apply, and the text is treated like one that was not
    // found.
    const { inserted = false, reason = 'verification-unavailable' } = verification ?? {};
    const outcome = describe({ inserted, verified: inserted, fallback: !inserted, reason, verification });
    debugLogger.info('Text pasted', { ...outcome, textLength: text.length }, 'clipboard');
    // The restore is not awaited: the outcome goes out now, and what putBack gives travels along
    // as isOver.
    if (inserted) return { outcome, isOver: putBack(clipboard, old, text, RESTORE_DELAY_MS) };
    await keepText();
    return { outcome };
  }

  async #pasteMacOS(fromStreaming = false): Promise<void> {
    const helper = this.#helper;
    // A streamed piece waits 15 ms with the helper and 50 ms with AppleScript, any other text 120
    // ms.
    await pause(fromStreaming ? STREAMING_DELAYS[helper ? 'cgevent' : 'applescript'] : PASTE_DELAY_MS);
    if (!helper) return this.#pasteMacOSWithOsascript();
    try {
      await runTool(helper, [], { limitMs: KEYSTROKE_LIMIT_MS, env: this.#env });
    } catch (error) {
      // A time-out leaves the helper in place for the retry in paste. Any other failure drops it
      // and presses the keys through osascript within the same try.
      if (hasTimedOut(error)) throw explain(error);
      debugLogger.warn('The paste helper failed', { error }, 'clipboard');
      this.#helper = undefined;
      await this.#pasteMacOSWithOsascript();
    }
  }

  async #pasteMacOSWithOsascript(): Promise<void> {
    try {
      await runTool('osascript', PRESS_CMD_V, { limitMs: KEYSTROKE_LIMIT_MS, env: this.#env });
    } catch (error) {
      // Only an osascript that ran and exited with a code leads here; a time-out or a failed start
      // says nothing about the permission.
      if (error instanceof ToolError && !hasTimedOut(error)) this.#permission.forget();
      throw explain(error);
    }
  }
}

/**
 * A ToolError without an exit code counts as a time-out. A program that could not be started gives
 * another kind of error.
 */
const hasTimedOut = (error: unknown) => error instanceof ToolError && error.exitCode === undefined;

function explain(error: unknown): Error {
  // Has to be asked first, or the next case would report the code as "undefined".
  if (hasTimedOut(error)) return new Error(i18nMain.t('paste.failed.timedOut', { keys: 'Cmd+V' }));
  if (error instanceof ToolError)
    return new Error(i18nMain.t('paste.failed.macExited', { code: `${error.exitCode}` }));
  return new Error(i18nMain.t('paste.failed.macNotStarted', { message: (error as Error).message }));
}
