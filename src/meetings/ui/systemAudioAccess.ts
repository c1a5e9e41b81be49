import { getCachedPlatform } from '../../base/ui/platform.ts';
import {
  DEFAULT_SYSTEM_AUDIO_ACCESS,
  LOOPBACK_ACCESS,
  type SystemAudioAccessResult,
  type SystemAudioStrategy,
} from '../common/systemAudioAccess.ts';

/** Those in which the page itself captures. */
export type RendererSystemAudioStrategy = Extract<SystemAudioStrategy, 'loopback' | 'browser-portal'>;

/** What holds as long as the main process hasn't answered. */
export function getFallbackSystemAudioAccess(platform = getCachedPlatform()): SystemAudioAccessResult {
  if (platform === 'win32') return LOOPBACK_ACCESS;
  if (platform !== 'linux') return DEFAULT_SYSTEM_AUDIO_ACCESS;
  return {
    ...DEFAULT_SYSTEM_AUDIO_ACCESS,
    status: 'unknown',
    mode: 'portal',
    strategy: 'browser-portal',
    requiresRuntimeSharePrompt: true,
  };
}

/** Whether the application can ask for access ahead of time. */
export const canManageSystemAudioInApp = ({
  mode,
  supportsOnboardingGrant,
}: Pick<SystemAudioAccessResult, 'mode' | 'supportsOnboardingGrant'>): boolean =>
  mode === 'native' || (mode === 'portal' && supportsOnboardingGrant);

export const isRendererSystemAudioStrategy = (
  strategy?: SystemAudioStrategy | null,
): strategy is RendererSystemAudioStrategy => strategy === 'loopback' || strategy === 'browser-portal';

export const getDisplayCaptureModeForStrategy = (strategy: RendererSystemAudioStrategy) =>
  strategy === 'loopback' ? 'loopback' : 'portal';
