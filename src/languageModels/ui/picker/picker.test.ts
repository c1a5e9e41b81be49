/*
 * Checks the picker's number formats at their edges, and that the catalogue's providers and the
 * picture files fit together.
 */
import { expect, test } from 'vitest';
import { modelCatalogue } from '../../common/modelCatalogue.ts';
import { formatBytes, formatETA } from './formats.ts';
import { getProviderIcon, isMonochromeProvider } from './modelPicker.ts';

test.each<[bytes: number, text: string, decimals?: number]>([
  [0, '0 Bytes'],
  [1023, '1023 Bytes'],
  [1024, '1 KB'],
  [1536, '1.5 KB'],
  [1536, '2 KB', -1],
  [5_000_000_000, '4.66 GB'],
])('%i bytes are %s', (bytes, text, decimals) => {
  expect(formatBytes(bytes, decimals)).toBe(text);
});

test.each([
  [59.4, '59s'],
  [61, '1m 1s'],
  [119.6, '1m 60s'],
])('%f seconds are %s', (seconds, text) => {
  expect(formatETA(seconds)).toBe(text);
});

test('everyone whose models can be picked has a mark', () => {
  const { cloudProviders, enterpriseProviders, localProviders } = modelCatalogue;
  const providers = [...cloudProviders, ...enterpriseProviders, ...localProviders].map(({ id }) => id);
  // Compared with an empty list, so a failure names the providers that lack a picture.
  expect(providers.filter((id) => !getProviderIcon(id))).toEqual([]);
  expect(providers.filter(isMonochromeProvider)).toEqual(['openai', 'anthropic', 'openai-oss']);
  expect(getProviderIcon('corvena')).toBeUndefined();
});
