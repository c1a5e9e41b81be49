import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { googleEnv, startGoogle } from '../../../test/googleCalendar.ts';
import { openStorage } from '../../../test/storage.ts';
import { debugLogger } from '../../base/debugLogger.ts';
import { IPCHandlers } from '../../bridge/ipcHandlers.ts';
import type { NotificationOptions } from '../../shell/contract.ts';
import type { FakeWindow } from '../../shell/fake.ts';
import { calendarChannels } from '../common/calendarChannels.ts';
import { allOff } from '../notificationPreferenceRequests.ts';
import { calendarRequests } from './calendarRequests.ts';
import { GoogleCalendarManager } from './googleCalendarManager.ts';

const ANN = 'ann@example.com';
const BOB = 'bob@example.com';
const DAY_MS = 86_400_000;

/**
 * While timers are faked, vitest moves them on by its short polling interval at each check, so
 * waiting also costs a little fake time.
 */
const eventually = (check: () => unknown) => vi.waitFor(check, 20_000);

let google: Awaited<ReturnType<typeof startGoogle>>;
beforeEach(async () => {
  google = await startGoogle();
  // The database has a clock of its own, so the date stays true unless a test sets it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'performance'] });
});
afterEach(() => {
  // Timers and spies are global, so a clock or a Date.now left over from one test would reach into
  // the next.
  vi.useRealTimers();
  vi.restoreAllMocks();
  google.close();
});

/** An application in which those accounts are connected. */
async function open(accounts = [ANN], { env = googleEnv as NodeJS.ProcessEnv, lastsMs = 2 * DAY_MS } = {}) {
  const { databaseManager, shell } = await openStorage();
  for (const google_email of accounts) {
    // The email doubles as the access token. Two days of life outlast the test that moves the
    // clock on by one day, so no token request turns up among the expected queries.
    await databaseManager.googleAccounts.saveGoogleTokens({
      ...{ google_email, access_token: google_email, refresh_token: 'lasting', scope: 'email' },
      expires_at: Date.now() + lastsMs,
    });
  }
  const ipcHandlers = new IPCHandlers(shell);
  // The manager keeps this very object, so a test can switch notifications on later by changing it
  // in place.
  const notificationPrefs = allOff();
  const manager = new GoogleCalendarManager({
    ...{ shell, ipcHandlers, databaseManager, notificationPrefs, env },
    google: google.addresses,
  });
  ipcHandlers.register(calendarChannels, calendarRequests(manager, databaseManager));
  const window = shell.windows.all()[0] as FakeWindow;
  // How many sent messages earlier calls of news() have handed out; with 3 known and 5 sent, the
  // next call gives the last 2.
  let known = 0;
  return {
    ...{ manager, shell, databaseManager, notificationPrefs },
    ask: (channel: string, ...args: unknown[]) => shell.ask(window, channel, ...args),
    focus: () => shell.app.emit('window-focused', window),
    /** What the windows have heard since the last time. */
    news() {
      const all = shell.callsTo('page.send');
      const news = all.slice(known);
      known = all.length;
      return news;
    },
    // Looks 7 * 1440 = 10080 minutes ahead, which is one week. Meetings that are over don't show
    // up here even if they are still stored.
    ids: () => databaseManager.calendar.getUpcomingEvents(7 * 1440).map(({ id }) => id),
  };
}

/**
 * Negative minutes lie in the past: at(-5) is five minutes ago.
 */
const at = (minutes: number) => new Date(Date.now() + minutes * 60_000).toISOString();
const meeting = (id: string, from: number, to = from + 30) => ({
  id,
  summary: id,
  start: { dateTime: at(from) },
  end: { dateTime: at(to) },
});
/**
 * Empties the log as it reads, so each call gives only the requests since the last one. Event
 * queries lose their path, and values that begin with a year, such as timeMin=2031-…, become TIME;
 * a sync token that begins with "after" stays readable.
 */
const queries = () =>
  google.requests
    .splice(0)
    .map((request) => request.replace(/^.*events\?/, '').replace(/=2\d{3}[^&]*/g, '=TIME'));

const WHOLE_WEEK = 'singleEvents=true&orderBy=startTime&timeMin=TIME&timeMax=TIME';
const CHANGES = expect.stringMatching(/^singleEvents=true&syncToken=after/);

