/*
 * Ties events of the desktop to the windows: a second start or an activation brings both back, an
 * opened address shows the control panel, and waking or unlocking lets the dictation panel
 * recover.
 */
import { debugLogger } from '../base/debugLogger.ts';
import type { Shell } from '../shell/contract.ts';
import type { WindowManager } from './windowManager.ts';

/** What the desktop tells the application as a whole. */
export function followAppEvents(
  { app, power }: Pick<Shell, 'app' | 'power'>,
  windows: WindowManager,
  platform = process.platform,
): void {
  const bringWindowsBack = async () => {
    try {
      await windows.createControlPanelWindow();
      // A main window that still exists is only put on top again.
      if (windows.mainWindow) windows.dictationPanel.enforceMainWindowOnTop();
      else await windows.createMainWindow();
    } catch (error) {
      debugLogger.error('Failed to bring the windows back', { error }, 'window');
    }
  };

  app.on('second-start', bringWindowsBack);
  app.on('activated', bringWindowsBack);
  app.on('address-opened', () => {
    windows.controlPanelWindow?.show();
    windows.controlPanelWindow?.focus();
  });
  app.on('all-windows-closed', () => {
    // On macOS the application stays, and 'activated' can bring its windows back.
    if (platform !== 'darwin') app.quit();
  });
  for (const event of ['resumed', 'unlocked'] as const)
    power.on(event, () => windows.dictationPanel.recoverAfterSystemResume());
}
