/*
 * Pastes on Windows by putting the text on the clipboard and having another program press Ctrl+V:
 * the helper where there is one, PowerShell where it is missing or fails. When the old content is
 * to come back, the text monitor is asked meanwhile whether an edit field has the focus. Its
 * answer decides between putting the old content back and leaving the text for the user to paste.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../../base/debugLogger.ts';
import { i18nMain } from '../../base/i18nMain.ts';
import { resolveBinaryPath } from '../../base/processUtils.ts';
import { runTool, ToolError } from '../../base/runTool.ts';
import type { ShellClipboard } from '../../shell/contract.ts';
import type { PasteOutcome } from '../common/outputChannels.ts';
import { type PasteCall, type Pasted, type Paster, putBack } from '../paster.ts';
import { detectWindowsEditableTarget } from './windowsTextMonitor.ts';

/**
 * Milliseconds between writing the clipboard, or a failed helper, and the next try to press the
 * keys.
 */
const PASTE_DELAYS = { win32_fast: 10, win32_pwsh: 40 };
const FAST_PASTE_LIMIT_MS = 2000;
const POWERSHELL_LIMIT_MS = 5000;
const RESTORE_DELAY_MS = 80;

const PRESS_CTRL_V = [
  '-NoProfile',
  '-NonInteractive',
  '-WindowStyle',
  'Hidden',
  '-Command',
  "[void][System.Reflection.Assembly]::LoadWithPartialName('System.Windows.Forms');[System.Windows.Forms.SendKeys]::SendWait('^v')",
];

interface World {
  env: NodeJS.ProcessEnv;
  findHelper?: typeof resolveBinaryPath;
  powerShellLimitMs?: number;
}

/** Pastes by Ctrl+V. Only where an edit field had the focus does the clipboard get back what it held. */
export class WindowsPaster implements Paster {
  readonly #clipboard: ShellClipboard;
  readonly #env: NodeJS.ProcessEnv;
  readonly #helper: string | undefined;
  readonly #textMonitor: string | undefined;
  readonly #powerShellLimitMs: number;

  constructor(
    clipboard: ShellClipboard,
    { env, findHelper = resolveBinaryPath, powerShellLimitMs = POWERSHELL_LIMIT_MS }: World,
  ) {
    this.#clipboard = clipboard;
    this.#env = env;
    this.#helper = findHelper('windows-fast-paste.exe');
    this.#textMonitor = findHelper('windows-text-monitor.exe');
    this.#powerShellLimitMs = powerShellLimitMs;
  }

  async paste(text: string, { restoreClipboard = true }: PasteCall): Promise<Pasted> {
    // Must be read before the next line overwrites it.
    const old = restoreClipboard ? await this.#clipboard.readAll() : undefined;
    await this.#clipboard.write({ text });
    // It looks at the focus while the key is pressed, not after.
    const probe = restoreClipboard && detectWindowsEditableTarget(text, this.#textMonitor);
    // If this throws, nothing below runs and the text stays on the clipboard. The probe may be
    // left unawaited then, as it never rejects.
    await this.#pasteWindows();
    const isEditable = await probe;

    // Without a probe the paste counts as inserted. With one, only true does: false means no edit
    // field, and null that it couldn't be told in time or at all.
    const inserted = !restoreClipboard || isEditable === true;
    const whyNot = isEditable === false ? 'no-edit-field' : 'edit-field-unknown';
    const outcome: PasteOutcome = {
      platform: 'win32',
      method: this.#helper ? 'sendinput' : 'powershell',
      inserted,
      verified: false,
      fallback: !inserted,
      reason: inserted ? 'sent-unverified' : whyNot,
      verification: null,
    };
    // Logs the length of the text, not the text.
    debugLogger.info('Text pasted', { ...outcome, textLength: text.length }, 'clipboard');
    // The outcome goes out at once; `isOver` lets the caller wait for the clipboard separately.
    return { outcome, isOver: inserted ? putBack(this.#clipboard, old, text, RESTORE_DELAY_MS) : undefined };
  }

  async #pasteWindows(): Promise<void> {
    if (this.#helper) {
      await pause(PASTE_DELAYS.win32_fast);
      try {
        await runTool(this.#helper, [], { limitMs: FAST_PASTE_LIMIT_MS, env: this.#env });
        return;
      } catch (error) {
        // Not passed on, since PowerShell still gets its turn. A helper that hangs delays that by
        // its limit of 2000 ms.
        debugLogger.warn('The paste helper failed', { error }, 'clipboard');
      }
    }
    await pause(PASTE_DELAYS.win32_pwsh);
    const options = { limitMs: this.#powerShellLimitMs, env: this.#env };
    await runTool('powershell.exe', PRESS_CTRL_V, options).catch((error: Error) => {
      throw explain(error);
    });
  }
}

function explain(error: Error): Error {
  // Any other error means that PowerShell didn't start, so its own message is shown, such as
  // `spawn powershell.exe ENOENT`.
  if (!(error instanceof ToolError)) {
    return new Error(i18nMain.t('paste.failed.windowsNotStarted', { message: error.message }));
  }
  // A `ToolError` without an exit code is reported as a timeout; code 3, say, goes into the
  // message below.
  if (error.exitCode === undefined) return new Error(i18nMain.t('paste.failed.timedOut', { keys: 'Ctrl+V' }));
  return new Error(i18nMain.t('paste.failed.windowsExited', { code: `${error.exitCode}` }));
}
