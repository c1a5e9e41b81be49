import { event, type PageSide, request } from '../../bridge/channels.ts';

/** What the card says that offers to take notes. */
export interface MeetingPrompt {
  detectionId: string;
  source: string;
  key: string;
  title: string;
  body: string;
  event: unknown;
}

export const meetingNotificationChannels = {
  getMeetingNotificationData: request<() => MeetingPrompt | null>('get-meeting-notification-data'),
  /** For a page that was too slow to ask for it. */
  onMeetingNotificationData: event<MeetingPrompt>('meeting-notification-data'),
  meetingNotificationReady: request<() => void>('meeting-notification-ready'),
  /** Whether clicks are for the page's window or for what lies below it. The pointer's moves reach both. */
  setNotificationInteractivity: request<(interactive: boolean) => { success: true }>(
    'set-notification-interactivity',
    1,
  ),
};

declare global {
  interface Bridge extends PageSide<typeof meetingNotificationChannels> {}
}
