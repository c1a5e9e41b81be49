/*
 * Pins how model ids are matched to providers, request parameters and labels, using the real
 * catalogue and settings store. The expected values therefore depend on the catalogue's entries as
 * well as on the code, and a change there can fail a test here.
 */
import { beforeEach, describe, expect, it, test } from 'vitest';
import { getSettings } from '../../settings/ui/settingsStore.ts';
import {
  getDefaultTranscriptionModel,
  getModelProvider,
  getOpenAiApiConfig,
  getReasoningModelLabel,
  getStreamingTranscriptionProviders,
  modelRegistry,
  REASONING_PROVIDERS,
} from './modelRegistry.ts';

// Neither `custom` nor an enterprise provider, so the model's id decides. It also undoes what a
// test before has chosen.
beforeEach(() => getSettings().setCleanupProvider('qwen'));

describe('whose a model is', () => {
  // `gemma-4-31b-it` gets its provider from the catalogue, for the name patterns would miss it;
  // the unlisted `gemma-2b` matches none of them and ends at the default. `qwen/qwen-2` goes to
  // Groq because that pattern stands before the one for local models.
  it.each([
    ['gpt-5.5', 'openai'],
    ['qwen3-8b-q4_k_m', 'local'],
    ['gemma-4-31b-it', 'gemini'],
    ['us.amazon.nova-lite-v1:0', 'bedrock'],
    ['claude-3-haiku', 'anthropic'],
    ['gemini-1.5-pro', 'gemini'],
    ['gpt-4o-mini', 'openai'],
    ['qwen/qwen-2', 'groq'],
    ['qwen2-7b', 'local'],
    ['gpt-oss-20b-mxfp4-new', 'local'],
    ['gemma-2b', 'openai'],
    ['', 'openai'],
  ])('%j: %s', (id, provider) => {
    expect(getModelProvider(id)).toBe(provider);
  });

  it.each(['bedrock', 'custom'])('is always %s where that was chosen', (chosen) => {
    getSettings().setCleanupProvider(chosen);
    expect(getModelProvider('gpt-5.5')).toBe(chosen);
  });
});

// `gpt-4.1-2025` isn't an older `gpt-4` by name, as a dot follows the 4, yet it keeps its
// temperature.
test.each([
  ['gpt-4.1-mini', 'max_completion_tokens', true],
  ['gpt-5.5', 'max_completion_tokens', false],
  ['gpt-4o-mini', 'max_tokens', true],
  ['gpt-4-turbo', 'max_tokens', true],
  ['gpt-4', 'max_tokens', true],
  ['gpt-4.1-2025', 'max_completion_tokens', true],
  ['o3', 'max_completion_tokens', false],
  ['claude-sonnet-4-6', 'max_completion_tokens', false],
])('a request to %s says %s, and a temperature: %s', (id, tokenParam, supportsTemperature) => {
  expect(getOpenAiApiConfig(id)).toEqual({ tokenParam, supportsTemperature });
});

test('pickers list every provider in order, and each model under its full name', () => {
  expect(Object.keys(REASONING_PROVIDERS)).toEqual([
    ...['openai', 'anthropic', 'gemini', 'groq', 'bedrock', 'azure', 'vertex', 'local'],
  ]);
  expect(REASONING_PROVIDERS.local?.models[0]?.description).toBe('Powerful hybrid model (5.5GB)');
  expect(getReasoningModelLabel('gpt-5.5')).toBe('OpenAI GPT-5.5');
  expect(getReasoningModelLabel('qwen3-8b-q4_k_m')).toBe('Local AI Qwen3 8B');
  expect(getReasoningModelLabel('unheard-of')).toBe('unheard-of');
});

test('only models of this machine are registered, each with its family', () => {
  expect(modelRegistry.getModel('gpt-5.5')).toBeUndefined();
  expect(modelRegistry.getModel('qwen3-8b-q4_k_m')?.provider.name).toBe('Qwen');
  const mistral = modelRegistry.getProvider('mistral');
  // Placeholders inside the inserted texts stay as they are, so a person's own `{system}` isn't
  // filled in.
  expect(mistral?.formatPrompt('say {system}', 'S {user}')).toBe('[INST] S {user}\n\nsay {system} [/INST]');
});

test('speech is recognised by the engine that is built in, after the last word', () => {
  expect(getDefaultTranscriptionModel('corvena')).toBe('corvena-v3-e2e-rnnt');
  // An unknown provider gets the built-in model instead of an error.
  expect(getDefaultTranscriptionModel('nobody')).toBe('corvena-v3-e2e-rnnt');
  expect(getStreamingTranscriptionProviders()).toEqual([]);
});