// Three syncs in a row: the first asks for the week, the second sends the sync token for changes
// only, and the third, a day later, asks for the week again.
test('the week of the main calendar is copied, then what changes in it, and every day the whole of it', async () => {
  const { manager, databaseManager, ask, ids } = await open();
  const attendees = [{ email: 'Bob@example.com', displayName: 'Bob', responseStatus: 'accepted' as const }];
  google.calendars = [ANN, 'team'];
  google.events[ANN] = [
    { ...meeting('standup', 30), attendees },
    meeting('review', 60),
    meeting('over', -60),
  ];
  manager.start();
  await eventually(() => expect(ids()).toEqual(['standup', 'review']));
  // Two calendars are listed but only one is asked for events, since only the main one is followed
  // until primary-only is turned off.
  expect(queries()).toEqual(['/users/me/calendarList', WHOLE_WEEK]);
  expect(await ask('gcal-get-event', 'standup')).toMatchObject({
    event: {
      calendar_id: ANN,
      attendees_count: 1,
      attendees: '[{"email":"Bob@example.com","displayName":"Bob","responseStatus":"accepted","self":false}]',
    },
  });
  expect(await ask('search-contacts', 'bob@')).toMatchObject({ contacts: [{ display_name: 'Bob' }] });

  // A cancelled event takes the stored one away, and an unknown one is added; standup isn't
  // mentioned and stays.
  google.changes[ANN] = [{ id: 'review', status: 'cancelled' }, meeting('lunch', 90)];
  expect(await ask('gcal-sync-events')).toEqual({ success: true });
  expect(ids()).toEqual(['standup', 'lunch']);
  expect(queries()).toEqual([CHANGES]);

  // Dated before the clock is moved: it starts 10079 minutes from the real now, one minute inside
  // the week that ids() looks ahead.
  google.events[ANN] = [meeting('new week', 7 * 1440 - 1)];
  // The sum is worked out once, so from here on Date.now stands still at one day ahead.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + DAY_MS);
  await ask('gcal-sync-events');
  expect(queries()).toEqual([WHOLE_WEEK]);
  expect(ids()).toEqual(['new week']);
  expect(databaseManager.calendar.getCalendarEventById('over')).toBeTruthy(); // a note may be of it
});

// The refused token must not cost a round: one sync sends the token, is turned down and asks for
// the whole week before it answers.
test('when Google has forgotten where we were, the whole week is asked for at once', async () => {
  const { manager, ask, news, ids } = await open();
  manager.start();
  // Even an empty first sync leaves a sync token behind, which the next request needs in order to
  // be refused.
  await eventually(() => expect(news()).toEqual([['gcal-events-synced', {}]]));
  google.events[ANN] = [meeting('standup', 30)];
  google.isTokenOld = true;
  await ask('gcal-sync-events');
  expect(ids()).toEqual(['standup']);
  expect(queries().slice(-2)).toEqual([CHANGES, WHOLE_WEEK]);
});

test('a calendar that is followed again has its events again', async () => {
  const { ask, manager, ids } = await open();
  google.calendars = [ANN, 'team'];
  google.events.team = [meeting('retro', 30)];
  expect(await ask('gcal-set-primary-only', false)).toEqual({ success: true });
  // Before start() there is no session, so the choice is only remembered and nothing is asked.
  expect(google.requests).toEqual([]);
  manager.start();
  await eventually(() => expect(ids()).toEqual(['retro']));
  // Narrowing to the main calendar takes the events of the other one out of sight at once, and
  // widening again has to bring them back although nothing changed at Google.
  await ask('gcal-set-primary-only', true);
  expect(ids()).toEqual([]);
  await ask('gcal-set-primary-only', false);
  expect(ids()).toEqual(['retro']);
  await ask('gcal-set-calendar-selection', 'team', false);
  expect(await ask('gcal-get-calendars')).toMatchObject({
    calendars: [{ is_selected: 1 }, { is_selected: 0 }],
  });
});

// Both accounts list both calendars, so the second list repeats what the first has stored. Neither
// may take over the other's calendar or lose its own selection.
test('a calendar that two accounts can see stays the main one of its own', async () => {
  const { manager, ask } = await open([ANN, BOB]);
  google.calendars = [ANN, BOB];
  manager.start();
  // One list for each account, then the events of each of the two main calendars.
  await eventually(() => expect(google.requests).toHaveLength(4));
  expect(await ask('gcal-get-calendars')).toMatchObject({
    calendars: [ANN, BOB].map((email) => ({ id: email, account_email: email, is_selected: 1 })),
  });
});

