/*
 * Joins the microphone, paste and settings hooks into one flat object, and reports once their
 * grants together are enough for dictation. The order matters: the paste hook needs a function
 * from the settings hook, and the microphone's callback reads the tool report of the paste hook.
 */
import { useEffect } from 'react';
import { getPlatform } from '../../../base/ui/platform.ts';
import type { AlertDialog } from '../../../kit/ui/useDialogs.ts';
import { areRequiredPermissionsMet } from './permissions.ts';
import { reportAllMet } from './permissionTelemetry.ts';
import { useMicrophonePermission } from './useMicrophonePermission.ts';
import { usePastePermission } from './usePastePermission.ts';
import { useSystemSettings } from './useSystemSettings.ts';

export type UsePermissionsReturn = ReturnType<typeof usePermissions>;

/** What the system lets dictation do, and how to ask it for more. */
export function usePermissions(showAlertDialog?: (dialog: AlertDialog) => void) {
  const platform = getPlatform();
  // Taken out of the rest, so callers don't receive it; they reach these settings through
  // requestAccessibilityPermission.
  const { openAccessibilitySettings, ...settings } = useSystemSettings(showAlertDialog);
  const paste = usePastePermission(openAccessibilitySettings);
  const microphone = useMicrophonePermission(() => {
    // Dictation works without it, too: then texts wait on the clipboard.
    if (platform === 'linux' && paste.pasteToolsInfo?.requiresPermission) {
      // Nobody waits for this prompt, and its failure is swallowed, so the microphone's grant
      // stands either way.
      globalThis.bridge?.promptAccessibilityPermission().catch(() => {});
    }
  }, showAlertDialog);

  const { micPermissionGranted } = microphone;
  const { accessibilityPermissionGranted } = paste;
  useEffect(() => {
    if (areRequiredPermissionsMet(micPermissionGranted, platform, accessibilityPermissionGranted)) {
      reportAllMet(platform, accessibilityPermissionGranted);
    }
  }, [platform, micPermissionGranted, accessibilityPermissionGranted]);

  return { ...microphone, ...paste, ...settings };
}
