/*
 * Sends three bridge calls that open system settings through one path for failures. An outcome
 * that reports an error is shown with its own text, while a thrown error is logged and shown as a
 * translated text for its kind. Without a dialog function neither is shown.
 */
import { useTranslation } from 'react-i18next';
import { logger } from '../../../base/ui/logger.ts';
import type { Outcome } from '../../../bridge/outcome.ts';
import type { AlertDialog } from '../../../kit/ui/useDialogs.ts';

/**
 * The keys are the kinds accepted below, the values the ends of translation keys: sound leads to
 * settingsErrors.unableToOpenSound.
 */
const FAILURES = {
  microphone: 'unableToOpenMicrophone',
  sound: 'unableToOpenSound',
  accessibility: 'unableToOpenAccessibility',
} as const;

/** Opens the system's own settings where people allow something, or says why it can't. */
export function useSystemSettings(showAlertDialog?: (dialog: AlertDialog) => void) {
  const { t } = useTranslation();

  async function openSystemSettings(kind: keyof typeof FAILURES, open: (() => Promise<Outcome>) | undefined) {
    const tell = (description: string) =>
      showAlertDialog?.({ title: t(`hooks.permissions.settingsTitles.${kind}`), description });
    try {
      // Without a bridge there is no function, the outcome is undefined, and nothing happens. The
      // function is called detached, so it can't rely on this.
      const outcome = await open?.();
      if (outcome && !outcome.success && outcome.error) tell(outcome.error);
    } catch (error) {
      void logger.error(`Failed to open ${kind} settings:`, { error }, 'permissions');
      tell(t(`hooks.permissions.settingsErrors.${FAILURES[kind]}`));
    }
  }

  const { bridge } = globalThis;
  return {
    openMicPrivacySettings: () => openSystemSettings('microphone', bridge?.openMicrophoneSettings),
    openSoundInputSettings: () => openSystemSettings('sound', bridge?.openSoundInputSettings),
    openAccessibilitySettings: () => openSystemSettings('accessibility', bridge?.openAccessibilitySettings),
  };
}
