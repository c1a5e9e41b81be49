/*
 * Pins down how addresses that people enter become the base of an interface, and how endpoints and
 * the version are put back on.
 */
import { expect, test } from 'vitest';
import { buildApiUrl, ensureV1Suffix, normalizeBaseUrl } from './apiEndpoints.ts';

// Endpoints come off in a fixed order, each at most once: `/models/responses` loses `responses`,
// then `models`. In `/v1/models/` the last slash keeps the endpoint from matching, so only the
// slash goes.
test.each([
  [undefined, ''],
  ['  ', ''],
  [' https://a.example/v1/ ', 'https://a.example/v1'],
  ['https://a.example/x/v1/chat/completions', 'https://a.example/x/v1'],
  ['https://a.example/api//chat/completions', 'https://a.example/api'],
  ['https://a.example/V1/MODELS', 'https://a.example/v1'],
  ['https://a.example/models/responses', 'https://a.example'],
  ['https://a.example/v1/audio/translations', 'https://a.example/v1'],
  ['https://a.example/v1/models/', 'https://a.example/v1/models'],
])('the base of %j is %j', (address, base) => {
  expect(normalizeBaseUrl(address)).toBe(base);
});

test('an endpoint joins its base with one slash, and the usual base where there is none', () => {
  expect(buildApiUrl('https://a.example/', 'models')).toBe('https://a.example/models');
  expect(buildApiUrl('https://a.example', '/models')).toBe('https://a.example/models');
  // A blank base counts as none, and an empty path adds no slash.
  expect(buildApiUrl(' ', '')).toBe('https://api.openai.com/v1');
});

test.each([
  ['', ''],
  ['https://a.example/', 'https://a.example/v1'],
  ['https://a.example/v1/models', 'https://a.example/v1'],
])('the first version of %j is at %j', (base, address) => {
  expect(ensureV1Suffix(base)).toBe(address);
});
