/*
 * Answers the requests about pasting and the clipboard. Most go straight on to the
 * ClipboardManager or to a check of the tools; pasteText has steps of its own. It first sees to it
 * that the focus leaves the panel, then on a Mac notes the state of the target's field, and only
 * then lets the text be pasted and compared with that state.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../base/debugLogger.ts';
import type { Handlers } from '../bridge/channels.ts';
import type { Sender, ShellWindow } from '../shell/contract.ts';
import type { DictationPanel } from '../windows/dictationPanel.ts';
import type { ClipboardManager } from './clipboardManager.ts';
import type { outputChannels } from './common/outputChannels.ts';
import type { MacPasteTarget } from './mac/macPasteTarget.ts';
import type { PasteVerifier } from './mac/pasteVerification.ts';
import { checkPasteTools } from './pasteToolsReport.ts';
import { getYdotoolStatus } from './ydotoolSetup.ts';

const FOCUS_HAND_OFF_MS = 80;
const MAC_FOCUS_HAND_OFF_MS = 120;

export const pasteRequests = (
  clipboardManager: ClipboardManager,
  dictationPanel: Pick<DictationPanel, 'window'>,
  macTarget?: MacPasteTarget,
): Handlers<typeof outputChannels, Sender> => ({
  async pasteText(text, options) {
    const startedAt = performance.now();
    const timings: Record<string, number> = {};
    // The work has already begun when it comes in. If it fails, the error goes on to the caller
    // and no time is noted.
    const timed = async <T>(name: string, work: Promise<T>): Promise<T> => {
      const from = performance.now();
      const result = await work;
      timings[name] = Math.round(performance.now() - from);
      return result;
    };
    const panel = dictationPanel.window;
    panel?.page.hurry();

    // First, since a hidden panel doesn't reliably give the focus back to a browser.
    const targetPid = macTarget?.lastTargetPid;
    const activated = macTarget ? await timed('activateTargetMs', macTarget.activateTargetPid()) : false;
    // Without a Mac's target nothing is ever activated, so there it depends only on whether the
    // panel has the focus.
    if (!activated && panel?.isFocused()) {
      await timed('focusFallbackMs', handOffFocus(panel, macTarget !== undefined));
    }
    // The process id was read before the first wait, so snapshot and check concern the same
    // process even if another is captured meanwhile.
    const isAimed = macTarget !== undefined && targetPid !== undefined;
    // Has to come before the paste: taken later, it could already contain the text.
    const snapshot = isAimed
      ? await timed('captureSnapshotMs', macTarget.capturePasteTargetSnapshot(targetPid))
      : undefined;
    const verifyPaste: PasteVerifier | undefined = isAimed
      ? ({ text, ...how }) => macTarget.verifyPasteCompleted(targetPid, text, snapshot, how)
      : undefined;

    // verifyPaste stands last, so nothing in the request's options can replace it, not even where
    // it is undefined.
    const outcome = await clipboardManager.pasteText(text, { ...options, verifyPaste });
    const { inserted, verified, fallback, reason } = outcome;
    const elapsedMs = Math.round(performance.now() - startedAt);
    // The pasted text itself is not logged, only how the paste went.
    debugLogger.info(
      'Paste request completed',
      {
        targetPid,
        activated,
        isFieldReadable: snapshot?.readable,
        elapsedMs,
        timings,
        result: { inserted, verified, fallback, reason },
      },
      'clipboard',
    );
    return outcome;
  },
  checkPasteTools: () => checkPasteTools(),
  getYdotoolStatus: () => getYdotoolStatus(),
  readClipboard: () => clipboardManager.readClipboard(),
  writeClipboard: (text) => clipboardManager.writeClipboard(text),
  checkAccessibilityPermission: (silent) => clipboardManager.permission.checkAccessibilityPermissions(silent),
  promptAccessibilityPermission: () => clipboardManager.askPermission(),
});

/** Somebody has clicked on the panel: the application behind it gets the focus back. */
async function handOffFocus(panel: ShellWindow, isMac: boolean): Promise<void> {
  if (!isMac) {
    panel.blur();
    await pause(FOCUS_HAND_OFF_MS);
    return;
  }
  // Hiding makes macOS pass the focus on. The panel may return only after the pause, and without
  // taking the focus again.
  panel.hide();
  await pause(MAC_FOCUS_HAND_OFF_MS);
  panel.showWithoutFocus();
}
