/*
 * Runs onboarding in two steps, permissions at 0 and the speech model at 1. Effects move between
 * them: granted permissions lead on, missing ones lead back. Step 1 also starts a stopped engine
 * and sees to a default hotkey. The model card's ready action calls finish, which registers the
 * hotkey once more and, if that works, stores it, marks onboarding as completed and calls
 * onComplete. The key passes between these parts through the settings store.
 */
import { useEffect, useEffectEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { logger } from '../../base/ui/logger.ts';
import { getPlatform } from '../../base/ui/platform.ts';
import { getDefaultHotkey } from '../../hotkeys/ui/hotkeys.ts';
import { useHotkeyRegistration } from '../../hotkeys/ui/useHotkeyRegistration.ts';
import { AlertDialogBox } from '../../kit/ui/DialogBoxes.tsx';
import { useDialogs } from '../../kit/ui/useDialogs.ts';
import type { CorvenaSidecar } from '../../speech/ui/useCorvenaSidecarStatus.ts';
import { useKeptPage } from '../../windows/ui/useKeptPage.ts';
import { setAgentName } from './agentName.ts';
import { markOnboardingCompleted, useOnboardingStep } from './onboarding.ts';
import { PanelWindow } from './PanelWindow.tsx';
import { PermissionsSection } from './permissions/PermissionsSection.tsx';
import { areRequiredPermissionsMet } from './permissions/permissions.ts';
import { usePermissions } from './permissions/usePermissions.ts';
import { useSettings } from './SettingsProvider.tsx';
import { useSettingsStore } from './settingsStore.ts';
import { CorvenaModelStatusCard } from './speechModel/CorvenaModelStatusCard.tsx';

interface OnboardingFlowProps {
  engine: CorvenaSidecar;
  /**
   * Called last, once the key is stored and onboarding is marked as completed.
   */
  onComplete: () => void;
}

/** Leads a new user through what dictation needs. Each step ends by itself but the last. */
export function OnboardingFlow({ engine, onComplete }: OnboardingFlowProps) {
  useKeptPage();
  const { t } = useTranslation();
  const { dictationKey, setDictationKey } = useSettings();
  const { alertDialog, showAlertDialog, hideAlertDialog } = useDialogs();
  const permissions = usePermissions(showAlertDialog);
  const { micPermissionGranted, accessibilityPermissionGranted } = permissions;
  const isAllowed = areRequiredPermissionsMet(
    micPermissionGranted,
    getPlatform(),
    accessibilityPermissionGranted,
  );
  const [step, setStep, forgetStep] = useOnboardingStep();
  // Step 0 with the permissions goes to 1, and step 1 without them goes back to 0 with a warning.
  // The other two cases change nothing, so the effect comes to rest after one move.
  useEffect(() => {
    if (step === 0 && isAllowed) setStep(1);
    if (step === 0 || isAllowed) return;
    void logger.warn(
      'Resetting onboarding to permissions step because permissions are missing',
      { step, micPermissionGranted, accessibilityPermissionGranted },
      'onboarding',
    );
    setStep(0);
  }, [step, setStep, isAllowed, micPermissionGranted, accessibilityPermissionGranted]);

  const { status, restart } = engine;
  // The effect depends on this flag rather than on the status object, so a fresh object with the
  // same health doesn't restart the engine again. An engine that recovers and stops once more does
  // get another restart.
  const isStopped = status?.available && status.healthStatus === 'stopped';
  useEffect(() => {
    if (step === 1 && isStopped) void restart();
  }, [step, isStopped, restart]);

  useDefaultHotkey(step === 1);

  // Tells whether finish may go on. Only an explicit success of false is a refusal, so without a
  // bridge the answer is undefined and counts as true. A refusal shows the bridge's own message if
  // it has one; a thrown error is logged and shows the general text.
  async function registerHotkey(hotkey: string): Promise<boolean> {
    const title = t('onboarding.hotkey.couldNotRegisterTitle');
    const description = t('onboarding.hotkey.couldNotRegisterDescription');
    try {
      const answer = await globalThis.bridge?.updateHotkey(hotkey);
      if (answer?.success !== false) return true;
      showAlertDialog({ title, description: answer.message || description });
    } catch (error) {
      void logger.error('Failed to register onboarding hotkey', { error }, 'onboarding');
      showAlertDialog({ title, description });
    }
    return false;
  }

  async function finish() {
    // A key that is already in the settings, by registration or by the fallback event, goes first.
    // An empty one gives way to the default.
    const hotkey = dictationKey || getDefaultHotkey();
    // Nothing has been stored yet, so after a refusal the user is still at this step and can press
    // again.
    if (!(await registerHotkey(hotkey))) return;
    setDictationKey(hotkey);
    setAgentName('Vorlen');
    markOnboardingCompleted();
    const { bridge } = globalThis;
    // A failure of either bridge call doesn't keep the user in onboarding. The first isn't waited
    // for and its error is dropped; the second is awaited and its error logged.
    bridge?.markBundleMigrated().catch(() => {});
    await bridge
      ?.saveRuntimeConfigToEnv()
      .catch((error) => logger.error('Failed to persist runtime config', { error }, 'onboarding'));
    forgetStep();
    onComplete();
  }

  // The step is part of the view name, so a change of step makes PanelWindow fit the window anew
  // and move the focus to the new heading.
  return (
    <PanelWindow className="zovudude-permissions-window" view={`onboarding ${step}`}>
      {step === 0 ? (
        <PermissionsSection permissions={permissions} variant="zovudude" />
      ) : (
        <CorvenaModelStatusCard {...engine} showReadyAction onReadyAction={finish} />
      )}
      <AlertDialogBox {...alertDialog} onOpenChange={hideAlertDialog} onOk={() => {}} />
    </PanelWindow>
  );
}

/** Registers a hotkey that this machine can have, unless there is one. */
function useDefaultHotkey(isWanted: boolean) {
  const { setDictationKey } = useSettings();
  const { registerHotkey } = useHotkeyRegistration({ onSuccess: setDictationKey });
  // An effect event sees the latest functions without being a dependency. The effect below thus
  // runs when isWanted changes, not whenever registerHotkey is a new function.
  const register = useEffectEvent(async () => {
    const stored = localStorage.getItem('dictationKey');
    // A stored key is only put back into the settings here; finish registers it. One of nothing
    // but spaces counts as none.
    if (stored?.trim()) return setDictationKey(stored);
    try {
      // The bridge is asked first which default this machine can have. The built-in default steps
      // in when there is no bridge or the answer is empty.
      await registerHotkey((await globalThis.bridge?.getEffectiveDefaultHotkey()) || getDefaultHotkey());
    } catch (error) {
      void logger.error('Failed to auto-register default hotkey', { error }, 'onboarding');
    }
  });
  useEffect(() => {
    if (isWanted) void register();
  }, [isWanted]);

  // The machine may have given the default to another program.
  useEffect(
    () =>
      globalThis.bridge?.onHotkeyFallbackUsed(({ fallback }) =>
        useSettingsStore.setState({ dictationKey: fallback }),
      ),
    [],
  );
}
