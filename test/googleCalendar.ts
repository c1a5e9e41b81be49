import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import type { GoogleEvent } from '../src/meetings/calendar/googleEvents.ts';

export const googleEnv = {
  GOOGLE_CALENDAR_CLIENT_ID: 'vorlen',
  GOOGLE_CALENDAR_CLIENT_SECRET: 'known to us',
};

const idToken = (claims: object) =>
  `head.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.signature`;

/** Google's sign-in and calendars, on this machine. An access token is the address of whom it is for. */
export async function startGoogle() {
  const google = {
    tokens: {
      access_token: 'ann@example.com',
      refresh_token: 'lasting',
      expires_in: 3600,
      id_token: idToken({ email: 'ann@example.com' }),
    } as unknown,
    /** Everybody sees all of them. The main one of an account bears its name. */
    calendars: ['ann@example.com'],
    /** Of each calendar: all there is, and what has changed since one last asked. */
    events: {} as Record<string, GoogleEvent[]>,
    changes: {} as Record<string, GoogleEvent[]>,
    isTokenOld: false,
    /** The status of every answer of the calendars. */
    status: 200,
    /** Holds back the answers to addresses that begin with it, until `release`. */
    held: 'nothing',
    release: () => {},
    requests: [] as string[],
    addresses: { authorization: '', token: '', revocation: '', calendar: '' },
    close() {
      server.close();
      server.closeAllConnections();
    },
  };

  function answer(url: URL, asker = ''): unknown {
    if (url.pathname === '/token') return google.tokens;
    if (url.pathname === '/users/me/calendarList') {
      return { items: google.calendars.map((id) => ({ id, primary: asker.endsWith(id) })) };
    }
    const calendar = decodeURIComponent(url.pathname.split('/')[2] ?? '');
    const list = url.searchParams.has('syncToken') ? google.changes : google.events;
    return { items: list[calendar] ?? [], nextSyncToken: `after ${google.requests.length}` };
  }

  const server = createServer(async (request, response) => {
    const url = new URL(request.url ?? '', 'http://google');
    const body = await text(request);
    google.requests.push(`${url.pathname}${url.search}${body && ` ${body}`}`);
    if (url.pathname.startsWith(google.held)) {
      await new Promise<void>((resolve) => {
        google.release = resolve;
      });
    }
    const isOld = google.isTokenOld && url.searchParams.has('syncToken');
    const status = isOld ? 410 : request.method === 'GET' ? google.status : 200;
    const refusal = { error: { message: 'Backend Error' } };
    response
      .writeHead(status)
      .end(JSON.stringify(status === 200 ? answer(url, request.headers.authorization) : refusal));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  google.addresses = {
    authorization: `${address}/auth`,
    token: `${address}/token`,
    revocation: `${address}/revoke`,
    calendar: address,
  };
  return google;
}
