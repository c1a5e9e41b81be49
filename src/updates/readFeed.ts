import { webFetch } from '../base/webClient.ts';
import { readManifest } from './manifest.ts';

// A program of its own: the 30 MB that a request and YAML take end with it, and the application runs all day.
const [address = ''] = process.argv.slice(2);
try {
  // All that follows is judged by this answer, so it comes from this address and no other.
  const answer = await webFetch(address, { redirect: 'error' });
  if (!answer.ok) throw new Error(`HTTP ${answer.status} fetching ${address}`);
  console.log(JSON.stringify({ update: readManifest(await answer.text()) }));
} catch (reason) {
  const { message, cause } = reason as Error; // `fetch` tells only in its cause what happened
  console.log(JSON.stringify({ error: cause instanceof Error ? cause.message : message }));
}