// Each row holds back a different answer. A lifetime of 0 forces a token renewal first; with a day
// left, the stored token is used and the later requests are reached.
test.each([
  ['a new access token', '/token', 0],
  ['the list of calendars', '/users', DAY_MS],
  ['events', '/calendars', DAY_MS],
])('%s that arrives after the disconnection brings nothing back', async (_, held, lastsMs) => {
  // Replaces the wider faking of beforeEach: only intervals are faked now, so the timer count
  // below sees nothing else.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const { manager, ask, databaseManager, news } = await open([ANN], { lastsMs });
  const idle = vi.getTimerCount();
  // Already running, so it would count as active if the late answer were stored after all.
  google.events[ANN] = [meeting('standup', -5)];
  google.held = held;
  manager.start();
  // The disconnection has to come while the request is under way, so the test waits until Google
  // has received it.
  await eventually(() => expect(google.requests.at(-1)).toContain(held));
  expect(await ask('gcal-disconnect')).toEqual({ success: true });
  google.release();
  // A real turn of the event loop gives the released answer its chance to do harm before the
  // checks.
  await new Promise(setImmediate);
  expect(news()).toEqual([['gcal-connection-changed', { accounts: [] }]]);
  expect(databaseManager.googleAccounts.getGoogleAccounts()).toEqual([]);
  expect(databaseManager.calendar.getGoogleCalendars()).toEqual([]);
  expect(databaseManager.calendar.getActiveEvents()).toEqual([]);
  expect(vi.getTimerCount()).toBe(idle);
});

// The wait doubles from 2 minutes with each failed run: 4, 8, 16, and then 30, because 32 is above
// the limit.
test('the longer Google fails, the less often it is asked', async () => {
  const scheduled: unknown[] = [];
  vi.spyOn(debugLogger, 'error').mockReturnValue();
  // The interval has no getter, so its length is read from the log entry that goes with each
  // scheduling.
  vi.spyOn(debugLogger, 'info').mockImplementation((message, context) => {
    if (message === 'Calendar sync scheduled')
      scheduled.push((context as { intervalMs: number }).intervalMs / 60_000);
  });
  const { manager, ask } = await open();
  google.status = 503;
  manager.start();
  for (const minutes of [2, 4, 8, 16, 30, 30]) {
    await eventually(() => expect(scheduled.at(-1)).toBe(minutes));
    vi.advanceTimersByTime(minutes * 60_000);
    // Counted after the timer has fired but before its failure can be handled, as that takes at
    // least one await; the next entry is therefore the new schedule.
    const runs = scheduled.length;
    await eventually(() => expect(scheduled).toHaveLength(runs + 1));
  }
  // A request by hand gets the error itself and leaves the count of failures alone.
  expect(await ask('gcal-sync-events')).toEqual({ success: false, error: 'Backend Error' });
  google.status = 200;
  // One good run resets the count, and the interval is back at 2 minutes.
  vi.advanceTimersByTime(30 * 60_000);
  await eventually(() => expect(scheduled.at(-1)).toBe(2));
});

test('a window that gets the focus brings news, but not every time', async () => {
  const { manager, ask, focus } = await open();
  // Ignored, as nothing is followed yet, and it doesn't start the pause either.
  focus();
  manager.start();
  await eventually(() => expect(google.requests).toHaveLength(2));
  // Focus comes at 0, 10 and 31 seconds in all. The first syncs, the second falls within the
  // 30-second pause, and the third is past it, which makes two more requests.
  for (const seconds of [0, 10, 21]) {
    vi.advanceTimersByTime(seconds * 1000);
    focus();
  }
  await eventually(() => expect(google.requests).toHaveLength(4));
  // A sync that is asked for doesn't heed the pause.
  await ask('gcal-sync-events');
  expect(google.requests).toHaveLength(5);
});

