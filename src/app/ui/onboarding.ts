import { logger } from '../../base/ui/logger.ts';
import {
  hasCompletedOnboarding,
  LEGACY_ONBOARDING_COMPLETED_KEY,
  ONBOARDING_COMPLETED_KEY,
} from '../../settings/ui/onboardingState.ts';

/** Steps 0 and 1. */
const LAST_ONBOARDING_STEP = 1;

/** Whether the user has yet to be led through what dictation needs. */
export async function shouldShowOnboarding(): Promise<boolean> {
  const completed = hasCompletedOnboarding();
  const legacyCompleted = localStorage.getItem(LEGACY_ONBOARDING_COMPLETED_KEY) === 'true';
  await logger.info(
    completed ? 'Onboarding skipped' : 'Onboarding required',
    {
      key: ONBOARDING_COMPLETED_KEY,
      completed,
      legacyCompleted,
      platform: globalThis.bridge?.getPlatform() ?? 'browser',
      reason: completed ? 'completed' : legacyCompleted ? 'missing-quastel-completion' : 'not-completed',
    },
    'onboarding',
  );
  return !completed;
}

/** Whether onboarding has yet to ask for the permissions, so that a dictation can't work. */
export function isBeforeLastStep(): boolean {
  const step = Number.parseInt(localStorage.getItem('onboardingCurrentStep') ?? '0', 10);
  return Math.min(step, LAST_ONBOARDING_STEP) < LAST_ONBOARDING_STEP;
}
