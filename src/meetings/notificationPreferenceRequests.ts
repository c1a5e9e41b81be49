/*
 * Makes a set of notification flags that are all off, and the handler that syncs such a set.
 */
import type { Handlers } from '../bridge/channels.ts';
import type {
  NotificationPreferences,
  notificationPreferenceChannels,
} from './common/notificationPreferenceChannels.ts';

export const allOff = (): NotificationPreferences => ({
  notificationsEnabled: false,
  notifyMeetingDetection: false,
  notifyCalendarReminders: false,
  notifyUpdates: false,
});

export const notificationPreferenceRequests = (
  notificationPrefs: NotificationPreferences,
): Handlers<typeof notificationPreferenceChannels> => ({
  syncNotificationPreferences(asked: unknown) {
    // `typeof null` is 'object', so null needs the second test.
    if (typeof asked !== 'object' || !asked) return { success: false, error: 'Invalid preferences' };
    // Changed in place, so whoever holds this object sees it.
    Object.assign(notificationPrefs, allOff());
    return { success: true };
  },
});
