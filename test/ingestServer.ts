/*
 * Answers HTTPS requests on a free local port and records what they carry, sorted by the shape of
 * their bodies. A certificate is made first, then the server listens, and only then is the
 * environment for the program under test filled in, since it holds the port. Tests set the status
 * to have requests refused, and call `forget` to begin anew.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { json } from 'node:stream/consumers';

/**
 * An entry of a body's `batch`.
 */
interface Event {
  event: string;
  distinct_id: string;
  properties: Record<string, unknown>;
}
/**
 * An entry of a body's `events`.
 */
interface Statistic {
  name: string;
  event_id: string;
  properties: Record<string, unknown>;
}

/** Both servers that usage events go to, on this machine, with an authority of their own. */
export async function startIngestServer() {
  const folder = mkdtempSync(path.join(tmpdir(), 'vorlen-ingest-'));
  const [key, authority] = [path.join(folder, 'key.pem'), path.join(folder, 'authority.pem')];
  // The certificate is self-signed, so the same file serves the server as its certificate and the
  // client as the authority to accept. Clients compare the host with the alternative name, hence
  // `localhost` in the addresses too.
  execFileSync(
    'openssl',
    [
      ...['req', '-x509', '-nodes', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1'],
      ...['-subj', '/CN=localhost', '-addext', 'subjectAltName=DNS:localhost'],
      ...['-keyout', key, '-out', authority],
    ],
    { stdio: 'ignore' },
  );

  const ingest = {
    /** What it answers; it keeps only what it has accepted. */
    status: 200,
    events: [] as Event[],
    statistics: [] as Statistic[],
    /** Everything that was ever sent, as it came. */
    requests: [] as { url: string | undefined; token: unknown; body: unknown }[],
    names: () => ingest.events.map(({ event }) => event),
    forget() {
      ingest.status = 200;
      // Emptied in place, so a list that a test already holds stays the current one.
      for (const list of [ingest.events, ingest.statistics, ingest.requests]) list.length = 0;
    },
    authority,
    env: {} as Record<string, string>,
    close() {
      server.close();
      // Connections kept alive would hold the server open.
      server.closeAllConnections();
      rmSync(folder, { recursive: true });
    },
  };
  const server = createServer({ key: readFileSync(key), cert: readFileSync(authority) });
  server.on('request', async (request, response) => {
    const body = (await json(request)) as { batch?: Event[]; events?: Statistic[] };
    // Read after the body has come, so one status decides both whether the entries are kept and
    // what is answered.
    const { status } = ingest;
    // Recorded before the status is looked at, so refused requests are here too.
    ingest.requests.push({ url: request.url, token: request.headers['x-ingest-token'], body });
    if (status === 200) {
      ingest.events.push(...(body.batch ?? []));
      ingest.statistics.push(...(body.events ?? []));
    }
    response.writeHead(status).end();
  });
  server.listen(0, 'localhost');
  await once(server, 'listening');
  const address = `https://localhost:${(server.address() as AddressInfo).port}`;
  // Node reads the extra authority only when a process starts, so these have to be in its
  // environment from the beginning.
  ingest.env = {
    QUASTEL_POSTHOG_API_KEY: 'project-key',
    QUASTEL_POSTHOG_HOST: address,
    QUASTEL_STATS_INGEST_URL: `${address}/p/quastel/events`,
    QUASTEL_STATS_INGEST_TOKEN: 'write-only',
    NODE_EXTRA_CA_CERTS: authority,
  };
  return ingest;
}
