import { debugLogger } from '../../base/debugLogger.ts';
import type { GoogleCalendar } from '../../storage/common/calendar.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import { askGoogle } from './askGoogle.ts';
import type { GoogleCalendarOAuth } from './googleCalendarOAuth.ts';
import { type GoogleEvent, toEventEntry } from './googleEvents.ts';

const DAY_MS = 86_400_000;

interface CalendarList {
  items?: {
    id: string;
    summary?: string;
    description?: string;
    backgroundColor?: string;
    primary?: boolean;
  }[];
}

interface EventList {
  items?: GoogleEvent[];
  nextPageToken?: string;
  nextSyncToken?: string;
}

class GoogleError extends Error {
  readonly status: number;

  constructor(status: number, message = `API error ${status}`) {
    super(message);
    this.status = status;
  }
}

/** Our copy of the calendars and of their coming week. Nothing is written once the signal is aborted. */
export class CalendarCopy {
  /** Of each account only the calendar that bears its name. */
  primaryOnly = true;
  readonly #records: DatabaseManager['calendar'];
  readonly #accounts: DatabaseManager['googleAccounts'];
  readonly #oauth: Pick<GoogleCalendarOAuth, 'getValidAccessToken'>;
  readonly #address: string;
  /** When the whole week of a calendar was last asked for. */
  readonly #wholeWeeks = new Map<string, number>();

  constructor(
    { calendar, googleAccounts }: Pick<DatabaseManager, 'calendar' | 'googleAccounts'>,
    oauth: Pick<GoogleCalendarOAuth, 'getValidAccessToken'>,
    address: string,
  ) {
    this.#records = calendar;
    this.#accounts = googleAccounts;
    this.#oauth = oauth;
    this.#address = address;
  }

  /** Lists the calendars of those accounts anew, selects among all there are, and answers what failed. */
  async fetchCalendars(emails: string[], signal: AbortSignal): Promise<unknown[]> {
    const accounts = this.#accounts.getGoogleAccounts().map(({ email }) => email);
    const failures: unknown[] = [];
    for (const email of emails) {
      try {
        const { items = [] } = await this.#get<CalendarList>('/users/me/calendarList', email, signal);
        // The main calendar of another account stays with that one, even if this one can see it too.
        const own = items.filter(({ id, primary }) => primary || !accounts.includes(id));
        const calendars = own.map(({ id, summary = id, description, backgroundColor, primary }) => ({
          id,
          summary,
          description,
          background_color: backgroundColor,
          is_primary: primary === true,
        }));
        this.#records.saveGoogleCalendars(calendars, email);
      } catch (error) {
        signal.throwIfAborted();
        debugLogger.error('Error fetching calendars', { error }, 'gcal');
        failures.push(error);
      }
    }
    this.#records.applyPrimaryOnlyToSelection(this.primaryOnly);
    this.#records.removeEventsFromDeselectedCalendars();
    return failures;
  }

  /**
   * Takes over what has changed since the last time. That says nothing of the days that have come into the week since,
   * so the whole of it is asked for at every start, and then daily.
   */
  async syncCalendar({ id, account_email, sync_token }: GoogleCalendar, signal: AbortSignal): Promise<void> {
    const ask = (query: Record<string, string>) => {
      const path = `/calendars/${encodeURIComponent(id)}/events?${new URLSearchParams(query)}`;
      return this.#get<EventList>(path, account_email, signal);
    };
    const now = Date.now();
    const isWeekKnown = sync_token && now - (this.#wholeWeeks.get(id) ?? 0) < DAY_MS;
    const changes = isWeekKnown
      ? await ask({ singleEvents: 'true', syncToken: sync_token }).catch(unlessTokenIsOld)
      : undefined;
    const answer =
      changes ??
      (await ask({
        singleEvents: 'true',
        orderBy: 'startTime',
        timeMin: new Date(now).toISOString(),
        timeMax: new Date(now + 7 * DAY_MS).toISOString(),
      }));

    const { items = [], nextPageToken, nextSyncToken } = answer;
    const isCancelled = ({ status }: GoogleEvent) => status === 'cancelled';
    const events = items.filter((event) => !isCancelled(event));
    this.#records.upsertCalendarEvents(events.map((event) => toEventEntry(event, id)));
    this.#records.removeCalendarEvents(items.filter(isCancelled).map((event) => event.id));
    if (!changes) {
      const ids = events.map((event) => event.id);
      if (!nextPageToken) this.#records.removeMissingEvents(id, ids);
      this.#wholeWeeks.set(id, now);
    }
    if (nextSyncToken) this.#records.updateCalendarSyncToken(id, nextSyncToken);
    this.#records.upsertContacts(items.flatMap(({ attendees = [] }) => attendees));
  }

  async #get<T>(path: string, email: string | null, signal: AbortSignal): Promise<T> {
    const token = await this.#oauth.getValidAccessToken(email, signal);
    const headers = { authorization: `Bearer ${token}` };
    const { status, body } = await askGoogle<T & { error?: { message?: string } }>(this.#address + path, {
      headers,
      signal,
    });
    signal.throwIfAborted();
    if (status >= 400) throw new GoogleError(status, body.error?.message);
    return body;
  }
}

/** Google forgets after a while where we were. */
function unlessTokenIsOld(error: unknown): undefined {
  if (!(error instanceof GoogleError) || error.status !== 410) throw error;
}
