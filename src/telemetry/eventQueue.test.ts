/*
 * Runs the event queue on a real file in a temporary folder, with a mocked send. Some tests hold a
 * send open with a promise that they resolve themselves, so that events can arrive in the middle
 * of a flush.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { EventQueue } from './eventQueue.ts';

interface Entry {
  id: number;
}

let folder: string;
let file: string;
beforeEach(() => {
  folder = temporaryFolder();
  file = join(folder, 'queue.jsonl');
});

const send = vi.fn(async (_batch: Entry[]) => {});
const open = () =>
  new EventQueue<Entry>({
    file,
    isWorthSending: ({ id }) => id !== undefined,
    batchSize: 200,
    send,
    onFailure() {},
  });
/**
 * Reads the file and not the queue's memory: these are the events that the next run would find.
 */
const waiting = () =>
  readFileSync(file, 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line).id);
/**
 * The end is left out: range(2, 5) gives 2, 3 and 4.
 */
const range = (from: number, to: number) => Array.from({ length: to - from }, (_, i) => from + i);

test('only what was sent goes, even if the oldest had to make way meanwhile', async () => {
  const queue = open();
  for (const id of range(0, 1000)) queue.add({ id });
  const answer = Promise.withResolvers<void>();
  send.mockReturnValueOnce(answer.promise);
  const first = queue.flush();
  for (const id of range(1000, 1100)) queue.add({ id });
  // The first flush still waits for its answer, so this one returns at once and sends nothing.
  expect(await queue.flush()).toEqual({ sent: 0 });
  answer.resolve();
  expect(await first).toEqual({ sent: 200 });
  // Of 1100 events the first 200 are gone and 900 remain. The limit of 1000 is applied when a
  // batch starts, and at that moment exactly 1000 were waiting.
  expect(waiting()).toEqual(range(200, 1100));
});

test('a thousand wait at most, the newest', async () => {
  // The first line isn't JSON, null is dropped on reading, and 7 and {} have no id. Of the 1500
  // good events the oldest 500 go before the send is tried, so its failure doesn't bring them
  // back.
  const lines = ['{"id":0', '7', 'null', '{}', ...range(0, 1500).map((id) => JSON.stringify({ id }))];
  writeFileSync(file, lines.join('\n'));
  send.mockRejectedValueOnce(new Error('offline'));
  expect(await open().flush()).toMatchObject({ sent: 0, error: expect.stringContaining('offline') });
  expect(waiting()).toEqual(range(500, 1500));
});

test('the last flush waits for the one under way, and sends what came meanwhile', async () => {
  const queue = open();
  queue.add({ id: 1 });
  const answer = Promise.withResolvers<void>();
  // The mock is shared by the tests of this file, and earlier calls would show up in the list
  // compared below.
  send.mockClear();
  send.mockReturnValueOnce(answer.promise);
  void queue.flush();
  queue.add({ id: 2 });
  const finished = queue.finish();
  answer.resolve();
  await finished;
  expect(send.mock.calls).toEqual([[[{ id: 1 }]], [[{ id: 2 }]]]);
});
