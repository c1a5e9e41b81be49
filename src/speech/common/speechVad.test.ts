/*
 * Pins how loose input becomes valid detector settings: out-of-range numbers are clamped, and what
 * holds no number gets the field's default.
 */
import { expect, test } from 'vitest';
import {
  clampVadField,
  DEFAULT_SPEECH_VAD_CONFIG,
  type SpeechVadField,
  sanitizeSpeechVadConfig,
} from './speechVad.ts';

// Clamping comes before rounding: 4.4 becomes 5 through the lower limit, as rounding alone would
// give 4.
test.each<[SpeechVadField, unknown, number]>([
  ['threshold', 0.99, 0.95],
  ['threshold', '0.3', 0.3],
  ['threshold', 'abc', 0.5],
  ['threshold', null, 0.5],
  ['minSpeechDurationMs', 249.5, 250],
  ['maxSpeechDurationS', 4.4, 5],
  ['speechPadMs', -5, 0],
  ['speechPadMs', '', 100],
  ['samplesOverlap', 1, 0.95],
])('%s: %s becomes %d', (field, value, valid) => {
  expect(clampVadField(field, value)).toBe(valid);
});

test('answers exactly the six fields', () => {
  expect(sanitizeSpeechVadConfig()).toEqual(DEFAULT_SPEECH_VAD_CONFIG);
  // The unknown key must not come through.
  const config = sanitizeSpeechVadConfig({ speechPadMs: 20, dictationSileroEnabled: true });
  expect(config).toEqual({ ...DEFAULT_SPEECH_VAD_CONFIG, speechPadMs: 20 });
});
