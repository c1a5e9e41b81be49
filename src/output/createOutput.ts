/*
 * Builds the parts that paste text, monitor edits and control media, and ties them to the shell,
 * the dictation panel and the hotkeys. Calls arrive through the returned requests, which hand them
 * on to the clipboard manager or the media player. Warming up and the ydotool setup wait for
 * start(), while the hotkey listener is in place from the beginning.
 */
import { debugLogger } from '../base/debugLogger.ts';
import type { Shell } from '../shell/contract.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import { ClipboardManager } from './clipboardManager.ts';
import { mediaChannels } from './common/mediaChannels.ts';
import { outputChannels } from './common/outputChannels.ts';
import { MacPasteTarget } from './mac/macPasteTarget.ts';
import { MediaPlayer } from './media/mediaPlayer.ts';
import { pasteRequests } from './pasteRequests.ts';
import { TextEditMonitor } from './textEditMonitor.ts';
import { isWindowsStartSurfaceForeground } from './windows/windowsTextMonitor.ts';
import { ensureYdotool } from './ydotoolSetup.ts';

interface Hotkeys {
  isSeenByWindows(): boolean;
  onPress(listener: () => void): void;
}

/** Brings text into the application that has the focus. */
export function createOutput(shell: Shell, windowManager: WindowManager, hotkeys: Hotkeys) {
  const { dictationPanel } = windowManager;
  const clipboardManager = new ClipboardManager(shell, { isHotkeySeen: hotkeys.isSeenByWindows });
  const mediaPlayer = new MediaPlayer();
  const textEditMonitor = new TextEditMonitor();
  const macTarget = shell.mac && new MacPasteTarget();
  if (macTarget) {
    hotkeys.onPress(() => {
      // Somebody may have clicked on the panel; the text isn't for it.
      if (!dictationPanel.window?.isFocused()) void macTarget.captureTargetPid();
    });
  }
  if (shell.win32) dictationPanel.isStartSurfaceForeground = () => isWindowsStartSurfaceForeground();
  return {
    clipboardManager,
    textEditMonitor,
    channels: { ...outputChannels, ...mediaChannels },
    requests: {
      ...pasteRequests(clipboardManager, dictationPanel, macTarget),
      pauseMediaPlayback: () => mediaPlayer.pauseMedia(),
      resumeMediaPlayback: () => mediaPlayer.resumeMedia(),
      toggleMediaPlayback: () => mediaPlayer.toggleMedia(),
    },
    start() {
      clipboardManager.preWarm();
      // Not awaited, and a failure is only logged: start() goes on without ydotool.
      ensureYdotool(shell.dialogs).catch((error) =>
        debugLogger.warn('ydotool setup error', { error }, 'clipboard'),
      );
      // Each showing of the panel reads the clipboard ahead of the paste. The window must exist
      // when start() runs, or no listener is attached.
      dictationPanel.window?.on('shown', () => clipboardManager.prepare());
    },
    stop: () => textEditMonitor.stopMonitoring(),
    sidecars: { clipboard: () => clipboardManager.leave() },
  };
}
