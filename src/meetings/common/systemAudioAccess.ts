/** How a system lets programs hear what the machine plays. */
export type SystemAudioMode = 'native' | 'loopback' | 'portal' | 'unsupported';

/** Who does it: a program of ours (`native`, `portal-helper`), the page itself, or nobody. */
export type SystemAudioStrategy = 'native' | 'loopback' | 'browser-portal' | 'portal-helper' | 'unsupported';

export interface SystemAudioAccessResult {
  /** A capture can start without asking anybody. */
  granted: boolean;
  status: 'granted' | 'denied' | 'not-determined' | 'restricted' | 'unknown' | 'unsupported';
  mode: SystemAudioMode;
  strategy: SystemAudioStrategy;
  /** It can be granted ahead of time, instead of at each meeting. */
  supportsOnboardingGrant: boolean;
  /** Somebody will be asked when a capture starts. */
  requiresRuntimeSharePrompt: boolean;
  // Only Linux has what follows.
  supportsPersistentGrant: boolean;
  supportsPersistentPortalGrant: boolean;
  supportsNativeCapture: boolean;
  restoreTokenAvailable: boolean;
  portalVersion: number | null;
  error?: string;
}

export const DEFAULT_SYSTEM_AUDIO_ACCESS: SystemAudioAccessResult = {
  granted: false,
  status: 'unsupported',
  mode: 'unsupported',
  strategy: 'unsupported',
  supportsOnboardingGrant: false,
  requiresRuntimeSharePrompt: false,
  supportsPersistentGrant: false,
  supportsPersistentPortalGrant: false,
  supportsNativeCapture: false,
  restoreTokenAvailable: false,
  portalVersion: null,
};

/** Windows lets every page hear it. */
export const LOOPBACK_ACCESS: SystemAudioAccessResult = {
  ...DEFAULT_SYSTEM_AUDIO_ACCESS,
  granted: true,
  status: 'granted',
  mode: 'loopback',
  strategy: 'loopback',
};
