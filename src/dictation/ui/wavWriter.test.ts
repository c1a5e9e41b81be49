/*
 * Feeds a synthetic tone through the WAV writer block by block and decodes the result, so that
 * resampling, the joins between blocks and clipping are checked on finished file bytes.
 */
import { expect, test } from 'vitest';
import { tryDecodeWav } from '../../speech/wavReader.ts';
import { WavWriter } from './wavWriter.ts';

/** A tone, cut into blocks as a microphone delivers them. */
function write(rate: number, blockLength: number): Float32Array {
  const tone = Float32Array.from({ length: rate }, (_, i) => Math.sin((2 * Math.PI * 200 * i) / rate) / 2);
  const writer = new WavWriter(rate);
  for (let start = 0; start < rate; start += blockLength)
    writer.add(tone.subarray(start, start + blockLength));
  return tryDecodeWav(writer.finish()) as Float32Array;
}

test.each([48_000, 44_100, 16_000, 8000])(
  'a tone at %d Hz stays the same tone, across all blocks',
  (rate) => {
    const heard = write(rate, 4096);
    // At 8000 Hz the writer gives ceil(7999 / 0.5) = 15,998 samples, since the last input has no
    // right neighbour yet.
    expect(Math.abs(heard.length - 16_000)).toBeLessThanOrEqual(2);
    const errors = heard.map((value, i) => Math.abs(value - Math.sin((2 * Math.PI * 200 * i) / 16_000) / 2));
    expect(Math.max(...errors)).toBeLessThan(0.003);
  },
);

test('samples beyond full scale are limited, and a recording may be empty', () => {
  const writer = new WavWriter(16_000);
  expect(writer.finish()).toHaveLength(44);
  writer.add(new Float32Array([3, -3, 0]));
  // Three inputs give two outputs, as the last waits for a following block.
  expect(tryDecodeWav(writer.finish())?.map(Math.round)).toEqual(new Float32Array([1, -1]));
});
