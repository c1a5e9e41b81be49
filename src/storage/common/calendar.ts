/** An event of a connected calendar, as the calendar tells it. */
export interface CalendarEvent {
  id: string;
  /** `__detected__` and `__manual__` mark a meeting that stands in no calendar, and in no table. */
  calendar_id: string;
  summary: string | null;
  /** With its offset from UTC, or only a date for a whole day. */
  start_time: string;
  end_time: string;
  is_all_day: 0 | 1;
  status: string;
  hangout_link: string | null;
  /** JSON. */
  conference_data: string | null;
  organizer_email: string | null;
  attendees_count: number;
  /** JSON: a list of `CalendarAttendee`. */
  attendees?: string | null;
  synced_at?: string;
}

export interface CalendarAttendee {
  email: string;
  displayName: string | null;
  responseStatus: 'needsAction' | 'declined' | 'tentative' | 'accepted' | null;
  /** The person who uses the application. */
  self: boolean;
}

export interface GoogleCalendar {
  id: string;
  summary: string;
  description: string | null;
  background_color: string | null;
  /** Its events are fetched. */
  is_selected: 0 | 1;
  is_primary: 0 | 1;
  /** Where the next fetch goes on. */
  sync_token: string | null;
  account_email: string | null;
  created_at: string;
}

export interface Contact {
  email: string;
  display_name: string | null;
  created_at: string;
  updated_at: string;
}
