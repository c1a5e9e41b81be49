/*
 * Answers the windows' calendar requests. Sign-in, syncing and choices of what to follow go to the
 * manager, while plain reads and contacts go straight to the calendar records. Failures become
 * answers through orElse, which gives a fixed fallback, or through outcomeOf, whose answer carries
 * the error; the sign-in does the same by hand.
 */
import { createHash } from 'node:crypto';
import { debugLogger } from '../../base/debugLogger.ts';
import type { Handlers } from '../../bridge/channels.ts';
import { outcomeOf } from '../../bridge/outcome.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import type { calendarChannels } from '../common/calendarChannels.ts';
import type { GoogleCalendarManager } from './googleCalendarManager.ts';

/** The answer of a request, or that of its failure, which the log already knows. */
function orElse<T, F>(answer: () => T, failed: F): T | F {
  try {
    // Only what is thrown at once is caught here. A promise that fails later would pass through,
    // so the answer has to be synchronous.
    return answer();
  } catch {
    return failed;
  }
}

export const calendarRequests = (
  manager: GoogleCalendarManager,
  { calendar }: Pick<DatabaseManager, 'calendar'>,
): Handlers<typeof calendarChannels> => ({
  async gcalStartOAuth() {
    try {
      // The await keeps a failed sign-in inside this try; a bare return would hand the rejection
      // on to the caller.
      return await manager.startOAuth();
    } catch (error) {
      debugLogger.error('Google Calendar OAuth failed', { error }, 'calendar');
      return { success: false, error: (error as Error).message };
    }
  },
  async gcalDisconnect() {
    // Without an email the manager drops all accounts and the copied calendar data.
    const outcome = await outcomeOf(async () => manager.disconnect());
    if (!outcome.success)
      debugLogger.error('Google Calendar disconnect failed', { error: outcome.error }, 'calendar');
    return outcome;
  },
  gcalGetConnectionStatus: () =>
    orElse(() => manager.getConnectionStatus(), { connected: false, email: null }),
  gcalGetCalendars: () =>
    orElse(() => ({ success: true, calendars: calendar.getGoogleCalendars() }), {
      success: false,
      calendars: [],
    }),
  gcalSetCalendarSelection: (calendarId, isSelected) =>
    outcomeOf(() => manager.setCalendarSelection(calendarId, isSelected)),
  gcalSetPrimaryOnly: (value) => outcomeOf(() => manager.setPrimaryOnly(value)),
  gcalSyncEvents: () => outcomeOf(() => manager.syncEvents()),
  gcalGetUpcomingEvents: (windowMinutes) =>
    orElse(() => ({ success: true, events: calendar.getUpcomingEvents(windowMinutes) }), {
      success: false,
      events: [],
    }),
  gcalGetEvent: (eventId) => ({ success: true, event: calendar.getCalendarEventById(eventId) }),
  searchContacts: (query) =>
    orElse(() => ({ success: true, contacts: calendar.searchContacts(query) }), {
      success: false,
      contacts: [],
    }),
  upsertContact: (contact) => orElse(() => calendar.upsertContacts([contact]), { success: false }),
  getMD5Hash: (text) => createHash('md5').update(text.toLowerCase().trim()).digest('hex'),
});
