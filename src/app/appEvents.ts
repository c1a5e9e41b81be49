/*
 * Ties events of the application to its windows: a second start or an activation brings them back,
 * an opened address shows the control panel, and closing the last window quits except on macOS.
 */
import { debugLogger } from '../base/debugLogger.ts';
import type { Shell } from '../shell/contract.ts';
import type { WindowManager } from '../windows/windowManager.ts';

/** What the desktop tells the application as a whole. Before the window manager is made nothing can follow. */
export function followAppEvents(
  { app }: Shell,
  windowManager: () => WindowManager | undefined,
  platform = process.platform,
): void {
  const bringWindowsBack = async () => {
    const windows = windowManager();
    if (!windows) return;
    // A failure to make or raise a window ends in the log and does not reject the promise handed
    // to the event.
    try {
      await windows.createControlPanelWindow();
      // A main window that exists is raised, not made a second time.
      if (windows.mainWindow) windows.dictationPanel.enforceMainWindowOnTop();
      else await windows.createMainWindow();
    } catch (error) {
      debugLogger.error('Failed to bring the windows back', { error }, 'window');
    }
  };

  app.on('second-start', bringWindowsBack);
  app.on('activated', bringWindowsBack);
  app.on('address-opened', () => {
    const panel = windowManager()?.controlPanelWindow;
    panel?.show();
    panel?.focus();
  });
  app.on('all-windows-closed', () => {
    if (platform !== 'darwin') app.quit();
  });
}
