/*
 * Stores the calendars of the connected accounts, their events, and the contacts met through them.
 * A listing refreshes what Google knows of a calendar but leaves the selection and the sync token,
 * which are kept only here. Events, in contrast, are replaced as whole rows. Times are stored as
 * the text that came in and turned into instants inside the queries. Contacts and the lookup of
 * notes run outside the 'gcal' scope that the rest shares.
 */
import { SUCCESS } from '../bridge/outcome.ts';
import type { CalendarEvent, Contact, GoogleCalendar } from './common/calendar.ts';
import type { NoteItem } from './common/noteChannels.ts';
import type { Database } from './database.ts';

/** A calendar as Google lists it. */
export interface CalendarEntry {
  id: string;
  summary: string;
  description?: string | null;
  background_color?: string | null;
  /**
   * Left out, it is stored as 0, also for a calendar that was primary before.
   */
  is_primary?: boolean | 0 | 1;
}

/**
 * Only the identity and the two times are required; upsertCalendarEvents fills in the rest.
 * synced_at is left out because that insert never sets it.
 */
export type EventEntry = Pick<CalendarEvent, 'id' | 'calendar_id' | 'start_time' | 'end_time'> &
  Partial<Omit<CalendarEvent, 'is_all_day' | 'synced_at'>> & { is_all_day?: boolean | 0 | 1 };

