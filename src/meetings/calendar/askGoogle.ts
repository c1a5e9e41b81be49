/*
 * Sends a request to Google and hands back the status with the parsed body; a refusal such as 403
 * is returned, not thrown, so the caller must check the status.
 */
import { webFetch } from '../../base/webClient.ts';

const TIME_LIMIT_MS = 10_000;

export const GOOGLE = {
  authorization: 'https://accounts.google.com/o/oauth2/v2/auth',
  token: 'https://oauth2.googleapis.com/token',
  revocation: 'https://oauth2.googleapis.com/revoke',
  calendar: 'https://www.googleapis.com/calendar/v3',
};

/** Google answers in JSON, also when it refuses. Anything else comes from somewhere on the way. */
export async function askGoogle<T>(
  address: string,
  { signal, ...request }: RequestInit = {},
): Promise<{ status: number; body: T }> {
  // Joins the caller's signal instead of replacing it: whichever aborts first ends the request.
  const timeLimit = AbortSignal.timeout(TIME_LIMIT_MS);
  const response = await webFetch(address, {
    ...request,
    signal: signal ? AbortSignal.any([signal, timeLimit]) : timeLimit,
  });
  const text = await response.text();
  try {
    return { status: response.status, body: JSON.parse(text) };
  } catch {
    throw new Error(`Invalid JSON response: ${text.slice(0, 200)}`);
  }
}
