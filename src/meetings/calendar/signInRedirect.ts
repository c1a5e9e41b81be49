import { on } from 'node:events';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { i18nMain } from '../../base/i18nMain.ts';

export type Outcome = { gcal_connected: 'true' } | { gcal_error: string };

/** By which the page after the sign-in finds this installation. */
const PROTOCOL_BY_CHANNEL: Record<string, string> = {
  development: 'halvora-dev',
  staging: 'halvora-staging',
  production: 'halvora',
};

/**
 * Waits until Google sends the browser back. Any page can call on us here, and only the one from Google knows the
 * state; browsers also ask for an icon.
 */
export async function awaitRedirect(listener: Server, state: string, signal: AbortSignal) {
  for await (const event of on(listener, 'request', { signal })) {
    const [request, response] = event as [IncomingMessage, ServerResponse];
    response.setHeader('connection', 'close');
    const query = new URLSearchParams(request.url?.split('?')[1]);
    if (query.get('state') === state && (query.get('code') || query.get('error'))) return { query, response };
    response.writeHead(400, { 'content-type': 'text/html' }).end('<h3>Invalid request.</h3>');
  }
  throw new Error('The listener for the sign-in has ended');
}

/** Shows in the browser how it went: on the product's page for that, or without one in a line of ours. */
export function showOutcome(response: ServerResponse, outcome: Outcome, env: NodeJS.ProcessEnv): void {
  const page = URL.parse(env.GOOGLE_CALENDAR_CALLBACK_PAGE ?? '');
  if (!page) {
    const isConnected = 'gcal_connected' in outcome;
    response.setHeader('content-type', 'text/plain; charset=utf-8');
    response.end(i18nMain.t(isConnected ? 'calendar.signIn.connected' : 'calendar.signIn.failed'));
    return;
  }
  const protocol = PROTOCOL_BY_CHANNEL[env.HALVORA_CHANNEL ?? ''] ?? 'halvora';
  for (const [key, value] of Object.entries({ protocol, ...outcome })) page.searchParams.set(key, value);
  response.writeHead(302, { location: page.href }).end();
}
