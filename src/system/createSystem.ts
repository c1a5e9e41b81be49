/*
 * Puts the channels for the application, permissions and recording together with the handlers that
 * answer them. Both sides are merged by spreading, so a name used in two groups would silently go
 * to the later one, and a new group has to be added to both.
 */
import type { EnvironmentManager } from '../base/environmentManager.ts';
import type { Shell } from '../shell/contract.ts';
import type { TrayManager } from '../windows/trayManager.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import { appRequests } from './appRequests.ts';
import { BundleMigration } from './bundleMigration.ts';
import { appChannels } from './common/appChannels.ts';
import { permissionChannels } from './common/permissionChannels.ts';
import { recordingChannels } from './common/recordingChannels.ts';
import { permissionRequests } from './permissionRequests.ts';
import { recordingRequests } from './recordingRequests.ts';

interface Others {
  settings: EnvironmentManager;
  windowManager: WindowManager;
  trayManager: TrayManager;
}

/** What pages ask of the application as a whole. */
export function createSystem(
  shell: Shell,
  { settings, windowManager, trayManager }: Others,
  platform = process.platform,
  env = process.env,
) {
  // One instance for all requests, because a dismissal is kept in its memory. Creating it also
  // notes the bundle id if none is known yet.
  const migration = new BundleMigration(shell);
  return {
    channels: { ...appChannels, ...permissionChannels, ...recordingChannels },
    requests: {
      ...appRequests({ shell, environmentManager: settings, windowManager, trayManager, migration, env }),
      ...permissionRequests(shell, windowManager, platform),
      ...recordingRequests(),
    },
  };
}
