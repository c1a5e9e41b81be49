import { webFetch } from '../base/webClient.ts';

const ANSWERS_AT_LATEST_MS = 5000;

/** Fails, with what failed and the server's status, unless the server has taken them. */
export async function postEvents(
  address: string,
  body: object,
  failure: string,
  headers: Record<string, string> = {},
): Promise<void> {
  const answer = await webFetch(address, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
    redirect: 'error', // events go where the makers said, and nowhere else
    signal: AbortSignal.timeout(ANSWERS_AT_LATEST_MS),
  });
  await answer.body?.cancel();
  if (!answer.ok) throw new Error(`${failure}: ${answer.status}`);
}
