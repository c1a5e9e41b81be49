/*
 * Answers what pages announce or ask around the start: changed settings are saved, the
 * accessibility permission is checked, and a move from an older bundle is reported and settled.
 * The result is a table of handlers that matches bootChannels, ready to be registered with the
 * bridge.
 */
import { debugLogger } from '../base/debugLogger.ts';
import type { EnvironmentManager } from '../base/environmentManager.ts';
import type { Handlers } from '../bridge/channels.ts';
import type { createHotkeys } from '../hotkeys/createHotkeys.ts';
import { checkAndNotifyAccessibility } from '../hotkeys/macKeyWiring.ts';
import type { Shell } from '../shell/contract.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import { BundleMigration } from './bundleMigration.ts';
import type { bootChannels } from './common/bootChannels.ts';

interface Collaborators {
  shell: Pick<Shell, 'app' | 'mac'>;
  environmentManager: EnvironmentManager;
  windowManager: Pick<WindowManager, 'controlPanel'>;
  hotkeys: Pick<ReturnType<typeof createHotkeys>, 'activationModeChanged'>;
}

export function bootRequests({
  shell,
  environmentManager,
  windowManager,
  hotkeys,
}: Collaborators): Handlers<typeof bootChannels> {
  // Made once and shared by the three migration requests, so that a dismissal still counts when
  // the state is asked for again.
  const migration = new BundleMigration(shell);
  return {
    notifyActivationModeChanged(mode) {
      environmentManager.saveActivationMode(mode);
      // Comes after saving, because the hotkeys are told only that the mode changed, not what it
      // is now.
      hotkeys.activationModeChanged();
    },
    notifyStartMinimizedChanged(enabled) {
      debugLogger.info('Start minimized changed', { enabled });
      environmentManager.saveStartMinimized(enabled);
    },
    checkAccessibilityTrusted() {
      if (!shell.mac) throw new Error('Only macOS has this permission');
      checkAndNotifyAccessibility(shell.mac, windowManager.controlPanel);
      return shell.mac.isAccessibilityTrusted(false);
    },
    getPostMigrationState: () => ({ justMigrated: migration.isReturningFromOldBundle() }),
    markBundleMigrated: () => migration.markBundleMigrated(),
    markBundleMigrationDismissed: () => migration.markBundleMigrationDismissed(),
  };
}
