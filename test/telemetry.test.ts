/*
 * Compares the telemetry that reaches an ingest server with what really happened in the
 * application. While the server answers 503, events gather in a queue file on disk; after a
 * restart with status 200 they must arrive together with those of the new start.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { startDesktop } from './desktop/desktop.ts';
import { startIngestServer } from './ingestServer.ts';
import { processesOf } from './shell.ts';
import { createSpeaker, expectSpoken, type Recording } from './speaker.ts';
import { quitVorlen, recordings, startVorlen } from './vorlen.ts';

const [recording] = recordings as [Recording];

test('after an evening without network the makers hear of everything once, and nothing of what was said', async () => {
  const ingest = await startIngestServer();
  onTestFinished(() => ingest.close());
  await using desktop = await startDesktop({ isStill: true, env: { ...ingest.env, DICTATION_KEY: 'F8' } });
  const queue = path.join(desktop.home, '.config/Vorlen-development/telemetry/queue.jsonl');
  // Tells only that the event is in the file at least once, so an earlier one of the same name
  // would satisfy it too.
  const isQueued = (event: string) =>
    expect.poll(() => readFileSync(queue, 'utf8').includes(`"event":"${event}"`)).toBe(true);

  ingest.status = 503;
  await startVorlen(desktop);
  const speaker = createSpeaker(desktop, await desktop.openEditor());
  const text = await speaker.newText(() => speaker.dictate(recording));
  expectSpoken(text, recording);
  await isQueued('dictation_finished');
  // The first capsule has to be gone, or the next wait for a visible one would end at once.
  await expect.poll(speaker.isCapsuleVisible).toBe(false);
  await desktop.keys.down('F8');
  await expect.poll(speaker.isCapsuleVisible).toBe(true);
  await pause(1500); // nothing is said
  await desktop.keys.up('F8');
  await isQueued('error_occurred');
  for (const id of processesOf(desktop, 'WebKitWebProcess')) process.kill(id, 'SIGKILL');
  await isQueued('renderer_process_gone');
  await quitVorlen(desktop);
  expect(ingest.events).toEqual([]);

  ingest.status = 200;
  await startVorlen(desktop);
  await expect.poll(() => ingest.names().filter((name) => name === 'app_opened')).toHaveLength(2);
  await quitVorlen(desktop);
  // Counted after the application has quit, so that events sent while it closes are included.
  const times = (event: string) => ingest.names().filter((name) => name === event).length;
  expect({
    opened: times('app_opened'),
    dictations: times('dictation_finished'),
    errors: times('error_occurred'),
  }).toEqual({ opened: 2, dictations: 2, errors: 1 });
  const ids = ingest.events.map(({ properties }) => properties.event_id);
  expect(new Set(ids).size).toBe(ids.length);

  // The whole requests are searched, not just the events, and for the words as they were heard,
  // which may differ from the recording's text.
  const told = JSON.stringify(ingest.requests);
  for (const word of text.split(' ')) expect(told).not.toContain(word);
  expect(told).not.toMatch(/https?:|@/);
});
