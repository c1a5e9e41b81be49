/*
 * Drives the service against a local HTTPS server that stands in for both receivers, with a fake
 * shell and a fresh user folder before each test. Within one test that folder stays, so a second
 * `start()` behaves like the application being started again. `shutdown()` is awaited before the
 * server's records or the folder are examined, since it sends what is still queued.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { Socket } from 'node:net';
import { join } from 'node:path';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startIngestServer } from '../../test/ingestServer.ts';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { createFakeShell } from '../shell/fake.ts';
import { TelemetryService } from './telemetryService.ts';

let ingest: Awaited<ReturnType<typeof startIngestServer>>;
let userData: string;
beforeAll(async () => {
  ingest = await startIngestServer();
  // The configuration takes only `https:` hosts, so Node must accept this server's certificate.
  // The call replaces the default list, which is why the existing certificates are passed along
  // with the new one.
  setDefaultCACertificates([...getCACertificates('default'), readFileSync(ingest.authority, 'utf8')]);
});
afterAll(() => ingest.close());
beforeEach(() => {
  userData = temporaryFolder();
  ingest.forget();
});

const inFolder = (file = '') => join(userData, 'telemetry', file);

/**
 * `env` is spread last, so a test can override one of the server's settings, as with an empty key.
 */
function start({ env = {}, hasKeyring = true } = {}) {
  const shell = createFakeShell({ folders: { userData }, hasKeyring });
  return new TelemetryService(shell, { ...ingest.env, ...env });
}

test.each([
  ['without a project key', { QUASTEL_POSTHOG_API_KEY: '' }, 'missing-api-key'],
  ['switched off', { QUASTEL_TELEMETRY_ENABLED: ' Off ' }, 'env-disabled'],
  [
    'without a server that nobody can listen to',
    { QUASTEL_POSTHOG_HOST: 'http://localhost' },
    'missing-host',
  ],
])('%s nothing is kept, and nothing leaves the machine', async (_, env, reason) => {
  // The spy still lets connections through; it is there to count them.
  const connect = vi.spyOn(Socket.prototype, 'connect');
  const telemetry = start({ env });
  expect(await telemetry.capture('app_opened')).toEqual({ queued: false, reason });
  expect(await telemetry.captureError(new Error('x'))).toEqual({ queued: false, reason });
  // An unlisted name gets its own reason even while telemetry is off, because the list is
  // consulted before the configuration's answer.
  expect(await telemetry.capture('what_was_said')).toEqual({ queued: false, reason: 'event-not-allowed' });
  await telemetry.shutdown();
  expect(readdirSync(userData)).toEqual([]);
  expect(connect).not.toHaveBeenCalled();
  connect.mockRestore();
});

test('both servers get an event, the second one less of it', async () => {
  const telemetry = start();
  const answer = await telemetry.capture('model_ready', { model: 'm', model_cache_complete: true });
  await telemetry.capture('dictation_started');
  await telemetry.shutdown();

  expect(ingest.names()).toEqual(['model_ready', 'dictation_started']);
  expect(ingest.events[0]?.properties).toMatchObject({
    model: 'm',
    model_cache_complete: true,
    platform: 'linux',
  });
  expect(ingest.statistics).toEqual([
    {
      ts: expect.any(Number),
      name: 'model_ready',
      event_id: 'event_id' in answer && answer.event_id,
      properties: expect.objectContaining({ contract_version: 2, model: 'm' }),
    },
  ]);
  // The complete list of names, not a sample: `model_cache_complete` and `anonymous_user_id` must
  // not appear here, though the first server gets the former.
  expect(Object.keys(ingest.statistics[0]?.properties ?? {}).sort()).toEqual([
    'app_channel',
    'app_version',
    'arch',
    'contract_version',
    'event_id',
    'model',
    'platform',
    'platform_name',
  ]);
  // Sorted because the two servers are contacted at the same time, in no fixed order.
  expect(ingest.requests.map(({ url, token }) => [url, token]).sort()).toEqual([
    ['/batch/', undefined],
    ['/p/quastel/events', 'write-only'],
  ]);
});

test('what the servers refused arrives at a later start, each once and under the same name', async () => {
  ingest.status = 503;
  const offline = start();
  await offline.capture('first_app_opened', {}, { onceKey: 'first' });
  await offline.capture('app_opened');
  await offline.shutdown();
  expect(ingest.requests).not.toEqual([]);
  expect(readdirSync(inFolder()).map((file) => statSync(inFolder(file)).mode & 0o777)).toEqual(
    Array(4).fill(0o600),
  );

  ingest.status = 200;
  const online = start();
  // The key was noted when the event entered the queue, not when a server took it, so the refused
  // event is delivered from the file and not counted again.
  const again = await online.capture('first_app_opened', {}, { onceKey: 'first' });
  expect(again).toEqual({ queued: false, reason: 'already-sent' });
  await online.capture('app_opened');
  await online.shutdown();
  expect(ingest.names()).toEqual(['first_app_opened', 'app_opened', 'app_opened']);
  expect(ingest.statistics).toHaveLength(3);
  expect(new Set(ingest.events.map((event) => event.distinct_id)).size).toBe(1);
});

test('a start goes on where nothing can be written', async () => {
  // A plain file at the folder's path keeps the service from opening its folder.
  writeFileSync(inFolder(), 'a file in its place');
  const telemetry = start();
  expect(await telemetry.capture('app_opened')).toEqual({ queued: false, reason: 'telemetry-unavailable' });
  await telemetry.shutdown();
});

test.each([true, false])('the person has one random name, with a keyring: %s', async (hasKeyring) => {
  for (const _ of [1, 2]) {
    const telemetry = start({ hasKeyring });
    await telemetry.capture('app_opened');
    await telemetry.shutdown();
  }
  const [first, second] = ingest.events.map((event) => event.distinct_id);
  expect(first).toBe(second);
  const stored = readdirSync(inFolder()).map((file) => readFileSync(inFolder(file), 'utf8'));
  // `stored` is an array, so a file must consist of the identifier and nothing else to match; with
  // a keyring none does.
  expect(stored.includes(first ?? '')).toBe(!hasKeyring);
});
