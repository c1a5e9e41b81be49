import { event, type PageSide, request } from '../../bridge/channels.ts';
import type { Failure, Outcome } from '../../bridge/outcome.ts';
import type { CalendarEvent, Contact, GoogleCalendar } from '../../storage/common/calendar.ts';

export interface GoogleCalendarAccount {
  email: string;
}

export interface CalendarConnectionStatus {
  connected: boolean;
  /** Missing when nobody can tell. */
  accounts?: GoogleCalendarAccount[];
  /** Of the account that was connected first. */
  email: string | null;
}

export const calendarChannels = {
  /** Answers when the person has signed in with the browser, or after two minutes. */
  gcalStartOAuth: request<() => { success: true; email: string } | Failure>('gcal-start-oauth'),
  /** All accounts, with everything that came from them but the contacts. */
  gcalDisconnect: request<() => Outcome>('gcal-disconnect'),
  gcalGetConnectionStatus: request<() => CalendarConnectionStatus>('gcal-get-connection-status'),
  gcalGetCalendars: request<() => { success: boolean; calendars: GoogleCalendar[] }>('gcal-get-calendars'),
  gcalSetCalendarSelection: request<(calendarId: string, isSelected: boolean) => Outcome>(
    'gcal-set-calendar-selection',
    2,
  ),
  /** Whether only the calendar that bears an account's name is followed, or all of them. */
  gcalSetPrimaryOnly: request<(value: boolean) => Outcome>('gcal-set-primary-only', 1),
  gcalSyncEvents: request<() => Outcome>('gcal-sync-events'),
  /** Those under way, and those that begin within the window; without one, within a day. */
  gcalGetUpcomingEvents: request<(windowMinutes?: number) => { success: boolean; events: CalendarEvent[] }>(
    'gcal-get-upcoming-events',
    1,
  ),
  gcalGetEvent: request<(eventId: string) => { success: boolean; event: CalendarEvent | null }>(
    'gcal-get-event',
    1,
  ),
  onGcalMeetingStarting: event<{ event: CalendarEvent }>('gcal-meeting-starting'),
  onGcalMeetingEnded: event<{ event: CalendarEvent }>('gcal-meeting-ended'),
  /** The person clicked on the notification of a meeting that begins. */
  onGcalStartRecording: event<{ event: CalendarEvent }>('gcal-start-recording'),
  onGcalConnectionChanged: event<{ accounts: GoogleCalendarAccount[] }>('gcal-connection-changed'),
  onGcalEventsSynced: event<Record<string, never>>('gcal-events-synced'),

  searchContacts: request<(query?: string) => { success: boolean; contacts: Contact[] }>(
    'search-contacts',
    1,
  ),
  upsertContact: request<(contact: { email: string; displayName?: string | null }) => { success: boolean }>(
    'upsert-contact',
    1,
  ),
  /** By which services for pictures of people know an address. */
  getMD5Hash: request<(text: string) => string>('get-md5-hash', 1),
};

declare global {
  interface Bridge extends PageSide<typeof calendarChannels> {}
}
