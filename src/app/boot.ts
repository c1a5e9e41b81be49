import { debugLogger } from '../base/debugLogger.ts';
import { EnvironmentManager, SECRET_KEYS } from '../base/environmentManager.ts';
import { changeLanguage, i18nMain } from '../base/i18nMain.ts';
import { SecretCrypto } from '../base/secretCrypto.ts';
import { SecretSettings } from '../base/secretSettings.ts';
import { SidecarPidFile } from '../base/sidecarPidFile.ts';
import { reapStaleSidecars } from '../base/sidecarReaper.ts';
import { SidecarRegistry } from '../base/sidecarRegistry.ts';
import type { Handlers, Table } from '../bridge/channels.ts';
import { IPCHandlers } from '../bridge/ipcHandlers.ts';
import { createHotkeys } from '../hotkeys/createHotkeys.ts';
import { createLanguageModels } from '../languageModels/createLanguageModels.ts';
import { createMeetings } from '../meetings/createMeetings.ts';
import { createOutput } from '../output/createOutput.ts';
import type { Sender, Shell } from '../shell/contract.ts';
import { createSpeech } from '../speech/createSpeech.ts';
import { createStorage } from '../storage/createStorage.ts';
import { createSystem } from '../system/createSystem.ts';
import { createTelemetry } from '../telemetry/createTelemetry.ts';
import { createTranscripts } from '../transcripts/createTranscripts.ts';
import * as transcriptFormats from '../transcripts/transcriptFormatter.ts';
import { createUpdates } from '../updates/createUpdates.ts';
import { getWindowsInstallRebootState } from '../updates/installReboot.ts';
import { createWindows } from '../windows/createWindows.ts';
import { localDataChannels } from './common/localDataChannels.ts';
import { reportUncaughtErrors } from './errorTraps.ts';
import { localDataRequests } from './localDataRequests.ts';
import type { Room } from './room.ts';
import { holdQuit } from './shutdown.ts';
import {
  ensureAutoStartEnabledByDefault,
  logStartupState,
  offerSystemAudio,
  sayDiskIsFull,
  sayHowToDictate,
  sayRestartIsDue,
  sayWhyItEnds,
  setupProductionPath,
} from './startupSteps.ts';

/** From the lock to the running application. What a window needs fails the start, with a message. */
export async function boot(shell: Shell, connected: Promise<void>): Promise<void> {
  const rooms: Room[] = [];
  const sidecarRegistry = new SidecarRegistry();
  const shutDown = holdQuit(shell, rooms, sidecarRegistry);
  shell.app.once('desktop-lost', (lastWords) => sayWhyItEnds(shell, lastWords));
  try {
    await connected;
    offerSystemAudio(shell);
    const { settings, secretCrypto } = openSettings(shell);
    if (getWindowsInstallRebootState({ isPackaged: shell.app.isPackaged }).required) {
      sayRestartIsDue(shell);
      return shell.app.quit();
    }
    const { hotkeys, updates } = createRooms(shell, settings, secretCrypto, rooms, sidecarRegistry, shutDown);
    await settings.init();
    logStartupState(shell, updates);
    void ensureAutoStartEnabledByDefault(shell.app);
    for (const room of rooms) await room.start?.();
    sayHowToDictate(await hotkeys.ready, settings.getActivationMode());
    if (!shell.app.keepsSettings) sayDiskIsFull(shell); // now that the pages have told the language
  } catch (error) {
    failStart(shell, error as Error);
  }
}

/** What every room takes for granted: no stale programs, a search path, the log, the settings, the language. */
function openSettings(shell: Shell) {
  const userData = shell.app.getFolder('userData');
  reapStaleSidecars(new SidecarPidFile(userData));
  setupProductionPath();
  debugLogger.ensureFileLogging();
  const secretCrypto = new SecretCrypto(shell.secrets, userData);
  const secrets = new SecretSettings(SECRET_KEYS, userData, secretCrypto);
  const settings = new EnvironmentManager(userData, process.env, secrets);
  process.env.UI_LANGUAGE ||= 'ru'; // the windows', which would tell it only later
  process.env.UI_LANGUAGE = changeLanguage(settings.getUiLanguage());
  debugLogger.refreshLogLevel();
  return { settings, secretCrypto };
}

/**
 * Every room in the order of the start, which is also that of the end. Each is made once and handed to those that
 * need it. Nothing here waits, so all requests of the pages are answered before any page is loaded.
 */
function createRooms(
  shell: Shell,
  settings: EnvironmentManager,
  secretCrypto: SecretCrypto,
  rooms: Room[],
  sidecars: SidecarRegistry,
  shutDown: () => Promise<void>,
) {
  const ipcHandlers = new IPCHandlers(shell);
  const open = <R extends Room, T extends Table>(
    room: R & { channels: T; requests: Handlers<T, Sender> },
  ): R => {
    rooms.push(room);
    ipcHandlers.register(room.channels, room.requests);
    for (const [name, stop] of Object.entries(room.sidecars ?? {})) sidecars.register(name, stop);
    return room;
  };

  const { telemetry } = open(createTelemetry(shell));
  reportUncaughtErrors(telemetry);
  const { engine } = open(createSpeech(shell, ipcHandlers, telemetry));
  const { windowManager, trayManager } = open(createWindows(shell, settings, telemetry));
  const storage = open(createStorage(shell, ipcHandlers, engine, secretCrypto, transcriptFormats));
  // Not before: other rooms write until they have ended. It empties the journal into the database.
  process.once('exit', () => storage.databaseManager.close());
  const hotkeys = open(createHotkeys(shell, settings, windowManager));
  const { clipboardManager } = open(createOutput(shell, windowManager, hotkeys));
  open(createSystem(shell, { settings, windowManager, trayManager }));
  const meetings = open(createMeetings(shell, ipcHandlers, { windowManager, hotkeys, storage }));
  open(createTranscripts(shell, { engine, windowManager, storage, meetings }));
  const { updates } = open(createUpdates(shell, windowManager, shutDown));
  open(createLanguageModels(shell, settings));
  const { googleCalendarManager } = meetings;
  const keepers = { ...storage, clipboardManager, windowManager, googleCalendarManager };
  ipcHandlers.register(localDataChannels, localDataRequests(shell.app.getFolder('userData'), keepers));
  return { hotkeys, updates };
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
