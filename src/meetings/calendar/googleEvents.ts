/*
 * Flattens an event of Google's calendar into a row for storage. `toEventEntry` copies the plain
 * fields, has `timeOf` settle both times, and writes the nested parts as JSON text.
 */
import type { EventEntry } from '../../storage/calendarRecords.ts';
import type { CalendarAttendee } from '../../storage/common/calendar.ts';

interface GoogleTime {
  dateTime?: string;
  /** Of a whole day. */
  date?: string;
}

/** An event as Google tells it. */
export interface GoogleEvent {
  id: string;
  status?: string;
  summary?: string;
  start?: GoogleTime;
  end?: GoogleTime;
  hangoutLink?: string;
  conferenceData?: unknown;
  organizer?: { email?: string };
  attendees?: (Pick<CalendarAttendee, 'email'> & Partial<CalendarAttendee>)[];
}

/**
 * A `dateTime` wins over a `date`; a missing start or end gives an empty string.
 */
const timeOf = ({ dateTime, date }: GoogleTime = {}): string => dateTime ?? date ?? '';

/**
 * An event without a start counts as all-day too. An empty attendee list gives the count 0 and the
 * text `[]`; a missing one leaves both undefined.
 */
export const toEventEntry = (event: GoogleEvent, calendarId: string): EventEntry => ({
  id: event.id,
  calendar_id: calendarId,
  summary: event.summary,
  start_time: timeOf(event.start),
  end_time: timeOf(event.end),
  is_all_day: !event.start?.dateTime,
  status: event.status,
  hangout_link: event.hangoutLink,
  conference_data: event.conferenceData ? JSON.stringify(event.conferenceData) : null,
  organizer_email: event.organizer?.email,
  attendees_count: event.attendees?.length,
  attendees: event.attendees && JSON.stringify(event.attendees.map(toAttendee)),
});

/**
 * Fields beyond these four are dropped.
 */
const toAttendee = ({
  email,
  displayName = null,
  responseStatus = null,
  self = false,
}: Pick<CalendarAttendee, 'email'> & Partial<CalendarAttendee>): CalendarAttendee => ({
  email,
  displayName,
  responseStatus,
  self,
});
