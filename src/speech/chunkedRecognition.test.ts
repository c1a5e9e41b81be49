/*
 * Checks where a recording is cut, which bytes each request gets and how the texts are joined,
 * with fake requests in place of a recogniser. Most cases use seven samples, the last a minute of
 * made-up speech.
 */
import { expect, test, vi } from 'vitest';
import { getPcmChunkRanges, transcribePcmInChunks } from './chunkedRecognition.ts';

/**
 * Tests pass subarray(1), a view that starts four bytes into its buffer, so bytes taken without
 * that offset would begin with sample 0.
 */
const pcm = Float32Array.from({ length: 7 }, (_, index) => index);
/**
 * Copies first, because the buffer behind the bytes is the whole recording.
 */
const asFloats = (bytes: Uint8Array) => [...new Float32Array(new Uint8Array(bytes).buffer)];

test('sends each chunk exactly its own samples, one after the other', async () => {
  const texts = ['мы пойдём завтра', 'Завтра', '  ', 'Завтра'];
  const sent: number[][] = [];
  let running = 0;
  const result = await transcribePcmInChunks(
    pcm.subarray(1),
    async (bytes, { chunkIndex }) => {
      // A request begun before the last one ended would find 1 here.
      expect(running++).toBe(0);
      await Promise.resolve();
      running--;
      sent.push(asFloats(bytes));
      return { text: texts[chunkIndex - 1] };
    },
    { maxChunkSamples: 2 },
  );
  expect(sent).toEqual([
    [1, 2],
    [3, 4],
    [5, 6],
  ]);
  expect(result).toEqual({ text: 'мы пойдём завтра', chunksTotal: 3 });
});

test('keeps a word that is said again after a silent chunk', async () => {
  // The blank reply marks a silence, so the repeated word is no doubling at a border and stays.
  const texts = ['пойдём завтра', ' ', 'Завтра'];
  const request = async () => ({ text: texts.shift() });
  const { text } = await transcribePcmInChunks(pcm.subarray(1), request, { maxChunkSamples: 2 });
  expect(text).toBe('пойдём завтра Завтра');
});

test('asks nothing about an empty recording, and fails as a whole with one chunk', async () => {
  const request = vi.fn(async () => Promise.reject(new Error('ONNX worker crashed')));
  expect(await transcribePcmInChunks(new Float32Array(), request)).toEqual({ text: '', chunksTotal: 0 });
  expect(request).not.toHaveBeenCalled();
  await expect(transcribePcmInChunks(pcm, request)).rejects.toThrow('ONNX worker crashed');
});

test('cuts speech at its latest pause in the last seconds of a piece, and never after the limit', () => {
  const speech = new Float32Array(60 * 16_000).map((_, i) => Math.sin(i));
  // The first piece ends at 25 s and is searched from 16.92 s on, so the pause at 10 s is out of
  // reach. Those at 19 and 22 s are equally quiet and the later wins: the last step whose
  // surroundings are all silent is sample 358400, or 22.4 s.
  for (const second of [10, 19, 22]) speech.fill(0, second * 16_000, (second + 0.5) * 16_000);
  const [first, ...others] = getPcmChunkRanges(speech).map(({ start, end }) => [
    start / 16_000,
    end / 16_000,
  ]);
  expect(first?.[1]).toBeCloseTo(22.4, 1);
  for (const [start = 0, end = 0] of others) expect(end - start).toBeLessThanOrEqual(25);
  expect(others.at(-1)?.[1]).toBe(60);
  expect(() => getPcmChunkRanges(speech, 0)).toThrow('maxChunkSamples must be a positive integer');
});
