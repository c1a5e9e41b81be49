/*
 * Checks the stored Google accounts, calendars, events and contacts against a real SQLite file in
 * a folder of its own for each test. Opening another manager on the same folder plays a restart:
 * what is in the file and the keyring carries over, what was only in memory does not. Some tests
 * read or write the file directly, to see what is really stored or to prepare rows that the
 * manager would not write itself.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { SecretCrypto } from '../base/secretCrypto.ts';
import { FakeSecrets } from '../shell/fakeServices.ts';
import { DatabaseManager } from './databaseManager.ts';

let folder: string;
/**
 * Handed to each manager on opening, so a test that wants another keyring must replace it before
 * it calls open.
 */
let keyring: FakeSecrets;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vorlen-calendar-'));
  keyring = new FakeSecrets(true);
});
afterEach(() => rmSync(folder, { recursive: true }));

/** The next start. */
const open = () => new DatabaseManager(folder, new SecretCrypto(keyring, folder), {});

/** What somebody sees who opens the file. */
function inFile(sql: string) {
  const database = new DatabaseSync(join(folder, 'transcriptions.db'));
  const rows = database.prepare(sql).all();
  database.close();
  return rows;
}

const tokensOf = (google_email: string, access_token = 'ya29.first') => ({
  google_email,
  access_token,
  refresh_token: '1//refresh',
  expires_at: 1_800_000_000_000,
  scope: 'calendar.readonly email',
});

test('tokens come back after a restart, and never lie in the file in plain', async () => {
  // Three managers take turns on one file: the first saves, the second saves again, the third
  // reads. The id of 1 shows that the second save changed the row and added none.
  await open().googleAccounts.saveGoogleTokens(tokensOf('ann@example.com'));
  const { googleAccounts } = open();
  await googleAccounts.saveGoogleTokens(tokensOf('ann@example.com', 'ya29.second'));
  expect(await open().googleAccounts.getAllGoogleTokens()).toMatchObject([
    { id: 1, ...tokensOf('ann@example.com', 'ya29.second') },
  ]);
  // Both columns are joined as raw bytes, and latin1 makes one character of each byte, so the
  // pattern can search encrypted data. It looks for the start of the access token and a word from
  // the refresh token.
  const stored = inFile(
    'SELECT CAST(access_token || refresh_token AS BLOB) AS bytes FROM google_calendar_tokens',
  );
  expect(Buffer.from(stored[0]?.bytes as Uint8Array).toString('latin1')).not.toMatch(/ya29|refresh/);
});

test('tokens that are renewed after their account was disconnected are gone too', async () => {
  const { googleAccounts, calendar } = open();
  await googleAccounts.saveGoogleTokens(tokensOf('ann@example.com'));
  // Not awaited until the data is cleared, so that the disconnection falls into the middle of the
  // renewal. A renewal that inserted a missing row would bring the account back.
  const renewed = googleAccounts.renewGoogleTokens(tokensOf('ann@example.com', 'ya29.second'));
  calendar.clearCalendarData();
  await renewed;
  expect(googleAccounts.getGoogleAccounts()).toEqual([]);
});

test('tokens of an earlier version are read, and encrypted at the next save', async () => {
  const { googleAccounts } = open();
  // Written past the manager, so the tokens lie in the file as plain text.
  inFile(`INSERT INTO google_calendar_tokens (google_email, access_token, refresh_token, expires_at, scope)
    VALUES ('old@example.com', 'plain', '1//plain', 1, 'email')`);
  expect(await googleAccounts.getGoogleTokens()).toMatchObject({ access_token: 'plain' });
  await googleAccounts.saveGoogleTokens(tokensOf('old@example.com'));
  // The column type tells the two forms apart: text is a plain token, a blob an encrypted one.
  expect(inFile('SELECT typeof(access_token) AS type FROM google_calendar_tokens')).toEqual([
    { type: 'blob' },
  ]);
});

test('without a keyring tokens last as long as the run, and the account stays listed', async () => {
  keyring = new FakeSecrets(false);
  const { googleAccounts } = open();
  await googleAccounts.saveGoogleTokens(tokensOf('ann@example.com'));
  expect(await googleAccounts.getGoogleTokensByEmail('ann@example.com')).toMatchObject(
    tokensOf('ann@example.com'),
  );
  // Even without a keyring the file gets no plain text; the tokens read above are of use to this
  // run only.
  expect(inFile('SELECT typeof(access_token) AS type FROM google_calendar_tokens')).toEqual([
    { type: 'blob' },
  ]);

  // The new manager can't recover the tokens, but the address is stored readably, so the account
  // can still be listed and connected again.
  const next = open().googleAccounts;
  expect(await next.getGoogleTokensByEmail('ann@example.com')).toBeNull();
  expect(await next.getAllGoogleTokens()).toEqual([]);
  expect(next.getGoogleAccounts()).toEqual([{ email: 'ann@example.com' }]);
});

test('an old file without the unique index keeps one row for an account', async () => {
  // The table has to exist before the manager first opens the file. Its two rows with the same
  // address are what a unique index could not be built over.
  const file = new DatabaseSync(join(folder, 'transcriptions.db'));
  file.exec(`CREATE TABLE google_calendar_tokens (id INTEGER PRIMARY KEY AUTOINCREMENT, google_email TEXT NOT NULL,
      access_token TEXT NOT NULL, refresh_token TEXT NOT NULL, expires_at INTEGER NOT NULL, scope TEXT NOT NULL,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP, updated_at DATETIME DEFAULT CURRENT_TIMESTAMP);
    INSERT INTO google_calendar_tokens (google_email, access_token, refresh_token, expires_at, scope)
    VALUES ('twice@example.com', 'a', 'b', 1, ''), ('twice@example.com', 'a', 'b', 1, '')`);
  file.close();
  const { googleAccounts } = open();
  await googleAccounts.saveGoogleTokens(tokensOf('ann@example.com', 'one'));
  await googleAccounts.saveGoogleTokens(tokensOf('ann@example.com', 'two'));
  // The two old rows and one for the new account make three; had the second save added a row,
  // there would be four.
  expect(googleAccounts.getGoogleAccounts()).toHaveLength(3);
  expect(await googleAccounts.getGoogleTokensByEmail('ann@example.com')).toMatchObject({
    access_token: 'two',
  });
});

