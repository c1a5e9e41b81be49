import { useCallback, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { logger } from '../../../base/ui/logger.ts';
import { getPlatform } from '../../../base/ui/platform.ts';
import type { Outcome } from '../../../bridge/outcome.ts';
import type { AlertDialog } from '../../../kit/ui/useDialogs.ts';
import { useLocalStorage } from '../../../kit/ui/useLocalStorage.ts';
import type { PasteToolsResult } from '../../../output/common/outputChannels.ts';
import { areRequiredPermissionsMet, describeMicError } from './permissions.ts';
import {
  reportAccessibility,
  reportAllMet,
  reportMicrophone,
  reportPasteTools,
} from './permissionTelemetry.ts';

/** People allow it in another program, which doesn't tell. */
const POLL_MS = 2000;

export type UsePermissionsReturn = ReturnType<typeof usePermissions>;

const asFlag = { serialize: String, deserialize: (text: string) => text === 'true' };

/** What the system lets dictation do, and how to ask it for more. */
export function usePermissions(showAlertDialog?: (dialog: AlertDialog) => void) {
  const { t } = useTranslation();
  const platform = getPlatform();
  const isMac = platform === 'darwin';
  const [micPermissionGranted, setMicPermissionGranted] = useLocalStorage(
    'micPermissionGranted',
    false,
    asFlag,
  );
  const [accessibilityPermissionGranted, setAccessibilityPermissionGranted] = useLocalStorage(
    'accessibilityPermissionGranted',
    false,
    asFlag,
  );
  const [micPermissionError, setMicPermissionError] = useState<string | null>(null);
  const [pasteToolsInfo, setPasteToolsInfo] = useState<PasteToolsResult | null>(null);
  const [isCheckingPasteTools, setIsCheckingPasteTools] = useState(false);

  function failMicrophone(
    title: 'microphoneUnavailable' | 'microphonePermissionRequired',
    description: string,
  ) {
    setMicPermissionError(description);
    if (showAlertDialog) showAlertDialog({ title: t(`hooks.permissions.titles.${title}`), description });
    else alert(description);
  }

  async function requestMicPermission() {
    if (!navigator.mediaDevices?.getUserMedia) {
      return failMicrophone('microphoneUnavailable', t('hooks.permissions.micUnavailable'));
    }
    setMicPermissionError(null);
    // Only so does macOS ask. Whatever it answers, opening the microphone tells.
    await globalThis.bridge?.requestMicrophoneAccess().catch(() => {});
    try {
      const microphone = await navigator.mediaDevices.getUserMedia({ audio: true });
      for (const track of microphone.getTracks()) track.stop();
      setMicPermissionGranted(true);
      // Dictation works without it, too: then texts wait on the clipboard.
      if (platform === 'linux' && pasteToolsInfo?.requiresPermission) {
        globalThis.bridge?.promptAccessibilityPermission().catch(() => {});
      }
    } catch (error) {
      void logger.error('Microphone permission denied:', { error }, 'permissions');
      failMicrophone('microphonePermissionRequired', describeMicError(error, t));
    }
  }

  async function openSystemSettings(
    kind: 'microphone' | 'sound' | 'accessibility',
    failure: 'unableToOpenMicrophone' | 'unableToOpenSound' | 'unableToOpenAccessibility',
    open: (() => Promise<Outcome>) | undefined,
  ) {
    const tell = (description: string) =>
      showAlertDialog?.({ title: t(`hooks.permissions.settingsTitles.${kind}`), description });
    try {
      const outcome = await open?.();
      if (outcome && !outcome.success && outcome.error) tell(outcome.error);
    } catch (error) {
      void logger.error(`Failed to open ${kind} settings:`, { error }, 'permissions');
      tell(t(`hooks.permissions.settingsErrors.${failure}`));
    }
  }
  const openMicPrivacySettings = () =>
    openSystemSettings('microphone', 'unableToOpenMicrophone', globalThis.bridge?.openMicrophoneSettings);
  const openSoundInputSettings = () =>
    openSystemSettings('sound', 'unableToOpenSound', globalThis.bridge?.openSoundInputSettings);

  const checkPasteToolsAvailability = useCallback(async () => {
    setIsCheckingPasteTools(true);
    try {
      const report = (await globalThis.bridge?.checkPasteTools()) ?? null;
      if (!report) return null;
      setPasteToolsInfo(report);
      reportPasteTools(report);
      const { platform, available } = report;
      if (platform === 'win32' || (platform === 'linux' && available))
        setAccessibilityPermissionGranted(true);
      return report;
    } catch (error) {
      void logger.error('Failed to check paste tools:', { error }, 'permissions');
      return null;
    } finally {
      setIsCheckingPasteTools(false);
    }
  }, [setAccessibilityPermissionGranted]);

  async function requestAccessibilityPermission() {
    if (!isMac) {
      // Nobody has to allow it. Without a tool, texts wait on the clipboard.
      if (platform === 'linux') await checkPasteToolsAvailability();
      return setAccessibilityPermissionGranted(true);
    }
    const isTrusted = await globalThis.bridge?.promptAccessibilityPermission().catch(() => null);
    if (isTrusted) return setAccessibilityPermissionGranted(true);
    // null: the question failed, and nothing is known.
    if (isTrusted === null) return;
    await openSystemSettings(
      'accessibility',
      'unableToOpenAccessibility',
      globalThis.bridge?.openAccessibilitySettings,
    );
  }

  useEffect(() => void checkPasteToolsAvailability(), [checkPasteToolsAvailability]);

  useEffect(() => {
    if (!isMac) return;
    const { bridge } = globalThis;
    // Updates and resets of the system take away what was granted.
    bridge?.checkMicrophoneAccess().then(
      ({ granted }) => setMicPermissionGranted(granted),
      () => {},
    );
    bridge?.checkAccessibilityPermission(true).then(setAccessibilityPermissionGranted, () => {});
  }, [isMac, setMicPermissionGranted, setAccessibilityPermissionGranted]);

  useEffect(() => {
    if (!isMac || accessibilityPermissionGranted) return;
    const { bridge } = globalThis;
    const ask = () =>
      bridge?.checkAccessibilityPermission(true).then(
        (isTrusted) => isTrusted && setAccessibilityPermissionGranted(true),
        () => {},
      );
    const polling = setInterval(ask, POLL_MS);
    return () => clearInterval(polling);
  }, [isMac, accessibilityPermissionGranted, setAccessibilityPermissionGranted]);

  useEffect(() => {
    if (micPermissionGranted) reportMicrophone();
  }, [micPermissionGranted]);
  useEffect(() => {
    if (accessibilityPermissionGranted) reportAccessibility(platform);
  }, [platform, accessibilityPermissionGranted]);
  useEffect(() => {
    if (areRequiredPermissionsMet(micPermissionGranted, platform, accessibilityPermissionGranted)) {
      reportAllMet(platform, accessibilityPermissionGranted);
    }
  }, [platform, micPermissionGranted, accessibilityPermissionGranted]);

  return {
    micPermissionGranted,
    accessibilityPermissionGranted,
    micPermissionError,
    pasteToolsInfo,
    isCheckingPasteTools,
    requestMicPermission,
    requestAccessibilityPermission,
    checkPasteToolsAvailability,
    openMicPrivacySettings,
    openSoundInputSettings,
    setMicPermissionGranted,
    setAccessibilityPermissionGranted,
  };
}
