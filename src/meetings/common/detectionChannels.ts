import { event, type PageSide, request } from '../../bridge/channels.ts';
import type { Outcome } from '../../bridge/outcome.ts';
import type { CalendarEvent } from '../../storage/common/calendar.ts';

export interface MeetingDetectionPreferences {
  /** Know which meeting programs run. */
  processDetection: boolean;
  /** Notice that another program has been using the microphone for a while. */
  audioDetection: boolean;
}

export interface SustainedAudio {
  durationMs: number;
  /** Milliseconds since 1970. */
  detectedAt: number;
}

export interface MeetingDetection {
  detectionId: string;
  source: 'audio';
  data: SustainedAudio;
  /** Of the calendar, if one is about to start. */
  imminentEvent: CalendarEvent | null;
}

export const detectionChannels = {
  meetingDetectionGetPreferences: request<() => { success: true; preferences: MeetingDetectionPreferences }>(
    'meeting-detection-get-preferences',
  ),
  /** Also starts the detection: it waits for the first window to tell what its user prefers. */
  meetingDetectionSetPreferences: request<(preferences?: Partial<MeetingDetectionPreferences>) => Outcome>(
    'meeting-detection-set-preferences',
    1,
  ),
  onMeetingDetected: event<MeetingDetection>('meeting-detected'),
  meetingNotificationRespond: request<(detectionId: string, action: 'start' | 'dismiss') => Outcome>(
    'meeting-notification-respond',
    2,
  ),
  /** Takes notes of a meeting in the calendar. */
  joinCalendarMeeting: request<(eventId: string) => Outcome>('join-calendar-meeting', 1),
};

declare global {
  interface Bridge extends PageSide<typeof detectionChannels> {}
}