/** What the connected calendars hold, and whom the person meets. */
export function calendarRecords(database: Database) {
  const { run, transact } = database.withScope('gcal');
  /** Instants are compared, not texts: those may carry different offsets. */
  const getEventsUntil = (minutesFromNow: number, failure: string) =>
    run(
      failure,
      (sql) =>
        sql.all`SELECT * FROM calendar_events
          WHERE is_all_day = 0 AND status = 'confirmed' AND datetime(end_time) > datetime('now')
            AND datetime(start_time) <= datetime('now', ${`${minutesFromNow} minutes`})
          ORDER BY datetime(start_time)` as unknown as CalendarEvent[],
    );

  // A least value of 0 lets both states pass, 1 only the selected. Without an account the first
  // half of the OR is true and the filter falls away; undefined becomes null through the default.
  // Ordering by rowid keeps the calendars in the order in which they were first saved.
  const getCalendars = (failure: string, leastSelected: 0 | 1, accountEmail: string | null = null) =>
    run(
      failure,
      (sql) =>
        sql.all`SELECT * FROM google_calendars
          WHERE is_selected >= ${leastSelected} AND (${accountEmail} IS NULL OR account_email = ${accountEmail})
          ORDER BY rowid` as unknown as GoogleCalendar[],
    );

  return {
    /** Those that are known keep their selection, and their place in the next fetch. */
    saveGoogleCalendars: (calendars: CalendarEntry[], accountEmail: string | null = null) =>
      run('Error saving Google calendars', (sql) => {
        for (const { id, summary, description = null, background_color = null, is_primary } of calendars) {
          // is_selected and sync_token are missing from the update on purpose: replacing the row
          // would reset both. account_email does change, so a calendar that two accounts share has
          // one row and belongs to the one that listed it last.
          sql.run`INSERT INTO google_calendars
                (id, summary, description, background_color, account_email, is_primary)
              VALUES (${id}, ${summary}, ${description}, ${background_color}, ${accountEmail}, ${is_primary ? 1 : 0})
              ON CONFLICT (id) DO UPDATE SET summary = excluded.summary, description = excluded.description,
                background_color = excluded.background_color, account_email = excluded.account_email,
                is_primary = excluded.is_primary`;
        }
        return SUCCESS;
      }),

    applyPrimaryOnlyToSelection: (primaryOnly: boolean) =>
      run('Error applying primary-only selection', (sql) => {
        // With primaryOnly each calendar's selection becomes its is_primary; without it all are
        // selected. Either way choices made one by one are overwritten.
        sql.run`UPDATE google_calendars SET is_selected = iif(${primaryOnly ? 1 : 0}, is_primary, 1)`;
        return SUCCESS;
      }),

    getGoogleCalendars: (accountEmail?: string | null) =>
      getCalendars('Error getting Google calendars', 0, accountEmail),

    getSelectedCalendars: (accountEmail?: string | null) =>
      getCalendars('Error getting selected calendars', 1, accountEmail),

    updateCalendarSelection: (calendarId: string, isSelected: boolean) =>
      run('Error updating calendar selection', (sql) => {
        // Changes the flag alone. The events of a deselected calendar stay until
        // removeEventsFromDeselectedCalendars runs.
        sql.run`UPDATE google_calendars SET is_selected = ${isSelected ? 1 : 0} WHERE id = ${calendarId}`;
        return SUCCESS;
      }),

    updateCalendarSyncToken: (calendarId: string, syncToken: string | null) =>
      run('Error updating sync token', (sql) => {
        sql.run`UPDATE google_calendars SET sync_token = ${syncToken} WHERE id = ${calendarId}`;
        return SUCCESS;
      }),

    upsertCalendarEvents: (events: EventEntry[]) =>
      transact('Error upserting calendar events', (sql) => {
        for (const event of events) {
          // A known id has its whole row replaced, so each entry must be complete: a link missing
          // from the new entry is gone afterwards, and a missing status becomes 'confirmed'. The
          // latter matters because getEventsUntil shows confirmed events only.
          sql.run`INSERT OR REPLACE INTO calendar_events
                (id, calendar_id, summary, start_time, end_time, is_all_day, status, hangout_link, conference_data,
                  organizer_email, attendees_count, attendees)
              VALUES (${event.id}, ${event.calendar_id}, ${event.summary ?? null}, ${event.start_time},
                ${event.end_time}, ${event.is_all_day ? 1 : 0}, ${event.status || 'confirmed'},
                ${event.hangout_link ?? null}, ${event.conference_data ?? null}, ${event.organizer_email ?? null},
                ${event.attendees_count ?? 0}, ${event.attendees ?? null})`;
        }
        return SUCCESS;
      }),

    /** Those in progress. */
    getActiveEvents: () => getEventsUntil(0, 'Error getting active events'),

    /** Those in progress, and those that begin within the window. */
    getUpcomingEvents: (windowMinutes = 1440) =>
      getEventsUntil(windowMinutes, 'Error getting upcoming events'),

    getCalendarEventById(eventId: string): CalendarEvent | null {
      // An event that doesn't exist and a query that fails both give null, so callers need no
      // error handling but can't tell the two apart.
      try {
        return run(
          'Error getting calendar event by id',
          (sql) =>
            (sql.get`SELECT * FROM calendar_events WHERE id = ${eventId}` as CalendarEvent | undefined) ??
            null,
        );
      } catch {
        return null;
      }
    },

    /** The oldest note of that event, if there is one (but the excluded). */
    getNoteByCalendarEventId(eventId: string, excludeNoteId: number | null = null): NoteItem | null {
      try {
        // IS NOT also works with null: when nothing is excluded, every id passes, whereas <> would
        // yield null and match no note at all. Deleted notes are skipped by their deleted_at.
        return database.run(
          'Error getting note by calendar event id',
          (sql) =>
            (sql.get`SELECT * FROM notes
              WHERE calendar_event_id = ${eventId} AND deleted_at IS NULL AND id IS NOT ${excludeNoteId}
              ORDER BY id` as NoteItem | undefined) ?? null,
          'notes',
        );
      } catch {
        return null;
      }
    },

    removeCalendarEvents: (eventIds: string[]) =>
      run('Error removing calendar events', (sql) => {
        // The ids travel as one JSON text, which json_each turns back into rows, so a list of any
        // length needs a single parameter. An empty list deletes nothing.
        sql.run`DELETE FROM calendar_events
            WHERE id IN (SELECT value FROM json_each(${JSON.stringify(eventIds)}))`;
        return SUCCESS;
      }),

    /** Those that the whole of a calendar's coming events lacks. What is over stays: notes point to it. */
    removeMissingEvents: (calendarId: string, presentIds: string[]) =>
      run('Error removing missing calendar events', (sql) => {
        // A whole day is over at another hour in every time zone.
        sql.run`DELETE FROM calendar_events
            WHERE calendar_id = ${calendarId} AND id NOT IN (SELECT value FROM json_each(${JSON.stringify(presentIds)}))
              AND datetime(end_time) > datetime('now', iif(is_all_day, '14 hours', '0 hours'))`;
        return SUCCESS;
      }),

    /** Should such a calendar be selected again, all of it has to be fetched. */
    removeEventsFromDeselectedCalendars: () =>
      transact('Error removing events from deselected calendars', (sql) => {
        // NOT IN also catches events whose calendar is no longer in the table, not just those of
        // deselected ones.
        sql.run`DELETE FROM calendar_events
            WHERE calendar_id NOT IN (SELECT id FROM google_calendars WHERE is_selected = 1)`;
        // The token stands for events already received. Were it kept, a later fetch would bring
        // only what changed since, and the rows deleted above would stay missing.
        sql.run`UPDATE google_calendars SET sync_token = NULL WHERE is_selected = 0`;
        return SUCCESS;
      }),

    /** Disconnects every account. The contacts stay. */
    clearCalendarData: () =>
      transact('Error clearing calendar data', (sql) => {
        // All three tables are emptied in one transaction, so no account remains without its
        // calendars or the other way round.
        sql.run`DELETE FROM calendar_events`;
        sql.run`DELETE FROM google_calendars`;
        sql.run`DELETE FROM google_calendar_tokens`;
        return SUCCESS;
      }),

    /** A known name is never lost to a missing one. */
    upsertContacts: (contacts: { email?: string | null; displayName?: string | null }[]) =>
      database.transact('Error upserting contacts', (sql) => {
        for (const { email, displayName } of contacts) {
          const address = email?.trim().toLowerCase();
          if (!address) continue;
          // An empty name becomes null first, since coalesce would take '' for a name. In the
          // update the bare display_name is the stored one: after 'Ann', a null leaves 'Ann',
          // while 'Anna' replaces it.
          sql.run`INSERT INTO contacts (email, display_name) VALUES (${address}, ${displayName || null})
            ON CONFLICT (email) DO UPDATE SET display_name = coalesce(excluded.display_name, display_name),
              updated_at = CURRENT_TIMESTAMP`;
        }
        return SUCCESS;
      }),

    // An empty query makes the pattern '%%', which fits every address, so a call without one lists
    // the first 20. LIKE ignores the case of ASCII letters, and contacts without a name sort
    // first.
    searchContacts: (query = '') =>
      database.run(
        'Error searching contacts',
        (sql) =>
          sql.all`SELECT * FROM contacts
            WHERE email LIKE '%' || ${query} || '%' OR display_name LIKE '%' || ${query} || '%'
            ORDER BY display_name, email LIMIT 20` as unknown as Contact[],
      ),
  };
}
