/*
 * Answers a page's questions about the microphone and accessibility permissions, and opens the
 * system settings where they can be changed. The settings requests share one helper, which looks
 * up an address by platform and page and either opens it or answers with a translated error.
 * Permission answers come from the macOS part of the shell; where there is none, the microphone
 * counts as granted and the accessibility check throws.
 */
import { debugLogger } from '../base/debugLogger.ts';
import { i18nMain } from '../base/i18nMain.ts';
import type { Handlers } from '../bridge/channels.ts';
import { type Outcome, outcomeOf } from '../bridge/outcome.ts';
import { checkAndNotifyAccessibility } from '../hotkeys/macKeyWiring.ts';
import type { Shell } from '../shell/contract.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import type { permissionChannels } from './common/permissionChannels.ts';

type Page = 'microphone' | 'sound' | 'accessibility' | 'systemAudio';

const MAC_PRIVACY = 'x-apple.systempreferences:com.apple.preference.security?Privacy';
/**
 * Both levels are partial: Linux has no entry, and Windows has none for accessibility or
 * systemAudio, so a lookup can come out undefined.
 */
const SETTINGS_PAGES: Partial<Record<NodeJS.Platform, Partial<Record<Page, string>>>> = {
  darwin: {
    microphone: `${MAC_PRIVACY}_Microphone`,
    sound: 'x-apple.systempreferences:com.apple.preference.sound?input',
    accessibility: `${MAC_PRIVACY}_Accessibility`,
    systemAudio: `${MAC_PRIVACY}_ScreenCapture`,
  },
  win32: { microphone: 'ms-settings:privacy-microphone', sound: 'ms-settings:sound' },
};

/** Where people change what the system allows. */
export async function openSettingsPage(
  page: Page,
  { opener }: Pick<Shell, 'opener'>,
  platform = process.platform,
): Promise<Outcome> {
  // On win32, 'sound' gives ms-settings:sound, while 'accessibility' gives undefined and is
  // answered with the translated text, without a call to the opener.
  const address = SETTINGS_PAGES[platform]?.[page];
  if (!address) return { success: false, error: i18nMain.t(`systemSettings.${page}`) };
  const outcome = await outcomeOf(() => opener.openAddress(address));
  if (!outcome.success) debugLogger.error(`Failed to open ${page} settings:`, outcome.error);
  return outcome;
}

export function permissionRequests(
  shell: Shell,
  { controlPanel }: Pick<WindowManager, 'controlPanel'>,
  platform = process.platform,
): Handlers<typeof permissionChannels> {
  const openSettings = (page: Page) => openSettingsPage(page, shell, platform);
  return {
    // Only macOS asks for the application as a whole; elsewhere the page's own request decides.
    async requestMicrophoneAccess() {
      if (!shell.mac) return { granted: true, status: 'granted' };
      return { granted: await shell.mac.askForMicrophone() };
    },
    checkMicrophoneAccess() {
      // Without a macOS shell the optional chain gives undefined, which becomes 'granted' and so
      // agrees with requestMicrophoneAccess.
      const status = shell.mac?.microphoneStatus() ?? 'granted';
      return { granted: status === 'granted', status };
    },
    checkAccessibilityTrusted() {
      if (!shell.mac) throw new Error('Only macOS has this permission');
      // The control panel is passed along to be told of a missing permission; the page's own
      // answer comes from the separate call below.
      checkAndNotifyAccessibility(shell.mac, controlPanel);
      return shell.mac.isAccessibilityTrusted(false);
    },
    openMicrophoneSettings: () => openSettings('microphone'),
    openSoundInputSettings: () => openSettings('sound'),
    openAccessibilitySettings: () => openSettings('accessibility'),
    openSystemAudioSettings: () => openSettings('systemAudio'),
  };
}
