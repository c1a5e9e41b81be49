/*
 * Keeps the microphone grant in the local storage and corrects it from two sources: an attempt to
 * open the microphone, and on macOS the system's answer at mount. A request ends either by setting
 * the grant and calling onGranted, or by recording and showing the error, which leaves an earlier
 * grant alone. Telemetry hangs on the grant itself, so it doesn't matter where it came from.
 */
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { logger } from '../../../base/ui/logger.ts';
import { getPlatform } from '../../../base/ui/platform.ts';
import type { AlertDialog } from '../../../kit/ui/useDialogs.ts';
import { useLocalStorage } from '../../../kit/ui/useLocalStorage.ts';
import { asFlag, describeMicError } from './permissions.ts';
import { reportMicrophone } from './permissionTelemetry.ts';

/** Whether the microphone can be opened, which only opening it tells. */
export function useMicrophonePermission(
  onGranted: () => void,
  showAlertDialog?: (dialog: AlertDialog) => void,
) {
  const { t } = useTranslation();
  const isMac = getPlatform() === 'darwin';
  const [isGranted, setIsGranted] = useLocalStorage('micPermissionGranted', false, asFlag);
  const [error, setError] = useState<string | null>(null);

  function fail(title: 'microphoneUnavailable' | 'microphonePermissionRequired', description: string) {
    setError(description);
    if (showAlertDialog) showAlertDialog({ title: t(`hooks.permissions.titles.${title}`), description });
    else alert(description);
  }

  async function request() {
    // Browsers leave mediaDevices out on insecure pages, and this check stands outside the try,
    // which couldn't explain that case.
    if (!navigator.mediaDevices?.getUserMedia) {
      return fail('microphoneUnavailable', t('hooks.permissions.micUnavailable'));
    }
    setError(null);
    // Only so does macOS ask. Whatever it answers, opening the microphone tells.
    await globalThis.bridge?.requestMicrophoneAccess().catch(() => {});
    try {
      const microphone = await navigator.mediaDevices.getUserMedia({ audio: true });
      // The stream was only a trial. Tracks left running would keep the microphone in use.
      for (const track of microphone.getTracks()) track.stop();
      setIsGranted(true);
      onGranted();
    } catch (error) {
      void logger.error('Microphone permission denied:', { error }, 'permissions');
      fail('microphonePermissionRequired', describeMicError(error, t));
    }
  }

  useEffect(() => {
    // Updates and resets of the system take away what was granted.
    if (!isMac) return;
    // The answer replaces the stored grant in both directions, while a failed question changes
    // nothing.
    globalThis.bridge?.checkMicrophoneAccess().then(
      ({ granted }) => setIsGranted(granted),
      () => {},
    );
  }, [isMac, setIsGranted]);

  useEffect(() => {
    if (isGranted) reportMicrophone();
  }, [isGranted]);

  return {
    micPermissionGranted: isGranted,
    setMicPermissionGranted: setIsGranted,
    micPermissionError: error,
    requestMicPermission: request,
  };
}
