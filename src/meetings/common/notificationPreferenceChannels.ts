import { type PageSide, request } from '../../bridge/channels.ts';
import type { Outcome } from '../../bridge/outcome.ts';

/** Of what people are told without having asked. */
export interface NotificationPreferences {
  notificationsEnabled: boolean;
  notifyMeetingDetection: boolean;
  notifyCalendarReminders: boolean;
  notifyUpdates: boolean;
}

export const notificationPreferenceChannels = {
  /** This edition keeps all of them off, whatever a page asks for. */
  syncNotificationPreferences: request<(preferences: NotificationPreferences) => Outcome>(
    'sync-notification-preferences',
    1,
  ),
};

declare global {
  interface Bridge extends PageSide<typeof notificationPreferenceChannels> {}
}
