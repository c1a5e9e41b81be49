/*
 * Remembers in localStorage that the introduction to notes is done, and tells whether a cleanup
 * model is switched on and chosen. The flag is read at the first render; complete stores it, marks
 * the upload setup as done too, and updates the state.
 */
import { useState } from 'react';
import { useSettingsStore } from '../../settings/ui/settingsStore.ts';

/** Whether people have been shown what notes are for. */
export function useNotesOnboarding() {
  const [isComplete, setIsComplete] = useState(
    () => localStorage.getItem('notesOnboardingComplete') === 'true',
  );
  const isLLMConfigured = useSettingsStore(
    ({ useCleanupModel, cleanupModel }) => useCleanupModel && cleanupModel !== '',
  );
  return {
    isComplete,
    isLLMConfigured,
    complete() {
      localStorage.setItem('notesOnboardingComplete', 'true');
      localStorage.setItem('uploadSetupComplete', 'true');
      setIsComplete(true);
    },
  };
}