test('an account is connected and followed even if its calendars are out of reach at first', async () => {
  const { ask, news, shell, ids } = await open([]);
  vi.spyOn(debugLogger, 'error').mockReturnValue();
  google.status = 503;
  google.events[ANN] = [meeting('standup', 30)];
  // Not awaited yet: the answer comes only after the redirect that is played below.
  const connected = ask('gcal-start-oauth');
  const [address] = await vi.waitUntil(() => shell.callsTo('opener.openAddress')[0], 20_000);
  const { redirect_uri, state } = Object.fromEntries(new URL(String(address)).searchParams);
  // Plays the browser that comes back from Google, with the state that the sign-in put into its
  // address.
  await fetch(`${redirect_uri}/?state=${state}&code=1`);
  expect(await connected).toEqual({ success: true, email: ANN });
  // No news of synced events, because the failed listing left no calendar to sync.
  expect(news()).toEqual([['gcal-connection-changed', { accounts: [{ email: ANN }] }]]);
  expect(await ask('gcal-get-connection-status')).toMatchObject({ connected: true, email: ANN });
  google.status = 200;
  // The first interval run finds an account without listed calendars and lists them before it
  // syncs.
  vi.advanceTimersByTime(120_000);
  await eventually(() => expect(ids()).toEqual(['standup']));
});

test('of several accounts one can go, and the others are followed', async () => {
  const { manager, news, ask } = await open([ANN, BOB]);
  manager.start();
  // Comes while the first sync is still under way. That session is aborted, and a new one begins
  // for the account that remains.
  manager.disconnect(BOB);
  expect(news()).toEqual([['gcal-connection-changed', { accounts: [{ email: ANN }] }]]);
  expect(await ask('gcal-sync-events')).toEqual({ success: true });
});

// An expired token can't be revoked, so it is renewed first and the new one is given up. This has
// to work after stop() too, without a session.
test('a wipe ends our access at Google, also where only an expired token is left', async () => {
  const { manager, databaseManager } = await open([ANN], { lastsMs: 0 });
  google.tokens = { access_token: 'renewed', expires_in: 3600 };
  manager.stop();
  await manager.revokeAllTokens();
  expect(google.requests.at(-1)).toBe('/revoke token=renewed');
  expect(databaseManager.googleAccounts.getGoogleAccounts()).toEqual([]);
});

test('a meeting that began while the machine slept begins when it wakes', async () => {
  const { manager, databaseManager, shell, ids } = await open();
  google.events[ANN] = [meeting('standup', 30)];
  manager.start();
  await eventually(() => expect(ids()).toEqual(['standup']));
  const times = { start_time: at(-1), end_time: at(29) };
  // Moves the meeting in the records behind the manager's back, as if its start had passed while
  // no timer could run.
  databaseManager.calendar.upsertCalendarEvents([{ id: 'standup', calendar_id: ANN, ...times }]);
  expect(manager.getActiveMeetingState().activeMeeting).toBeNull();
  shell.power.emit('resumed');
  // Checked without waiting: waking looks at the stored meetings at once, before the sync that it
  // also starts.
  expect(manager.getActiveMeetingState().activeMeeting).toMatchObject({ id: 'standup' });
});

test('the windows hear of a meeting that begins, and the person only where notifications are wanted', async () => {
  const { manager, ask, news, shell, notificationPrefs } = await open();
  // News of syncs is left out, since it comes with every run and says nothing about meetings.
  const told = () => news().filter(([channel]) => channel !== 'gcal-events-synced');
  const started = { event: expect.objectContaining({ id: 'standup' }) };
  google.events[ANN] = [meeting('standup', -5)];
  manager.start();
  await eventually(() =>
    expect(manager.getActiveMeetingState().activeMeeting).toMatchObject({ id: 'standup' }),
  );
  expect(told()).toEqual([['gcal-meeting-starting', started]]);
  expect(shell.callsTo('notify')).toEqual([]);

  Object.assign(notificationPrefs, { notificationsEnabled: true, notifyCalendarReminders: true });
  // Changing what is followed makes the manager forget which meetings it has told of, so the
  // running one is announced again, now with a notification.
  await ask('gcal-set-primary-only', false);
  const [[notification]] = shell.callsTo('notify') as [[NotificationOptions]];
  expect(notification).toMatchObject({ title: 'standup', body: 'Meeting starting now' });
  // Clears the news so far, so that only what the click brings is compared.
  told();
  notification.onClick?.();
  expect(told()).toEqual([['gcal-start-recording', started]]);
});

// Either lack keeps start() from opening a session, and each later trigger checks for that session
// before it asks or schedules anything.
test.each([
  ['an account', [], googleEnv],
  ['a client', [ANN], {}],
])('without %s nothing runs', async (_, accounts, env) => {
  const { manager, ask, focus, shell } = await open(accounts, { env });
  const idle = vi.getTimerCount();
  manager.start();
  focus();
  shell.power.emit('resumed');
  await ask('gcal-set-primary-only', false);
  expect([vi.getTimerCount(), google.requests]).toEqual([idle, []]);
});
