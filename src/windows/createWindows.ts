/*
 * Builds the window and tray managers and ties them together, then hands back a `start` to be
 * called once. Everything is wired before `start`, so the first window already has its tray
 * handler and crash reporting.
 */
import { debugLogger } from '../base/debugLogger.ts';
import type { EnvironmentManager } from '../base/environmentManager.ts';
import type { Shell } from '../shell/contract.ts';
import type { TelemetryService } from '../telemetry/telemetryService.ts';
import { followAppEvents } from './appEvents.ts';
import { windowChannels } from './common/windowChannels.ts';
import { applyDockIconSetting, setMacDockIcon } from './dockIcon.ts';
import { TrayManager } from './trayManager.ts';
import { WindowManager } from './windowManager.ts';
import { windowRequests } from './windowRequests.ts';

/** The windows, and what leads back to them. */
export function createWindows(shell: Shell, settings: EnvironmentManager, telemetry: TelemetryService) {
  setMacDockIcon(shell);
  const windowManager = new WindowManager(shell);
  windowManager.pages.onGone = ({ reason, exitCode }) =>
    void telemetry.capture('renderer_process_gone', {
      error_area: 'app_start',
      reason,
      exit_code: exitCode,
    });
  const trayManager = new TrayManager(shell, windowManager);
  // Set afterwards because the tray manager itself needs the window manager.
  windowManager.controlPanel.ensureTrayHandler = () => trayManager.ensureTray();
  followAppEvents(shell, windowManager);
  const openUnlessTray = async () => {
    if (!(await trayManager.awaitTray())) await trayManager.showControlPanelFromTray();
  };
  return {
    windowManager,
    trayManager,
    channels: windowChannels,
    requests: windowRequests(windowManager),
    async start() {
      const startsMinimized = settings.getStartMinimized();
      debugLogger.info('Start minimized', { enabled: startsMinimized });
      await windowManager.createMainWindow();
      // Not awaited: the tray icon may take long to appear, and the rest of the start must go on.
      // A hidden start takes precedence over the minimised setting.
      if (shell.app.startsHidden) void openUnlessTray();
      else if (!startsMinimized) await windowManager.createControlPanelWindow();
      // The dock icon may only be hidden when a tray icon is there, so this answer comes first.
      const hasTray = await trayManager.ensureTray();
      if (shell.mac) await applyDockIconSetting(settings, windowManager.dockIcon, hasTray);
    },
  };
}
