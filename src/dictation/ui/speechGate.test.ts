/*
 * Pins down the numbers of the speech gate and the level meter. Readings are fed window by window
 * into a fresh gate state, whose decision is compared, and the meter is checked for rounding,
 * clamping and the displayed level.
 */
import { expect, test } from 'vitest';
import { normalizeAudioLevel, readMeter } from './audioLevel.ts';
import {
  createLocalSpeechGateState,
  getLocalSpeechGateDecision,
  recordLocalSpeechWindow,
} from './speechGate.ts';

// A high peak can't lift an rms below 0.002 out of silence. One window of speech is enough,
// although the three average less than that limit.
test.each([
  ['no reading', [], 'unavailable'],
  ['nothing at all', [[0, 0]], 'silence'],
  ['just below the limit of silence', [[0.0019, 0.5]], 'silence'],
  ['at that limit', [[0.002, 0.01]], 'insufficient_speech'],
  ['loud enough, but without a peak', [[0.005, 0.0156]], 'insufficient_speech'],
  [
    'one moment of speech among quiet ones',
    [
      [0.001, 0],
      [0.003, 0.02],
      [0.001, 0],
    ],
    'speech_detected',
  ],
  ['loud without a peak', [[0.0065, 0.01]], 'speech_detected'],
])('%s: %j is %s', (_name, readings, decision) => {
  const state = createLocalSpeechGateState();
  for (const [rms = 0, peak = 0] of readings) recordLocalSpeechWindow(state, { rms, peak });
  expect(getLocalSpeechGateDecision(state)).toBe(decision);
});

// Rounding goes towards minus infinity: 0.0077 is under 1/128 and becomes 0, while -0.0001 becomes
// -1/128. The -2 is clamped to -1, so the squares add up to 1.5.
test('the meter reads in steps of 1/128, rounded down', () => {
  expect(readMeter(new Float32Array([0, 0.0077]))).toEqual({ rms: 0, peak: 0 });
  expect(readMeter(new Float32Array([-0.0001]))).toEqual({ rms: 1 / 128, peak: 1 / 128 });
  expect(readMeter(new Float32Array([-2, 0.5, -0.5, 0]))).toEqual({ rms: Math.sqrt(1.5 / 4), peak: 1 });
});

// Either value can raise the level without the other, but a full peak alone stays below 1.
test.each([
  [{ rms: 0.009, peak: 0.024 }, 0],
  [{ rms: 0.018, peak: 0.05 }, 0.607],
  [{ rms: 0.027, peak: 0 }, 1],
  [{ rms: 0, peak: 1 }, 0.813],
])('%j is shown as %d', (reading, level) => {
  expect(normalizeAudioLevel(reading)).toBeCloseTo(level, 3);
});
