/*
 * Wires the update engine, the manager that drives it and the bridge's requests into one unit for
 * the application to start and stop. The same engine serves the manager and the removal of older
 * versions. Creating the unit already connects the control panel's update check, while the removal
 * and the startup check wait for `start`.
 */
import { debugLogger } from '../base/debugLogger.ts';
import type { Handlers } from '../bridge/channels.ts';
import type { Shell } from '../shell/contract.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import { updateChannels } from './common/updateChannels.ts';
import { FolderUpdates } from './folderUpdates.ts';
import { UpdateManager } from './updateManager.ts';

/** Keeps an installation up to date. `shutDown` stops all that runs beside the application. */
export function createUpdates(shell: Shell, windowManager: WindowManager, shutDown: () => Promise<void>) {
  const engine = new FolderUpdates(shell.app);
  const updates = new UpdateManager(shell, windowManager, { engine, shutDown });
  windowManager.controlPanel.onCheckForUpdates = () => void updates.runManualUpdateCheck();
  return {
    updates,
    channels: updateChannels,
    requests: {
      checkForUpdates: () => updates.checkForUpdates(),
      downloadUpdate: () => updates.downloadUpdate(),
      installUpdate: () => updates.installUpdate(),
      getAppVersion: () => ({ version: shell.app.version }),
      getUpdateStatus: () => updates.getUpdateStatus(),
      getUpdateInfo: () => updates.getUpdateInfo(),
    } satisfies Handlers<typeof updateChannels>,
    start() {
      // Not awaited, so the startup check doesn't wait for the disk. A failed removal is only
      // logged, and the next start tries again.
      engine.removeOlder().catch((error) => debugLogger.warn('An older version stays', { error }, 'updates'));
      updates.checkForUpdatesOnStartup();
    },
    stop: () => updates.cleanup(),
  };
}
