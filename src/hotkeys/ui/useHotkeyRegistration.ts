/*
 * Checks a hotkey, hands it to the function that registers it and turns the answer into an alert,
 * a callback and a boolean. Blank and invalid hotkeys are turned down before anything is sent.
 * Failures of each kind go through one helper, which also keeps the message in `lastError`; a
 * success tells `onSuccess`. A call made while another is under way gets `false` and changes
 * nothing.
 */
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { getPlatform } from '../../base/ui/platform.ts';
import { formatHotkeyLabel, type Hotkey } from './hotkeys.ts';
import { validateHotkey } from './hotkeyValidator.ts';

export interface UseHotkeyRegistrationOptions {
  onSuccess?: (hotkey: string) => void;
  onError?: (message: string, hotkey: Hotkey) => void;
  showSuccessToast?: boolean;
  showErrorToast?: boolean;
  /** Without it no outcome is shown. */
  showAlert?: (alert: { title: string; description: string }) => void;
  /** In place of the bridge's `updateHotkey`. */
  registerFn?: (hotkey: string) => Promise<{ success: boolean; message?: string }>;
}

const TEXTS = 'hooks.hotkeyRegistration';

/** Has the main process register a hotkey, one at a time, and tells what came of it. */
export function useHotkeyRegistration({
  onSuccess,
  onError,
  showSuccessToast = true,
  showErrorToast = true,
  showAlert,
  registerFn = globalThis.bridge?.updateHotkey,
}: UseHotkeyRegistrationOptions = {}) {
  const { t } = useTranslation();
  const [isRegistering, setIsRegistering] = useState(false);
  const [lastError, setLastError] = useState<string | null>(null);
  // A ref, since it changes at once: two calls before the next render would both still see
  // `isRegistering` as false.
  const isInFlight = useRef(false);

  async function registerHotkey(hotkey: Hotkey): Promise<boolean> {
    if (isInFlight.current) return false;
    // Returns false so that callers can end with `return fail(...)`. `lastError` and `onError` get
    // the message even when the alert is switched off.
    const fail = (title: 'invalidHotkey' | 'notRegistered' | 'error', message: string) => {
      setLastError(message);
      if (showErrorToast) showAlert?.({ title: t(`${TEXTS}.titles.${title}`), description: message });
      onError?.(message, hotkey);
      return false;
    };
    if (!hotkey?.trim()) return fail('invalidHotkey', t(`${TEXTS}.errors.enterValidHotkey`));
    const { valid, error } = validateHotkey(hotkey, getPlatform());
    if (!valid) return fail('invalidHotkey', error);
    // With neither a given function nor a bridge, a valid hotkey is accepted on the spot, without
    // an alert.
    if (!registerFn) {
      onSuccess?.(hotkey);
      return true;
    }

    isInFlight.current = true;
    setIsRegistering(true);
    setLastError(null);
    try {
      const answer = await registerFn(hotkey);
      // No answer counts as a refusal, and an empty message gives way to the general text.
      if (!answer?.success) {
        return fail('notRegistered', answer?.message || t(`${TEXTS}.errors.couldNotRegister`));
      }
      if (showSuccessToast) {
        const description = t(`${TEXTS}.messages.nowUsing`, { hotkey: formatHotkeyLabel(hotkey) });
        showAlert?.({ title: t(`${TEXTS}.titles.saved`), description });
      }
      onSuccess?.(hotkey);
      return true;
    } catch (error) {
      return fail('error', error instanceof Error ? error.message : t(`${TEXTS}.errors.failedToRegister`));
    } finally {
      // Runs after the returns above too; without it one failure would block all later calls.
      isInFlight.current = false;
      setIsRegistering(false);
    }
  }

  return { registerHotkey, isRegistering, lastError, clearError: () => setLastError(null) };
}
