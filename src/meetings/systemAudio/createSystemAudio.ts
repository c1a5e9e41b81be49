/*
 * Answers, for each platform, whether the sound of the machine can be heard and how, and asks for
 * permission where that is possible. Windows gets a fixed answer, Linux goes through the portal
 * manager, and every other platform through the audio tap manager. Both request handlers build on
 * `getAccess`, whose `mode` decides which way a request takes.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import type { Handlers } from '../../bridge/channels.ts';
import type { Shell } from '../../shell/contract.ts';
import { openSettingsPage } from '../../system/permissionRequests.ts';
import {
  DEFAULT_SYSTEM_AUDIO_ACCESS,
  LOOPBACK_ACCESS,
  type SystemAudioAccessResult,
} from '../common/systemAudioAccess.ts';
import { systemAudioChannels } from '../common/systemAudioChannels.ts';
import { AudioTapManager } from './audioTapManager.ts';
import { LinuxPortalAudioManager } from './linuxPortalAudioManager.ts';

/** Hears what the machine plays, such as the other side of a meeting. */
export function createSystemAudio(
  shell: Shell,
  {
    platform = process.platform,
    audioTapManager = new AudioTapManager(shell),
    linuxPortalAudioManager = new LinuxPortalAudioManager(shell.app),
  } = {},
) {
  // Asks nobody: a stored token counts as the permission, but only where the desktop supports
  // lasting ones. With support and no token the status is `not-determined` and the strategy
  // `portal-helper`; without support they are `unknown` and `browser-portal`.
  async function getLinuxAccess(): Promise<SystemAudioAccessResult> {
    const capability = await linuxPortalAudioManager.getCapability();
    const isLasting = capability.supportsPersistentGrant;
    const granted = isLasting && linuxPortalAudioManager.hasStoredRestoreToken();
    // That our program is missing is nothing a person could change.
    const isWorthSaying = capability.error && !capability.error.includes('helper binary not found');
    return {
      granted,
      status: granted ? 'granted' : isLasting ? 'not-determined' : 'unknown',
      mode: 'portal',
      strategy: isLasting ? 'portal-helper' : 'browser-portal',
      supportsOnboardingGrant: isLasting,
      requiresRuntimeSharePrompt: !granted,
      supportsPersistentGrant: isLasting,
      supportsPersistentPortalGrant: capability.supportsPersistentPortalGrant,
      supportsNativeCapture: capability.supportsNativeCapture,
      restoreTokenAvailable: granted,
      portalVersion: capability.portalVersion,
      ...(isWorthSaying && { error: capability.error as string }),
    };
  }

  function getMacAccess(): SystemAudioAccessResult {
    const access = audioTapManager.checkAccess();
    // Platforms without a tap end up here too, so they get the default answer.
    if (access.status === 'unsupported') return DEFAULT_SYSTEM_AUDIO_ACCESS;
    return { ...DEFAULT_SYSTEM_AUDIO_ACCESS, ...access, mode: 'native', strategy: 'native' };
  }

  async function getAccess(): Promise<SystemAudioAccessResult> {
    if (platform === 'win32') return LOOPBACK_ACCESS;
    return platform === 'linux' ? getLinuxAccess() : getMacAccess();
  }

  async function requestAccess(): Promise<SystemAudioAccessResult> {
    const access = await getAccess();
    // A failed grant is only logged. The `getAccess` at the end then reads the token afresh and
    // reports what really holds.
    if (access.mode === 'portal' && access.supportsOnboardingGrant) {
      await linuxPortalAudioManager
        .requestAccess()
        .catch((error) =>
          debugLogger.warn('Linux system audio persistent grant failed', { error }, 'meeting'),
        );
    }
    if (access.mode === 'native') {
      const { granted } = await audioTapManager.requestAccess();
      // Without permission after the trial, the person is led to the settings, where it can be
      // changed.
      if (!granted) await openSettingsPage('systemAudio', shell, platform);
      // The status is read again because the trial may have changed it, while `granted` comes from
      // the trial itself.
      return { ...getMacAccess(), granted };
    }
    return getAccess();
  }

  return {
    audioTapManager,
    linuxPortalAudioManager,
    getSystemAudioAccess: getAccess,
    channels: systemAudioChannels,
    requests: {
      checkSystemAudioAccess: getAccess,
      requestSystemAudioAccess: requestAccess,
    } satisfies Handlers<typeof systemAudioChannels>,
    // Starts the end of both captures without waiting for it.
    stop() {
      void audioTapManager.stop();
      void linuxPortalAudioManager.stop();
    },
  };
}
