import type { Shell } from '../shell/contract.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import { ClipboardManager } from './clipboardManager.ts';
import { outputChannels } from './common/outputChannels.ts';
import { pasteRequests } from './pasteRequests.ts';

interface Hotkeys {
  isSeenByWindows(): boolean;
}

/** Brings text into the application that has the focus. */
export function createOutput(shell: Shell, windowManager: WindowManager, hotkeys: Hotkeys) {
  const clipboardManager = new ClipboardManager(shell, { isHotkeySeen: hotkeys.isSeenByWindows });
  return {
    channels: outputChannels,
    requests: pasteRequests(clipboardManager, () => windowManager.mainWindow),
    start() {
      clipboardManager.preWarm();
      windowManager.mainWindow?.on('shown', () => clipboardManager.prepare());
    },
    sidecars: { clipboard: () => clipboardManager.leave() },
  };
}
