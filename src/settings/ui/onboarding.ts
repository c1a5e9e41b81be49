import { useState } from 'react';
import { clamp } from '../../base/common/clamp.ts';
import { logger } from '../../base/ui/logger.ts';
import { useLocalStorage } from '../../kit/ui/useLocalStorage.ts';

const ONBOARDING_COMPLETED_KEY = 'quastelOnboardingCompleted';
/** An earlier edition's; having finished that one doesn't count. */
const LEGACY_ONBOARDING_COMPLETED_KEY = 'onboardingCompleted';

/** Steps 0 and 1. */
const LAST_ONBOARDING_STEP = 1;

/** Whether the user has yet to be led through what dictation needs, or has to be again. */
export async function shouldShowOnboarding(): Promise<boolean> {
  const completed = localStorage.getItem(ONBOARDING_COMPLETED_KEY) === 'true';
  const legacyCompleted = localStorage.getItem(LEGACY_ONBOARDING_COMPLETED_KEY) === 'true';
  const platform = globalThis.bridge?.getPlatform() ?? 'browser';
  const { missing, ...permissions } = await checkStartupPermissions(platform);
  if (missing) localStorage.removeItem(ONBOARDING_COMPLETED_KEY);

  const reason = completed ? 'completed' : legacyCompleted ? 'missing-quastel-completion' : 'not-completed';
  const report = {
    key: ONBOARDING_COMPLETED_KEY,
    completed,
    legacyCompleted,
    platform,
    ...permissions,
    reason: missing ?? reason,
  };
  if (completed && missing) {
    await logger.warn('Onboarding required because permissions are missing', report, 'onboarding');
  } else {
    await logger.info(completed ? 'Onboarding skipped' : 'Onboarding required', report, 'onboarding');
  }
  return !completed || missing !== undefined;
}

/** macOS may withdraw at any time what it once allowed. Elsewhere there is nothing to ask. */
async function checkStartupPermissions(platform: string) {
  if (platform !== 'darwin') return { microphone: null, accessibilityGranted: null };
  const ask = <Answer>(question: Promise<Answer>, failure: string) =>
    question.catch(async (error) => {
      await logger.warn(failure, { error }, 'onboarding');
      return null;
    });
  const [microphone, accessibilityGranted] = await Promise.all([
    ask(bridge.checkMicrophoneAccess(), 'Microphone permission check failed'),
    ask(bridge.checkAccessibilityPermission(true), 'Accessibility permission check failed'),
  ]);
  // Without an answer, a recording will tell of the microphone; of a paste that goes nowhere nothing would.
  const paste = accessibilityGranted ? undefined : 'accessibility-missing';
  const missing = microphone?.granted === false ? 'microphone-missing' : paste;
  return { microphone, accessibilityGranted, missing };
}

export const markOnboardingCompleted = (): void => localStorage.setItem(ONBOARDING_COMPLETED_KEY, 'true');

const STEP_KEY = 'onboardingCurrentStep';
const STEP_MIGRATION_KEY = 'onboardingSetupStepRemoved';

const readStep = (text: string): number => clamp(Number.parseInt(text, 10) || 0, 0, LAST_ONBOARDING_STEP);

/** The step that the user has come to, which outlasts the application, and what sets and forgets it. */
export function useOnboardingStep() {
  useState(migrateStep);
  return useLocalStorage(STEP_KEY, 0, { serialize: String, deserialize: readStep });
}

/** There was another first step once. */
function migrateStep(): void {
  if (localStorage.getItem(STEP_MIGRATION_KEY) === '1') return;
  const step = Number.parseInt(localStorage.getItem(STEP_KEY) ?? '', 10);
  if (step > 0) localStorage.setItem(STEP_KEY, String(step - 1));
  localStorage.setItem(STEP_MIGRATION_KEY, '1');
}

/** Whether onboarding has yet to ask for the permissions, so that a dictation can't work. */
export function isBeforeLastStep(): boolean {
  const step = Number.parseInt(localStorage.getItem(STEP_KEY) ?? '0', 10);
  return Math.min(step, LAST_ONBOARDING_STEP) < LAST_ONBOARDING_STEP;
}
