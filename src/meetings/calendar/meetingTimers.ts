import type { CalendarEvent } from '../../storage/common/calendar.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';

/** The longest that a timer can wait; a longer one would fire at once. */
export const LONGEST_TIMER_MS = 2 ** 31 - 1;

interface Listeners {
  onMeetingStart(event: CalendarEvent): void;
  onMeetingEnd(event: CalendarEvent): void;
}

/** Tells when a meeting of the calendar begins and ends. One is under way at a time: the one that began last. */
export class MeetingTimers {
  activeMeeting: CalendarEvent | null = null;
  readonly #records: Pick<DatabaseManager['calendar'], 'getUpcomingEvents' | 'getActiveEvents'>;
  readonly #listeners: Listeners;
  readonly #notifiedMeetings = new Set<string>();
  #nextMeetingTimer?: NodeJS.Timeout;
  #meetingEndTimer?: NodeJS.Timeout;

  constructor(records: DatabaseManager['calendar'], listeners: Listeners) {
    this.#records = records;
    this.#listeners = listeners;
  }

  /** When the time has come it looks again: the meeting may have been moved meanwhile, or cancelled. */
  scheduleNextMeeting = (): void => {
    clearTimeout(this.#nextMeetingTimer);
    const next = this.#records.getUpcomingEvents().find(({ id }) => !this.#notifiedMeetings.has(id));
    if (!next) return;
    const left = Date.parse(next.start_time) - Date.now();
    if (left > 0) this.#nextMeetingTimer = setTimeout(this.scheduleNextMeeting, left);
    else this.#start(next);
  };

  /** Timers don't count the time that the machine slept. */
  wake(): void {
    const [underWay] = this.#records.getActiveEvents();
    if (this.activeMeeting) this.#awaitEnd(this.activeMeeting);
    else if (underWay) this.#start(underWay);
    this.scheduleNextMeeting();
  }

  stop(): void {
    clearTimeout(this.#nextMeetingTimer);
    clearTimeout(this.#meetingEndTimer);
    this.activeMeeting = null;
  }

  /** What is under way will begin once more. */
  forget(): void {
    this.#notifiedMeetings.clear();
  }

  #start(event: CalendarEvent): void {
    this.activeMeeting = event;
    this.#notifiedMeetings.add(event.id);
    this.#listeners.onMeetingStart(event);
    this.#awaitEnd(event);
    this.scheduleNextMeeting();
  }

  #awaitEnd(event: CalendarEvent): void {
    clearTimeout(this.#meetingEndTimer);
    const left = Date.parse(event.end_time) - Date.now();
    this.#meetingEndTimer = setTimeout(
      () => {
        this.activeMeeting = null;
        this.#listeners.onMeetingEnd(event);
        this.scheduleNextMeeting();
      },
      Math.min(left, LONGEST_TIMER_MS),
    );
  }
}
