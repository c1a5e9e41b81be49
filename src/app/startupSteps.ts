/*
 * Holds the separate steps and messages of application startup, each given just the parts of the
 * shell it needs. The functions keep no state between calls; setupProductionPath changes the env
 * object it is handed, and the others act through the shell, the log or the console. Failures to
 * list screens, read macOS permission states or set the login item are caught here, so they end up
 * in the log instead of reaching the caller.
 */
import { debugLogger } from '../base/debugLogger.ts';
import { i18nMain } from '../base/i18nMain.ts';
import type { HotkeyStatus } from '../hotkeys/common/hotkeyChannels.ts';
import { describeProblem } from '../hotkeys/keyListenerWiring.ts';
import type { Shell, ShellApp } from '../shell/contract.ts';

/**
 * Missing folders are appended in this order, which is also the order in which programs are then
 * looked up.
 */
const PROGRAM_FOLDERS = ['/usr/local/bin', '/opt/homebrew/bin', '/usr/bin', '/bin', '/usr/sbin', '/sbin'];

/** macOS gives programs that are started from the desktop hardly any search path. */
export function setupProductionPath(env = process.env, platform = process.platform): void {
  if (platform !== 'darwin' || env.VORLEN_ENV === 'development') return;
  const path = env.PATH ?? '';
  // The comparison is with the path as it was on entry, so folders added by this call don't affect
  // each other.
  const missing = PROGRAM_FOLDERS.filter((folder) => !path.includes(folder));
  // An empty path is dropped before joining; otherwise the result would begin with a colon, which
  // stands for an empty entry.
  env.PATH = [path, ...missing].filter(Boolean).join(':');
}

/** On Windows a page hears what the machine plays only together with a picture of the screen. */
export function offerSystemAudio({ win32 }: Pick<Shell, 'win32'>): void {
  win32?.answerDisplayMedia(async () => {
    try {
      // Screens are listed anew for each request, and the first one is taken. An empty list gives
      // undefined, the same answer as a failed listing.
      const [screen] = await win32.screenSources();
      return screen === undefined ? undefined : { screen, audio: 'loopback' };
    } catch (error) {
      debugLogger.error('No screen to record', { error }, 'meeting');
      return undefined;
    }
  });
}

/**
 * Turns a thrown error into a text, so that one failing question costs the startup report a single
 * field and not the whole entry.
 */
function asked<Answer>(question: () => Answer): Answer | string {
  try {
    return question();
  } catch (error) {
    return `error: ${(error as Error).message}`;
  }
}

/** What a bug report needs to know first. */
export function logStartupState(
  { app, mac }: Pick<Shell, 'app' | 'mac'>,
  updates: { enabled: boolean },
  env = process.env,
): void {
  debugLogger.info(
    'Vorlen startup state',
    {
      appChannel: env.HALVORA_CHANNEL,
      environment: env.VORLEN_ENV ?? null,
      isPackaged: app.isPackaged,
      isDefaultApp: !app.isPackaged,
      appName: app.name,
      appVersion: app.version,
      userDataPath: app.getFolder('userData'),
      appPath: app.getFolder('app'),
      microphoneStatus: mac ? asked(() => mac.microphoneStatus()) : 'unsupported',
      accessibilityTrusted: mac ? asked(() => mac.isAccessibilityTrusted(false)) : null,
      startupUpdateChecksEnabled: updates.enabled,
    },
    'startup',
  );
}

export async function ensureAutoStartEnabledByDefault(
  app: ShellApp,
  platform = process.platform,
): Promise<void> {
  // Linux is left alone without a log entry. An unpackaged run stops below, before the login item
  // is read or written.
  if (platform === 'linux') return;
  if (!app.isPackaged) {
    debugLogger.debug('Auto-start default skipped in development', undefined, 'startup');
    return;
  }
  try {
    // When the application already opens at login, nothing is written, so the existing setting is
    // not replaced by the hidden one.
    if (await app.opensAtLogin()) return;
    await app.setOpensAtLogin({ open: true, hidden: true });
    debugLogger.info('Auto-start enabled by default', undefined, 'startup');
  } catch (error) {
    debugLogger.error('Failed to enable auto-start by default', { error });
  }
}

export function sayRestartIsDue({ dialogs }: Pick<Shell, 'dialogs'>): void {
  dialogs.showMessageAndWait({
    kind: 'info',
    title: i18nMain.t('startup.installReboot.title'),
    message: i18nMain.t('startup.installReboot.message'),
    detail: i18nMain.t('startup.installReboot.detail'),
    buttons: [i18nMain.t('startup.installReboot.confirm')],
  });
}

export function sayDiskIsFull({ dialogs }: Pick<Shell, 'dialogs'>): void {
  // The promise is dropped on purpose: the caller goes on while the message is open.
  void dialogs.showMessage({
    kind: 'warning',
    title: i18nMain.t('dialog.diskFull.title'),
    message: i18nMain.t('dialog.diskFull.title'),
    detail: i18nMain.t('dialog.diskFull.message'),
  });
}

export function sayWhyItEnds({ dialogs }: Pick<Shell, 'dialogs'>, lastWords: string): void {
  dialogs.showMessageAndWait({
    kind: 'error',
    title: i18nMain.t('dialog.desktopLost.title'),
    message: i18nMain.t('dialog.desktopLost.message'),
    detail: lastWords,
  });
}

/** For whoever started the application from a terminal. */
export function sayHowToDictate(status: HotkeyStatus, mode: 'push' | 'tap'): void {
  // A problem outranks the mode. Without one, a missing hotkey gets the press-again sentence even
  // in push mode, with "your shortcut" in place of its name.
  const { hotkey, problem } = status;
  const { why, help } = describeProblem(status, 'en');
  if (problem) console.log(`Vorlen is running. ${why}. ${help}`);
  else if (!hotkey || mode === 'tap')
    console.log(`Vorlen is running: press ${hotkey ?? 'your shortcut'}, speak, press it again.`);
  else console.log(`Vorlen is running: hold ${hotkey} in any application and speak.`);
}
