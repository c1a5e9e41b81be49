/*
 * Checks the real catalogue rather than made-up data, so a wrong entry in the registry can fail
 * here as well as a wrong function.
 */
import { expect, test } from 'vitest';
import { formatPrompt, getDownloadUrl, modelCatalogue } from './modelCatalogue.ts';

const { cloudProviders, enterpriseProviders, localProviders } = modelCatalogue;
/**
 * `expect.fail` throws, so a family that was renamed or removed ends the test with its id as the
 * message.
 */
const family = (id: string) => localProviders.find((provider) => provider.id === id) ?? expect.fail(id);

test('no two models share an id or a file', () => {
  const ids = [...cloudProviders, ...enterpriseProviders, ...localProviders].flatMap(({ models }) =>
    models.map(({ id }) => id),
  );
  const files = localProviders.flatMap(({ models }) => models.map(({ fileName }) => fileName));
  // A set drops duplicates, so its size falls below the list's length as soon as one name occurs
  // twice.
  for (const names of [ids, files]) expect(new Set(names).size).toBe(names.length);
});

test('a model lies in its repository at the hub', () => {
  const { models, ...provider } = family('qwen');
  const model = models.find(({ id }) => id === 'qwen3-8b-q4_k_m') ?? expect.fail();
  const path = '/Qwen/Qwen3-8B-GGUF/resolve/main/Qwen3-8B-Q4_K_M.gguf';
  expect(getDownloadUrl(provider, model)).toBe(`${provider.baseUrl}${path}`);
  // An empty base falls back to the hub, which must give the same address as the family's own
  // base.
  expect(getDownloadUrl({ baseUrl: '' }, model)).toBe(`${provider.baseUrl}${path}`);
});

test('texts go into a prompt as they are', () => {
  // `$&` and `$'` have a meaning in a replacement string, and `{user}` is itself a place to fill.
  // They survive because the texts are put in by a function and in a single pass.
  const format = (text: string, system: string) => formatPrompt(family('mistral'), text, system);
  expect(format("costs $& or {user} $'", 'Put {user} and {system} in order.')).toBe(
    "[INST] Put {user} and {system} in order.\n\ncosts $& or {user} $' [/INST]",
  );
});
