/*
 * Feeds recordings in small parts and checks which pieces are recognised ahead, what can be
 * recalled by content, and what is handed over after a page has died. A recording keeps its
 * answers until it is ended.
 */
import { expect, test, vi } from 'vitest';
import { getExactPcmBuffer, getPcmChunkRanges } from './chunkedRecognition.ts';
import { RecordingsUnderWay } from './recordingsUnderWay.ts';
import { readSamples } from './wavReader.ts';

/**
 * Bytes, not samples: 16,000 samples of two bytes each.
 */
const SECOND = 32_000;

test('asks for each piece as soon as it is complete, and remembers what was said', async () => {
  const recognise = vi.fn(async (_pcm: Uint8Array) => ({ text: `piece ${recognise.mock.calls.length}` }));
  const recordings = new RecordingsUnderWay(recognise, () => 25 * 16_000);
  // The loudness changes from second to second, so that pieces differ in content, by which their
  // answers are found.
  const speech = new Uint8Array(60 * SECOND).map((_, i) => (i % 256) * (Math.floor(i / SECOND) % 10));
  const add = (second: number) =>
    recordings.add('a', speech.subarray(second * SECOND, (second + 1) * SECOND));
  for (let second = 0; second < 25; second++) add(second);
  // 25 seconds are exactly the limit, and only more than that starts recognition.
  expect(recognise).not.toHaveBeenCalled();
  for (let second = 25; second < 60; second++) add(second);

  const pcm = readSamples(speech);
  const pieces = getPcmChunkRanges(pcm).map(({ start, end }) => getExactPcmBuffer(pcm, start, end));
  const recalled = await Promise.all(pieces.map((piece) => recordings.recall(piece)));
  // The last piece may still grow, so it was never sent to the recogniser.
  expect(recalled).toEqual([{ text: 'piece 1' }, { text: 'piece 2' }, undefined]);

  recordings.end('a');
  expect(await recordings.recall(pieces[0] as Uint8Array)).toBeUndefined();
});

test('gives a new page what the dead one was recording, once', () => {
  const recordings = new RecordingsUnderWay(vi.fn(), () => 25 * 16_000);
  recordings.add('first', new Uint8Array([1, 2]));
  recordings.add('cancelled', new Uint8Array([3, 4]));
  recordings.add('first', new Uint8Array([5, 6]));
  recordings.end('cancelled');
  expect(recordings.takeUnfinished()).toEqual([{ id: 'first', samples: new Uint8Array([1, 2, 5, 6]) }]);

  recordings.add('second', new Uint8Array([7, 8]));
  // The second call drops 'first', which the call before had marked as taken.
  expect(recordings.takeUnfinished()).toEqual([{ id: 'second', samples: new Uint8Array([7, 8]) }]);
  expect(recordings.takeUnfinished()).toEqual([]);
});
