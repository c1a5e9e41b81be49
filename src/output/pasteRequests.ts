import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../base/debugLogger.ts';
import type { Handlers } from '../bridge/channels.ts';
import type { Sender, ShellWindow } from '../shell/contract.ts';
import type { ClipboardManager } from './clipboardManager.ts';
import type { outputChannels } from './common/outputChannels.ts';
import { checkPasteTools } from './pasteToolsReport.ts';
import { getYdotoolStatus } from './ydotoolSetup.ts';

const FOCUS_HAND_OFF_MS = 80;

export const pasteRequests = (
  clipboardManager: ClipboardManager,
  dictationPanel: () => ShellWindow | null,
): Handlers<typeof outputChannels, Sender> => ({
  async pasteText(text, options) {
    const startedAt = performance.now();
    const timings: { focusFallbackMs?: number } = {};
    const panel = dictationPanel();
    panel?.page.hurry();
    if (panel?.isFocused()) {
      panel.blur();
      await pause(FOCUS_HAND_OFF_MS);
      timings.focusFallbackMs = Math.round(performance.now() - startedAt);
    }
    const outcome = await clipboardManager.pasteText(text, options);
    const { inserted, verified, fallback, reason } = outcome;
    const elapsedMs = Math.round(performance.now() - startedAt);
    debugLogger.info(
      'Paste request completed',
      { elapsedMs, timings, result: { inserted, verified, fallback, reason } },
      'clipboard',
    );
    return outcome;
  },
  checkPasteTools: () => checkPasteTools(),
  getYdotoolStatus: () => getYdotoolStatus(),
  readClipboard: () => clipboardManager.readClipboard(),
  writeClipboard: (text) => clipboardManager.writeClipboard(text),
});
