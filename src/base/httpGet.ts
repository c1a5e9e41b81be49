import { once } from 'node:events';
import type { ClientRequest, IncomingMessage, OutgoingHttpHeaders } from 'node:http';
import { webClient } from './webClient.ts';

const MOST_REDIRECTS = 20;
const ANSWER_TIMEOUT_MS = 120_000;

/**
 * Asks for a file and gives the final answer as it comes over the line: `fetch` would unpack a compressed body,
 * and its length would no longer be the one that the server announced.
 */
export async function httpGet(
  address: string,
  headers: OutgoingHttpHeaders,
  signal?: AbortSignal,
): Promise<IncomingMessage> {
  let url = new URL(address);
  for (let redirects = 0; ; redirects++) {
    const { get } = await webClient(url);
    const request = get(url, { headers: { 'accept-encoding': 'identity', ...headers }, signal });
    request.setTimeout(ANSWER_TIMEOUT_MS, () =>
      request.destroy(Object.assign(new Error('The server does not answer'), { code: 'ETIMEDOUT' })),
    );
    const response = await answerTo(request);
    request.setTimeout(0);

    const { statusCode = 0, headers: answered } = response;
    const isRedirect = [301, 302, 303, 307, 308].includes(statusCode) && answered.location;
    if (!isRedirect || redirects === MOST_REDIRECTS) return response;
    response.resume();
    url = new URL(answered.location ?? '', url);
  }
}

export async function answerTo(request: ClientRequest): Promise<IncomingMessage> {
  // Once the answer is there, it tells of a broken line itself.
  request.on('error', () => {});
  try {
    const [response] = await once(request, 'response');
    return response;
  } catch (error) {
    // A host that refuses at each of its addresses: only the errors inside have messages.
    if (error instanceof AggregateError)
      error.message ||= error.errors.map(({ message }) => message).join(', ');
    throw error;
  }
}
