/*
 * Shows either the onboarding or the control panel, with the toaster beside both. The module waits
 * for its first answers before it finishes loading, so the component can start from them as plain
 * values.
 */
import { useEffect, useState } from 'react';
import { followHotkeyStatus } from '../../hotkeys/ui/useHotkeyStatus.ts';
import { ControlPanel } from '../../settings/ui/ControlPanel.tsx';
import { OnboardingFlow } from '../../settings/ui/OnboardingFlow.tsx';
import { shouldShowOnboarding } from '../../settings/ui/onboarding.ts';
import { useCorvenaSidecarStatus } from '../../speech/ui/useCorvenaSidecarStatus.ts';
import { syncService } from '../../storage/ui/syncService.ts';
import { AppToaster } from './AppToaster.tsx';

/** Known before the first frame, so that no view shows up only to go away again. */
const [isOnboardingDue, engineStatus] = await Promise.all([
  shouldShowOnboarding(),
  globalThis.bridge?.getCorvenaSidecarStatus().catch(() => null),
  followHotkeyStatus().catch(() => {}),
]);

export default function ControlPanelWindow() {
  const engine = useCorvenaSidecarStatus(engineStatus);
  // The awaited answer is only the starting value; from then on onComplete switches the view.
  const [isOnboarding, setIsOnboarding] = useState(isOnboardingDue);
  // Syncs once onboarding is out of the way: at mount if it wasn't due, otherwise right after
  // completion.
  useEffect(() => {
    if (!isOnboarding) syncService.syncAll().catch(console.error);
  }, [isOnboarding]);
  return (
    <>
      {isOnboarding ? (
        <OnboardingFlow engine={engine} onComplete={() => setIsOnboarding(false)} />
      ) : (
        <ControlPanel engine={engine} />
      )}
      <AppToaster />
    </>
  );
}