/** `minutes` from now, as a clock with that offset shows it. */
function at(minutes: number, offsetHours = 0): string {
  // The instant is moved by the offset and its Z cut off, then the offset is written behind it. At
  // 10:00 UTC, at(10, 12) gives 22:10:00+12:00, which is 10:10 UTC again.
  const local = new Date(Date.now() + minutes * 60_000 + offsetHours * 3_600_000).toISOString().slice(0, 19);
  const sign = offsetHours < 0 ? '-' : '+';
  return `${local}${sign}${String(Math.abs(offsetHours)).padStart(2, '0')}:00`;
}

test('meetings are found by their instant, whatever clock they are written for', () => {
  const { calendar } = open();
  const event = (id: string, start_time: string, end_time: string, more = {}) => ({
    id,
    calendar_id: 'work',
    start_time,
    end_time,
    ...more,
  });
  // The offsets make the order of the texts contradict that of the instants: 'later' reads as an
  // earlier time than 'soon'. The last three must never show up, being tentative, all day, or
  // without a readable time.
  calendar.upsertCalendarEvents([
    event('later', at(50, -11), at(80, -11)),
    event('soon', at(10, 12), at(40, 12)),
    event('now', at(-10, 5), at(20, 5)),
    event('over', at(-30, -9), at(-1, -9)),
    event('tomorrow', at(1500), at(1530)),
    event('maybe', at(-10), at(20), { status: 'tentative' }),
    event('holiday', '2020-01-01', '2099-01-01', { is_all_day: true }),
    event('nonsense', 'soon', 'later'),
  ]);
  const ids = (events: { id: string }[]) => events.map(({ id }) => id);
  expect(ids(calendar.getActiveEvents())).toEqual(['now']);
  expect(ids(calendar.getUpcomingEvents(0))).toEqual(['now']);
  // A fraction of a minute is allowed. The window of 30.5 takes in the start in 10 minutes, but
  // not the one in 50.
  expect(ids(calendar.getUpcomingEvents(30.5))).toEqual(['now', 'soon']);
  // The default window is 1440 minutes, so the event that starts in 1500 stays out.
  expect(ids(calendar.getUpcomingEvents())).toEqual(['now', 'soon', 'later']);
  expect(calendar.getCalendarEventById('holiday')).toMatchObject({ is_all_day: 1, status: 'confirmed' });
});

test('calendars keep their selection and their place when they are listed again', () => {
  const { calendar, googleAccounts } = open();
  const listed = [
    { id: 'mine', summary: 'Mine', is_primary: true },
    { id: 'team', summary: 'Team' },
  ];
  calendar.saveGoogleCalendars(listed, 'ann@example.com');
  // Deselects 'team', which is not primary. 'new' is first saved afterwards and therefore begins
  // selected.
  calendar.applyPrimaryOnlyToSelection(true);
  calendar.updateCalendarSyncToken('mine', 'token');
  calendar.saveGoogleCalendars([...listed, { id: 'new', summary: 'New' }], 'ann@example.com');
  expect(calendar.getGoogleCalendars()).toMatchObject([
    { id: 'mine', is_selected: 1, is_primary: 1, sync_token: 'token' },
    { id: 'team', is_selected: 0, is_primary: 0 },
    { id: 'new', is_selected: 1 },
  ]);

  const times = { start_time: at(-1), end_time: at(1) };
  // One event each for a selected calendar, a deselected one and one that was never listed; the
  // clean-up has to take the last two.
  const events = ['mine', 'team', 'gone'].map((calendar_id) => ({
    id: `in ${calendar_id}`,
    calendar_id,
    ...times,
  }));
  calendar.upsertCalendarEvents(events);
  calendar.removeEventsFromDeselectedCalendars();
  expect(calendar.getActiveEvents()).toMatchObject([{ id: 'in mine' }]);

  // The same calendar id now belongs to the second account, so removing the first must leave it
  // and its event alone.
  calendar.saveGoogleCalendars([{ id: 'mine', summary: 'Mine' }], 'bob@example.com');
  googleAccounts.removeGoogleAccount('ann@example.com');
  expect(calendar.getSelectedCalendars()).toMatchObject([{ id: 'mine', account_email: 'bob@example.com' }]);
  googleAccounts.removeGoogleAccount('bob@example.com');
  expect(calendar.getActiveEvents()).toEqual([]);
});

test('an address is one contact however it is written, and keeps its name', () => {
  const { calendar } = open();
  // The first two become one address, and the null does not erase the name. An empty name is
  // stored as null, and a blank address is skipped.
  calendar.upsertContacts([
    { email: ' Ann@Example.com ', displayName: 'Ann' },
    { email: 'ann@example.com', displayName: null },
    { email: 'zoe@example.com', displayName: '' },
    { email: ' ' },
  ]);
  calendar.clearCalendarData();
  // SQLite sorts null before any text, so the contact without a name comes first.
  expect(calendar.searchContacts()).toMatchObject([
    { email: 'zoe@example.com', display_name: null },
    { email: 'ann@example.com', display_name: 'Ann' },
  ]);
  expect(calendar.searchContacts('ANN')).toHaveLength(1);
});
