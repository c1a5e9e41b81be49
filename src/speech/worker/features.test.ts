/*
 * Holds the fast feature code against a slow, literal calculation of the same frames. `plainFrame`
 * does the transform and the filters directly, and the results for both models must match it to
 * the last bit on recorded speech. The other tests pin the tables, the number of frames at the
 * edges and the limits of the energy.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tryDecodeWav } from '../wavReader.ts';
import { corvenaMelFbank, corvenaWindow } from './corvenaFbankAssets.ts';
import { computeCorvenaFeatures } from './corvenaFeatures.ts';
import { computeFbank, getMelFilterbank } from './speakerFeatures.ts';

const SAMPLES = join(import.meta.dirname, '../../../test/fixtures/speech/samples');
const speech = tryDecodeWav(readFileSync(join(SAMPLES, '03.wav'))) as Float32Array;

/** One frame as the definition has it: a direct transform, every filter in full. */
function plainFrame(
  frame: Float32Array,
  window: Float32Array,
  size: number,
  filters: Float32Array[],
  min: number,
): number[] {
  // Mapping a Float32Array rounds each product to 32 bits, just as writing into the input of
  // `RealFFT` does; exact equality depends on it.
  const windowed = frame.map((sample, i) => sample * (window[i] ?? 0));
  const [cos, sin] = [Math.cos, Math.sin].map((wave) =>
    Float64Array.from({ length: size }, (_, i) => wave((2 * Math.PI * i) / size)),
  ) as [Float64Array, Float64Array];
  // Samples missing up to `size` would be zeros and add nothing, so a short frame needs no
  // padding.
  const power = Float32Array.from({ length: size / 2 + 1 }, (_, f) => {
    let re = 0;
    let im = 0;
    windowed.forEach((sample, i) => {
      // The tables hold one period, so the phase wraps: with size 320, f = 3 and i = 200 it is 600
      // % 320 = 280.
      re += sample * (cos[(f * i) % size] ?? 0);
      im += sample * (sin[(f * i) % size] ?? 0);
    });
    return re * re + im * im;
  });
  return filters.map((filter) => {
    const energy = filter.reduce((sum, weight, f) => sum + weight * (power[f] ?? 0), 0);
    return Math.fround(Math.log(Math.min(Math.max(energy, min), 1e9)));
  });
}

test('the speech encoder hears exactly what the plain definition gives, on real speech', () => {
  const filters = Array.from({ length: 64 }, (_, m) => corvenaMelFbank.filter((_, i) => i % 64 === m));
  const { features, numFrames } = computeCorvenaFeatures(speech);
  expect(numFrames).toBe(Math.floor((speech.length - 320) / 160) + 1);
  for (let t = 0; t < numFrames; t++) {
    // This layout keeps all frames of a channel together; the speaker features below keep all
    // channels of a frame together.
    const heard = Array.from({ length: 64 }, (_, m) => features[m * numFrames + t]);
    const plain = plainFrame(speech.slice(160 * t, 160 * t + 320), corvenaWindow, 320, filters, 1e-9);
    expect(heard).toEqual(plain);
  }
});

test('so does the speaker model, with its two empty channels', () => {
  const window = Float32Array.from(
    { length: 400 },
    (_, i) => 0.54 - 0.46 * Math.cos((2 * Math.PI * i) / 399),
  );
  const filters = getMelFilterbank();
  const { features, numFrames } = computeFbank(speech);
  expect(numFrames).toBe(Math.floor((speech.length - 400) / 160) + 1);
  for (let t = 0; t < numFrames; t++) {
    const heard = features.subarray(80 * t, 80 * t + 80);
    // These channels gather no energy, so they are lifted to the minimum; the number is ln(1e-10)
    // in 32 bits.
    expect([heard[2], heard[9]]).toEqual([-23.025850296020508, -23.025850296020508]);
    expect([...heard]).toEqual(plainFrame(speech.slice(160 * t, 160 * t + 400), window, 512, filters, 1e-10));
  }
});

test('the tables are those that the models were trained with', () => {
  expect([0, 1, 80, 160, 319].map((n) => corvenaWindow[n])).toEqual([
    0, 9.632110595703125e-5, 0.5, 1, 9.632110595703125e-5,
  ]);
  // Frequency 1 is 50 Hz, on the slope between channels 0 and 1, whose weights add up to one but
  // for rounding.
  const weights = [1 * 64, 1 * 64 + 1, 2 * 64 + 2].map((i) => corvenaMelFbank[i]);
  expect(weights).toEqual([0.2236328125, 0.77734375, 0.55859375]);
  expect(corvenaMelFbank.filter((weight) => weight !== 0)).toHaveLength(313);
  // The last triangle ends at 8000 Hz, where rounding in the mel conversion leaves a trace instead
  // of zero. It is one of the 313 weights.
  expect(corvenaMelFbank[160 * 64 + 63]).toBeCloseTo(5.5e-15, 16);
});

// 479 samples give floor(159 / 160) + 1 = 1 frame, and one more sample completes the second. With
// 319 the floor is -1, which makes 0.
test.each([
  [319, 0],
  [320, 1],
  [479, 1],
  [480, 2],
  [400_000, 2499],
])('%i samples make %i frames', (samples, frames) => {
  const { features, numFrames } = computeCorvenaFeatures(new Float32Array(samples));
  expect(numFrames).toBe(frames);
  expect(features).toEqual(new Float32Array(64 * frames).fill(Math.log(1e-9)));
});

test('what is too loud for a file is held at the upper limit', () => {
  // Channel 0 would reach an energy of about 1.4e21 here.
  const { features } = computeCorvenaFeatures(new Float32Array(320).fill(1e9));
  expect(features[0]).toBe(Math.fround(Math.log(1e9)));
});
