import { debugLogger } from '../base/debugLogger.ts';
import type { Shell } from '../shell/contract.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import { ClipboardManager } from './clipboardManager.ts';
import { mediaChannels } from './common/mediaChannels.ts';
import { outputChannels } from './common/outputChannels.ts';
import { MediaPlayer } from './media/mediaPlayer.ts';
import { pasteRequests } from './pasteRequests.ts';
import { ensureYdotool } from './ydotoolSetup.ts';

interface Hotkeys {
  isSeenByWindows(): boolean;
}

/** Brings text into the application that has the focus. */
export function createOutput(shell: Shell, windowManager: WindowManager, hotkeys: Hotkeys) {
  const clipboardManager = new ClipboardManager(shell, { isHotkeySeen: hotkeys.isSeenByWindows });
  const mediaPlayer = new MediaPlayer();
  return {
    channels: { ...outputChannels, ...mediaChannels },
    requests: {
      ...pasteRequests(clipboardManager, () => windowManager.mainWindow),
      pauseMediaPlayback: () => mediaPlayer.pauseMedia(),
      resumeMediaPlayback: () => mediaPlayer.resumeMedia(),
      toggleMediaPlayback: () => mediaPlayer.toggleMedia(),
    },
    start() {
      clipboardManager.preWarm();
      ensureYdotool(shell.dialogs).catch((error) =>
        debugLogger.warn('ydotool setup error', { error }, 'clipboard'),
      );
      windowManager.mainWindow?.on('shown', () => clipboardManager.prepare());
    },
    sidecars: { clipboard: () => clipboardManager.leave() },
  };
}
