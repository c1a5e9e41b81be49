/*
 * Checks against a real calendar store when `MeetingTimers` tells of starts and ends. `open` fakes
 * the timers but not the clock, so a test lets ten minutes pass in two steps: it rewrites the
 * meetings as they would look by then, and after that runs the timers ahead.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { openStorage } from '../../../test/storage.ts';
import { MeetingTimers } from './meetingTimers.ts';

afterEach(() => void vi.useRealTimers());

const MINUTE_MS = 60_000;

/** Only the timers run ahead. As the database goes by the clock, tests move the meetings instead. */
async function open() {
  const { calendar } = (await openStorage()).databaseManager;
  // `Date` stays real, since the rows are compared with the true time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const told: string[] = [];
  const timers = new MeetingTimers(calendar, {
    onMeetingStart: ({ id }) => told.push(`${id} starts`),
    onMeetingEnd: ({ id }) => told.push(`${id} ends`),
  });
  const at = (minutes: number) => new Date(Date.now() + minutes * MINUTE_MS).toISOString();
  return {
    timers,
    calendar,
    // Reading empties the list, so each expectation sees only what was told since the last one.
    told: () => told.splice(0),
    // Planning a known id again moves that meeting. Both times are minutes from now, and negative
    // ones lie in the past.
    plan: (id: string, from: number, to: number, more = {}) =>
      calendar.upsertCalendarEvents([
        { id, calendar_id: 'ann', start_time: at(from), end_time: at(to), ...more },
      ]),
    pass: (minutes: number) => vi.advanceTimersByTime(minutes * MINUTE_MS),
  };
}

test('each meeting is told when it starts, and the one that started last when it ends', async () => {
  const { timers, plan, pass, told } = await open();
  plan('holiday', -600, 600, { is_all_day: true });
  plan('perhaps', -5, 30, { status: 'tentative' });
  plan('standup', 10, 25);
  plan('review', 20, 50);
  timers.scheduleNextMeeting();
  pass(9);
  expect(told()).toEqual([]);
  plan('standup', 0, 15);
  plan('review', 10, 40);
  pass(1);
  expect([told(), timers.activeMeeting?.id]).toEqual([['standup starts'], 'standup']);
  plan('standup', -10, 5);
  // Review starts while standup has five minutes left. That replaces standup's end timer, so its
  // end is never told.
  plan('review', 0, 30);
  pass(10);
  expect(told()).toEqual(['review starts']);
  pass(29);
  expect(told()).toEqual([]);
  pass(1);
  expect([told(), timers.activeMeeting]).toEqual([['review ends'], null]);
});

test('a meeting that was moved or cancelled meanwhile does not start', async () => {
  const { timers, calendar, plan, pass, told } = await open();
  plan('moved', 5, 10);
  plan('cancelled', 5, 10);
  timers.scheduleNextMeeting();
  // The timer is still set for minute 5. When it fires, the store is read again, and the meeting
  // found there is an hour away.
  plan('moved', 60, 90);
  calendar.removeCalendarEvents(['cancelled']);
  pass(5);
  expect(told()).toEqual([]);
  plan('moved', 0, 30);
  pass(60);
  expect(told()[0]).toBe('moved starts');
});

test('after a sleep, what is under way starts, and what is over ends', async () => {
  const { timers, plan, pass, told } = await open();
  plan('standup', -5, 25);
  timers.scheduleNextMeeting();
  // `stop` forgets the active meeting but not that it was notified. `wake` starts what is under
  // way without asking about that, hence the second start.
  timers.stop();
  timers.wake();
  expect(told()).toEqual(['standup starts', 'standup starts']);
  // Only the clock jumps, as after a sleep; the pending end timer knows nothing of it. `wake`
  // works out the time left anew, gets zero or less, and the end follows at once.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 25 * MINUTE_MS);
  timers.wake();
  pass(0.001);
  expect(told()).toEqual(['standup ends']);
  vi.restoreAllMocks();
});

test('a stay of many weeks is no meeting that ends at once', async () => {
  const { timers, plan, pass, told } = await open();
  // 60 days are 5,184,000,000 ms, more than the 2,147,483,647 a timer can wait. Without the cap in
  // `#awaitEnd` the end would be told within this first minute.
  plan('sabbatical', -1, 60 * 1440);
  timers.scheduleNextMeeting();
  pass(1);
  expect(told()).toEqual(['sabbatical starts']);
});
