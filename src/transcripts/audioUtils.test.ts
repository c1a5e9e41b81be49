/*
 * Checks the step from three samples to two, including rounding and lengths that don't divide
 * evenly.
 */
import { expect, test } from 'vitest';
import { downsample24kTo16k } from './audioUtils.ts';

// A lone sample yields none, since floor(1 / 1.5) is 0; -1.5 rounds to -1.
test.each([
  [[], []],
  [[7], []],
  [
    [100, 200, 300],
    [100, 250],
  ],
  [
    [0, -1, -2],
    [0, -1],
  ],
  [
    [0, 1, 2, 9],
    [0, 2],
  ],
])('%j at 24 kHz is %j at 16 kHz', (input, output) => {
  const pcm = Buffer.from([...new Uint8Array(Int16Array.from(input).buffer), 5]); // and half a sample
  expect([...new Int16Array(new Uint8Array(downsample24kTo16k(pcm)).buffer)]).toEqual(output);
});
