import { setTimeout as pause } from 'node:timers/promises';
import type { Handlers } from '../bridge/channels.ts';
import type { Sender, ShellWindow } from '../shell/contract.ts';
import type { ClipboardManager } from './clipboardManager.ts';
import type { outputChannels } from './common/outputChannels.ts';

const FOCUS_HAND_OFF_MS = 80;

export const pasteRequests = (
  clipboardManager: ClipboardManager,
  dictationPanel: () => ShellWindow | null,
): Handlers<typeof outputChannels, Sender> => ({
  async pasteText(text, options, sender) {
    const panel = dictationPanel();
    if (panel?.isFocused()) {
      panel.blur();
      await pause(FOCUS_HAND_OFF_MS);
    }
    return clipboardManager.pasteText(text, options, sender.window.page);
  },
  readClipboard: () => clipboardManager.readClipboard(),
  writeClipboard: (text, sender) => clipboardManager.writeClipboard(text, sender.window.page),
});
