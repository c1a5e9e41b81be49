import type { CalendarEvent } from '../storage/common/calendar.ts';

/** In place of the calendar's id, for meetings that stand in none. */
const INVENTED = { detected: '__detected__', manual: '__manual__' };
const HOUR_MS = 3_600_000;

export const isInCalendar = ({ calendar_id }: CalendarEvent): boolean =>
  Boolean(calendar_id) && !Object.values(INVENTED).includes(calendar_id);

/** For a meeting that nobody has written down. */
export function inventEvent(kind: keyof typeof INVENTED, now = Date.now()): CalendarEvent {
  return {
    id: `${kind}-${now}`,
    calendar_id: INVENTED[kind],
    summary: 'New note',
    start_time: new Date(now).toISOString(),
    end_time: new Date(now + HOUR_MS).toISOString(),
    is_all_day: 0,
    status: 'confirmed',
    hangout_link: null,
    conference_data: null,
    organizer_email: null,
    attendees_count: 0,
  };
}
