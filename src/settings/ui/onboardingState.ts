export const ONBOARDING_COMPLETED_KEY = 'quastelOnboardingCompleted';
/** An earlier edition's; having finished that one doesn't count. */
export const LEGACY_ONBOARDING_COMPLETED_KEY = 'onboardingCompleted';

export const hasCompletedOnboarding = (): boolean =>
  localStorage.getItem(ONBOARDING_COMPLETED_KEY) === 'true';
export const resetOnboardingCompletion = (): void => localStorage.removeItem(ONBOARDING_COMPLETED_KEY);
