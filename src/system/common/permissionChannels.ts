import { type PageSide, request } from '../../bridge/channels.ts';
import type { Outcome } from '../../bridge/outcome.ts';

/** What the system lets the application do, and where people change that. */
export const permissionChannels = {
  requestMicrophoneAccess: request<() => { granted: boolean; status?: string }>('request-microphone-access'),
  checkMicrophoneAccess: request<() => { granted: boolean; status: string }>('check-microphone-access'),
  /** Only on macOS; elsewhere it fails. */
  checkAccessibilityTrusted: request<() => boolean>('check-accessibility-trusted'),
  openMicrophoneSettings: request<() => Outcome>('open-microphone-settings'),
  openSoundInputSettings: request<() => Outcome>('open-sound-input-settings'),
  openAccessibilitySettings: request<() => Outcome>('open-accessibility-settings'),
  openSystemAudioSettings: request<() => Outcome>('open-system-audio-settings'),
};

declare global {
  interface Bridge extends PageSide<typeof permissionChannels> {}
}
