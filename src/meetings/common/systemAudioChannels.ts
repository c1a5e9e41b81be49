import { type PageSide, request } from '../../bridge/channels.ts';
import type { SystemAudioAccessResult } from './systemAudioAccess.ts';

/** Whether and how a meeting's other side can be heard on this machine. */
export const systemAudioChannels = {
  checkSystemAudioAccess: request<() => SystemAudioAccessResult>('check-system-audio-access'),
  /** May ask the person, and then takes as long as they do. */
  requestSystemAudioAccess: request<() => SystemAudioAccessResult>('request-system-audio-access'),
};

declare global {
  interface Bridge extends PageSide<typeof systemAudioChannels> {}
}
