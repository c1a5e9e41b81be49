/*
 * Builds the sync handler around a preferences object its caller owns, and the all-off flags.
 */
import type { Handlers } from '../bridge/channels.ts';
import type { NotificationPreferences, notificationChannels } from './common/notificationChannels.ts';

/**
 * A new object each time, so callers never share one.
 */
export const allOff = (): NotificationPreferences => ({
  notificationsEnabled: false,
  notifyMeetingDetection: false,
  notifyCalendarReminders: false,
  notifyUpdates: false,
});

export const notificationRequests = (
  notificationPrefs: NotificationPreferences,
): Handlers<typeof notificationChannels> => ({
  syncNotificationPreferences(asked: unknown) {
    // Refused input leaves the flags as they were.
    if (typeof asked !== 'object' || !asked) return { success: false, error: 'Invalid preferences' };
    Object.assign(notificationPrefs, allOff());
    return { success: true };
  },
});
