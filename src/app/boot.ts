import { debugLogger } from '../base/debugLogger.ts';
import { EnvironmentManager } from '../base/environmentManager.ts';
import { changeLanguage, i18nMain } from '../base/i18nMain.ts';
import { SidecarPidFile } from '../base/sidecarPidFile.ts';
import { reapStaleSidecars } from '../base/sidecarReaper.ts';
import { SidecarRegistry } from '../base/sidecarRegistry.ts';
import { IPCHandlers } from '../bridge/ipcHandlers.ts';
import { pageScript } from '../bridge/pageScript.ts';
import { hotkeyChannels } from '../hotkeys/common/hotkeyChannels.ts';
import { createHotkeys } from '../hotkeys/createHotkeys.ts';
import { ClipboardManager } from '../output/clipboardManager.ts';
import { outputChannels } from '../output/common/outputChannels.ts';
import { pasteRequests } from '../output/pasteRequests.ts';
import type { Shell } from '../shell/contract.ts';
import { speechChannels } from '../speech/common/speechChannels.ts';
import { CorvenaLocalAsrManager } from '../speech/corvenaLocalAsrManager.ts';
import { onnxWorkerClient } from '../speech/onnxWorkerClient.ts';
import { speechRequests } from '../speech/speechRequests.ts';
import { appRequests } from '../system/appRequests.ts';
import { appChannels } from '../system/common/appChannels.ts';
import { permissionChannels } from '../system/common/permissionChannels.ts';
import { recordingChannels } from '../system/common/recordingChannels.ts';
import { permissionRequests } from '../system/permissionRequests.ts';
import { recordingRequests } from '../system/recordingRequests.ts';
import { windowChannels } from '../windows/common/windowChannels.ts';
import { TrayManager } from '../windows/trayManager.ts';
import { WindowManager } from '../windows/windowManager.ts';
import { windowRequests } from '../windows/windowRequests.ts';
import { followAppEvents } from './appEvents.ts';
import { bootRequests } from './bootRequests.ts';
import { bootChannels } from './common/bootChannels.ts';
import { bridgeTable } from './common/bridgeTable.ts';
import { setupCorvenaSidecarIpc } from './corvenaStatusRelay.ts';
import { holdQuit } from './shutdown.ts';
import {
  applyDockIconSetting,
  ensureAutoStartEnabledByDefault,
  logStartupState,
  offerSystemAudio,
  sayHowToDictate,
  setMacDockIcon,
  setupProductionPath,
} from './startupSteps.ts';
import { trustSystemCertificates } from './trustSystemCertificates.ts';

/** From the lock to the running application. What a window needs fails the start, with a message. */
export async function boot(shell: Shell, connected: Promise<void>): Promise<void> {
  let managers: Managers | undefined;
  holdQuit(shell, () => managers);
  followAppEvents(shell, () => managers?.windowManager);
  try {
    trustSystemCertificates();
    await connected;
    setMacDockIcon(shell);
    offerSystemAudio(shell);
    managers = createManagers(shell);
    await startApp(shell, managers);
  } catch (error) {
    failStart(shell, error as Error);
  }
}

export type Managers = ReturnType<typeof createManagers>;

/**
 * Everything that lives as long as the application, each made once and handed to those that need it. Nothing
 * here waits, and the requests of the pages get their handlers last, before any page is loaded.
 */
function createManagers(shell: Shell) {
  const userData = shell.app.getFolder('userData');
  reapStaleSidecars(new SidecarPidFile(userData));

  setupProductionPath();
  debugLogger.ensureFileLogging();
  const environmentManager = new EnvironmentManager(userData);
  process.env.UI_LANGUAGE = changeLanguage(environmentManager.getUiLanguage());
  debugLogger.refreshLogLevel();

  const windowManager = new WindowManager(shell);
  const trayManager = new TrayManager(shell, windowManager);
  windowManager.controlPanel.ensureTrayHandler = () => trayManager.ensureTray();
  const hotkeys = createHotkeys(shell, environmentManager, windowManager);
  windowManager.initializeHotkey = hotkeys.initializeHotkey;
  const clipboardManager = new ClipboardManager(shell.clipboard);
  onnxWorkerClient.attach(shell.app);
  const corvenaLocalAsrManager = new CorvenaLocalAsrManager(shell.app);

  const sidecarRegistry = new SidecarRegistry();
  sidecarRegistry.register('onnx', () => onnxWorkerClient.stop());
  sidecarRegistry.register('corvena', () => corvenaLocalAsrManager.stop());

  shell.channels.setPageScript(pageScript(bridgeTable));
  const ipcHandlers = new IPCHandlers(shell);
  ipcHandlers.register(appChannels, appRequests({ shell, environmentManager, windowManager, trayManager }));
  ipcHandlers.register(bootChannels, bootRequests({ shell, environmentManager, windowManager, hotkeys }));
  ipcHandlers.register(hotkeyChannels, hotkeys.requests);
  ipcHandlers.register(windowChannels, windowRequests(windowManager));
  ipcHandlers.register(permissionChannels, permissionRequests(shell));
  ipcHandlers.register(recordingChannels, recordingRequests());
  ipcHandlers.register(speechChannels, speechRequests(corvenaLocalAsrManager, shell.dialogs));
  ipcHandlers.register(
    outputChannels,
    pasteRequests(clipboardManager, () => windowManager.mainWindow),
  );
  setupCorvenaSidecarIpc(ipcHandlers, corvenaLocalAsrManager);

  return {
    environmentManager,
    windowManager,
    trayManager,
    hotkeys,
    clipboardManager,
    corvenaLocalAsrManager,
    sidecarRegistry,
  };
}

/** The windows come as early as they can; what they don't need comes behind them or beside them. */
async function startApp(
  shell: Shell,
  {
    environmentManager,
    windowManager,
    trayManager,
    hotkeys,
    clipboardManager,
    corvenaLocalAsrManager,
  }: Managers,
): Promise<void> {
  logStartupState(shell);
  void ensureAutoStartEnabledByDefault(shell.app);
  corvenaLocalAsrManager
    .start()
    .catch((error) => debugLogger.error('Corvena sidecar startup error', { error }));

  const startsMinimized = environmentManager.getStartMinimized();
  debugLogger.info('Start minimized', { enabled: startsMinimized });
  await windowManager.createMainWindow();
  if (!startsMinimized) await windowManager.createControlPanelWindow();

  clipboardManager.preWarm();
  const recoverAfterResume = () => {
    hotkeys.recoverAfterSystemResume();
    windowManager.dictationPanel.recoverAfterSystemResume();
  };
  shell.power.on('resumed', recoverAfterResume);
  shell.power.on('unlocked', recoverAfterResume);

  const hasTray = await trayManager.ensureTray();
  if (shell.mac) await applyDockIconSetting(environmentManager, windowManager.dockIcon, hasTray);
  sayHowToDictate(await hotkeys.ready, environmentManager.getActivationMode());
}

/** No teardown: nobody knows what works. Whatever runs beside us ends with us. */
function failStart(shell: Shell, error: Error): void {
  debugLogger.error('Failed to start app:', error, 'startup');
  try {
    shell.dialogs.showMessageAndWait({
      kind: 'error',
      title: i18nMain.t('startup.error.title'),
      message: i18nMain.t('startup.error.message', { error: error.message }),
    });
  } finally {
    shell.app.exit(1);
  }
}
