import { notificationChannels } from './common/notificationChannels.ts';
import { allOff, notificationRequests } from './notificationRequests.ts';

/** Notices that a meeting is going on, hears it, and knows which one it may be. */
export function createMeetings() {
  const notificationPrefs = allOff();
  return {
    notificationPrefs,
    channels: { ...notificationChannels },
    requests: { ...notificationRequests(notificationPrefs) },
  };
}
