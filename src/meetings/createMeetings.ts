import type { Shell } from '../shell/contract.ts';
import { notificationChannels } from './common/notificationChannels.ts';
import { allOff, notificationRequests } from './notificationRequests.ts';
import { createSystemAudio } from './systemAudio/createSystemAudio.ts';

/** Notices that a meeting is going on, hears it, and knows which one it may be. */
export function createMeetings(shell: Shell) {
  const notificationPrefs = allOff();
  const systemAudio = createSystemAudio(shell);
  return {
    notificationPrefs,
    systemAudio,
    channels: { ...notificationChannels, ...systemAudio.channels },
    requests: { ...notificationRequests(notificationPrefs), ...systemAudio.requests },
    stop: () => systemAudio.stop(),
  };
}
