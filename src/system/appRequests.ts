/*
 * Answers what pages ask about the application as a whole, from quitting and links to language,
 * start at login and logs. Many handlers pass straight on to a collaborator. The language and the
 * dock icon are saved first and then applied, so the choice is kept for the next start as well.
 * Several steps that can fail run inside outcomeOf, which gives the page a result with success or
 * an error.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { debugLogger } from '../base/debugLogger.ts';
import type { EnvironmentManager } from '../base/environmentManager.ts';
import { changeLanguage } from '../base/i18nMain.ts';
import { isSafeExternalUrl } from '../base/urlPolicy.ts';
import type { Handlers } from '../bridge/channels.ts';
import { outcomeOf } from '../bridge/outcome.ts';
import type { Sender, Shell } from '../shell/contract.ts';
import type { TrayManager } from '../windows/trayManager.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import type { BundleMigration } from './bundleMigration.ts';
import type { appChannels, DebugState } from './common/appChannels.ts';

interface Collaborators {
  shell: Shell;
  environmentManager: EnvironmentManager;
  windowManager: WindowManager;
  trayManager: TrayManager;
  migration: BundleMigration;
  /**
   * The environment of the process is used if none is handed in.
   */
  env?: NodeJS.ProcessEnv;
}

function debugState(): DebugState {
  // Comes before the getters, so that they describe the log after file logging has been seen to.
  debugLogger.ensureFileLogging();
  return {
    enabled: debugLogger.isEnabled(),
    logPath: debugLogger.getLogPath() ?? null,
    logLevel: debugLogger.getLevel(),
  };
}

export const appRequests = ({
  shell,
  environmentManager,
  windowManager,
  trayManager,
  migration,
  env = process.env,
}: Collaborators): Handlers<typeof appChannels, Sender> => ({
  appQuit: () => shell.app.quit(),
  async openExternal(url) {
    // A refused address doesn't reach the opener, and the page gets the refusal as an ordinary
    // result. Local http addresses are allowed in development alone.
    if (!isSafeExternalUrl(url, { allowLocalHttp: env.VORLEN_ENV === 'development' })) {
      return { success: false, error: 'Blocked unsafe external URL' };
    }
    return outcomeOf(() => shell.opener.openAddress(url));
  },
  showNotice: (title, body) => void shell.notify({ title, body }),

  getUiLanguage: () => environmentManager.getUiLanguage(),
  saveUiLanguage: (language) => environmentManager.saveUiLanguage(language),
  async setUiLanguage(wanted) {
    // The interface changes to the language that was saved, which need not be the one wanted. The
    // windows and the tray are refreshed after changeLanguage, because before it they would be
    // built with the old texts.
    const saved = environmentManager.saveUiLanguage(wanted);
    changeLanguage(saved.language);
    windowManager.refreshLocalizedUi();
    await trayManager.updateTrayMenu();
    return saved;
  },
  getDictationKey: () => environmentManager.getDictationKey(),
  saveDictationKey: (key) => environmentManager.saveDictationKey(key),
  getActivationMode: () => environmentManager.getActivationMode(),
  saveActivationMode: (mode) => environmentManager.saveActivationMode(mode),
  getShowDockIcon: () => environmentManager.getShowDockIcon(),
  async setShowDockIcon(enabled) {
    // Types don't bind what a page sends at run time, so the value is made a real boolean before
    // it is saved, applied and returned.
    const visible = Boolean(enabled);
    environmentManager.saveShowDockIcon(visible);
    await windowManager.dockIcon.setShowDockIcon(visible);
    return { success: true, visible };
  },
  saveRuntimeConfigToEnv: () => environmentManager.saveRuntimeConfigToEnvFile(),

  notifyStartMinimizedChanged(enabled) {
    debugLogger.info('Start minimized changed', { enabled });
    environmentManager.saveStartMinimized();
  },

  async getAutoStartEnabled() {
    // A failure is logged and reads as off, so the page has a plain boolean to show.
    try {
      return await shell.app.opensAtLogin();
    } catch (error) {
      debugLogger.error('Error getting auto-start status:', error);
      return false;
    }
  },
  async setAutoStartEnabled(enabled) {
    // Unlike in the getter, a failure goes back to the page, which can then tell that the change
    // didn't work. The entry is set as hidden whether it is switched on or off.
    const outcome = await outcomeOf(() =>
      shell.app.setOpensAtLogin({ open: Boolean(enabled), hidden: true }),
    );
    if (outcome.success) debugLogger.debug('Auto-start setting updated', { enabled });
    else debugLogger.error('Error setting auto-start:', outcome.error);
    return outcome;
  },

  getPostMigrationState: () => ({ justMigrated: migration.isReturningFromOldBundle() }),
  markBundleMigrated: () => migration.markBundleMigrated(),
  markBundleMigrationDismissed: () => migration.markBundleMigrationDismissed(),

  getLogLevel: () => debugLogger.getLevel(),
  log(entry) {
    debugLogger.logEntry(entry);
    return { success: true };
  },
  getDebugState: debugState,
  setDebugLogging(enabled) {
    // The order counts: the level is set, then the logger refreshes, and the state is read last,
    // so that the answer shows what is in force rather than what was asked for.
    environmentManager.syncStartupEnv({ HALVORA_LOG_LEVEL: enabled ? 'debug' : 'info' });
    debugLogger.refreshLogLevel();
    return { success: true, ...debugState() };
  },
  openLogsFolder: () =>
    outcomeOf(async () => {
      const folder = join(shell.app.getFolder('userData'), 'logs');
      // The folder may not be there yet. With recursive, mkdir makes missing parents and doesn't
      // fail if the folder exists.
      await mkdir(folder, { recursive: true });
      await shell.opener.openPath(folder);
    }),
});
