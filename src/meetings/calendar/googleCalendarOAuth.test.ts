/*
 * Takes the sign-in through its whole path, with a function in place of the browser and a local
 * server in place of Google. The function reads the address that the flow opens and calls the
 * flow's own listener, as a redirect would. The tests compare what the browser is shown, what the
 * caller gets and which tokens are stored; the last ones cover missing settings and token renewal.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { googleEnv, startGoogle } from '../../../test/googleCalendar.ts';
import { openStorage } from '../../../test/storage.ts';
import { GoogleCalendarOAuth } from './googleCalendarOAuth.ts';

let google: Awaited<ReturnType<typeof startGoogle>>;
beforeEach(async () => {
  google = await startGoogle();
});
afterEach(() => google.close());

const PATIENT = { timeout: 20_000 };

type Question = Record<'redirect_uri' | 'state' | 'code_challenge', string>;

/** A person whose browser does that when it is opened. */
async function open(browse: (question: Question) => Promise<void> = async () => {}, env = {}) {
  const { googleAccounts } = (await openStorage()).databaseManager;
  // The browsing is started but not awaited. The flow answers the redirect only once openAddress
  // has returned, so waiting for the visit here would block both.
  const opener = {
    openAddress: async (address: string) =>
      void browse(Object.fromEntries(new URL(address).searchParams) as Question),
  };
  // The page already carries a protocol of its own, to show that the flow replaces it and keeps
  // other parameters such as lang.
  const settings = {
    ...googleEnv,
    GOOGLE_CALENDAR_CALLBACK_PAGE: 'https://vorlen.example/done?lang=ru&protocol=other',
    ...env,
  };
  return {
    googleAccounts,
    oauth: new GoogleCalendarOAuth(googleAccounts, opener, google.addresses, settings),
  };
}

/**
 * Keeps the 302 itself as the answer instead of following it to the page.
 */
const visit = (address: string) => fetch(address, { redirect: 'manual' });

test('who signs in is connected, whatever other pages call on us meanwhile', async () => {
  const answers: Response[] = [];
  // Five calls must not end the sign-in: no state, an odd path, an error without state, a wrong
  // state, and the right state with neither code nor error. Only the sixth counts.
  const { oauth, googleAccounts } = await open(async ({ redirect_uri, state }) => {
    for (const path of [
      '/favicon.ico',
      '//',
      '/?error=access_denied',
      '/?state=guessed&code=1',
      `/?state=${state}`,
    ])
      answers.push(await visit(redirect_uri + path));
    answers.push(await visit(`${redirect_uri}/?state=${state}&code=granted`));
  });
  expect(await oauth.startOAuthFlow()).toEqual({ success: true, email: 'ann@example.com' });
  // Polled because the flow may settle before the browser has received its answer.
  await expect
    .poll(() => answers.map(({ status }) => status), PATIENT)
    .toEqual([400, 400, 400, 400, 400, 302]);
  expect(answers[5]?.headers.get('location')).toBe(
    'https://vorlen.example/done?lang=ru&protocol=halvora&gcal_connected=true',
  );
  // A single request shows that the stray calls never reached the exchange. The verifier has 43
  // characters, which is 32 bytes in base64url.
  expect(google.requests).toEqual([
    expect.stringMatching(
      /^\/token code=granted&client_id=vorlen&client_secret=known\+to\+us&redirect_uri=http%3A%2F%2F127.0.0.1%3A\d+&grant_type=authorization_code&code_verifier=[\w-]{43}$/,
    ),
  ]);
  expect(await googleAccounts.getGoogleTokens()).toMatchObject({
    google_email: 'ann@example.com',
    access_token: 'ann@example.com',
    refresh_token: 'lasting',
  });
});

// Each row fails at a later step: before the exchange, in its answer, in the identity token, whose
// middle part "y" isn't JSON, and on a null answer, which raises an ordinary TypeError and so gets
// the general word server_error.
test.each([
  ['the person declines', 'error=access_denied', {}, 'access_denied', 'OAuth error: access_denied'],
  [
    'the code is refused',
    'code=old',
    { error: 'invalid_grant', error_description: 'Too late' },
    'token_exchange_failed',
    'Token exchange failed: Too late',
  ],
  ['nobody says whose it is', 'code=1', { id_token: 'x.y.z' }, 'no_email', 'Could not extract email'],
  ['the answer makes no sense', 'code=1', null, 'server_error', 'null'],
])('when %s, browser and asker hear of it', async (_, query, tokens, word, message) => {
  google.tokens = tokens;
  let answer: Response | undefined;
  const { oauth, googleAccounts } = await open(
    async ({ redirect_uri, state }) => {
      answer = await visit(`${redirect_uri}/?state=${state}&${query}`);
    },
    { HALVORA_CHANNEL: 'staging' },
  );
  await expect(oauth.startOAuthFlow()).rejects.toThrow(message);
  await expect
    .poll(() => answer?.headers.get('location'), PATIENT)
    .toContain(`protocol=halvora-staging&gcal_error=${word}`);
  // Whatever the step, nothing may be stored for a sign-in that failed.
  expect(googleAccounts.getGoogleAccounts()).toEqual([]);
});

test('without a page for it, the browser shows how it went', async () => {
  let page = '';
  const browse = async ({ redirect_uri, state }: Question) => {
    page = await (await visit(`${redirect_uri}/?state=${state}&code=1`)).text();
  };
  const { oauth } = await open(browse, { GOOGLE_CALENDAR_CALLBACK_PAGE: undefined });
  await oauth.startOAuthFlow();
  await expect.poll(() => page, PATIENT).toContain('Vorlen');
});

test('a sign-in that nobody finishes ends, and its listener with it', async () => {
  let address = '';
  // Takes the place of the two-minute limit, so the test decides when time is up.
  const limit = new AbortController();
  const { oauth } = await open(async ({ redirect_uri }) => {
    address = redirect_uri;
    limit.abort();
  });
  await expect(oauth.startOAuthFlow(limit.signal)).rejects.toThrow('OAuth flow timed out');
  // The connection is refused because the flow has closed its port.
  await expect(visit(address)).rejects.toThrow();
});

// An empty secret counts as a missing one, and the error names the setting to fill in.
test('without a client there is no sign-in', async () => {
  const { oauth } = await open(undefined, { GOOGLE_CALENDAR_CLIENT_SECRET: '' });
  await expect(oauth.startOAuthFlow()).rejects.toThrow('GOOGLE_CALENDAR_CLIENT_SECRET');
});

// The margin is 5 minutes: with 4 left the token is renewed, with 6 the stored one is still given
// out.
test.each([
  [4, 'ann@example.com'],
  [6, 'stored'],
])('a token that lasts %d more minutes gives %s', async (minutes, token) => {
  const { oauth, googleAccounts } = await open();
  const stored = { google_email: 'ann@example.com', refresh_token: 'first', scope: 'email' };
  const expires_at = Date.now() + minutes * 60_000;
  await googleAccounts.saveGoogleTokens({ ...stored, access_token: 'stored', expires_at });
  expect(await oauth.getValidAccessToken('ann@example.com')).toBe(token);
  // A renewal changes the access token but keeps the first refresh token, without which the next
  // renewal would be impossible.
  expect(await googleAccounts.getAllGoogleTokens()).toMatchObject([{ ...stored, access_token: token }]);
  await expect(oauth.getValidAccessToken('bob@example.com')).rejects.toThrow(
    'No Google tokens found for bob',
  );
});
