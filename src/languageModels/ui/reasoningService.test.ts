/*
 * Checks whom processText asks: a model on this machine or an enterprise cloud, chosen by the
 * scope's settings or, without a scope, by the model's id. The stubbed bridge records its calls,
 * so the tests can compare exactly which arguments are handed over.
 */
import { beforeEach, expect, it } from 'vitest';
import { stubBridge } from '../../../test/bridge.ts';
import { getSettings } from '../../settings/ui/settingsStore.ts';
import { readInferenceScope } from './inferenceScopes.ts';
import { reasoningService } from './reasoningService.ts';

/**
 * Can be taken off its object because it doesn't use "this".
 */
const { processText } = reasoningService;
const set = getSettings();
let { answers, calls } = stubBridge();

beforeEach(() => {
  set.setCleanupProvider('qwen');
  set.setCleanupModel('');
  set.setNoteFormattingMode('local');
  set.setNoteFormattingModel('');
  set.setAzureEndpoint('https://acme.openai.azure.com');
  ({ answers, calls } = stubBridge({
    processLocalReasoning: { success: true, text: 'from here' },
    processEnterpriseReasoning: { success: true, text: 'from the cloud' },
  }));
});

it('asks a model of this machine, whoever else was chosen for other things', async () => {
  // Has no say here: without a scope, the cleanup settings are not read.
  set.setCleanupProvider('bedrock');
  const options = { systemPrompt: 'A title.', temperature: 0.3, disableThinking: true };
  expect(await processText('notes', 'qwen3-8b-q4_k_m', null, options)).toBe('from here');
  expect(calls).toEqual([['processLocalReasoning', 'notes', 'qwen3-8b-q4_k_m', null, options]]);
});

it('lets a model think aloud where the scope says so', async () => {
  set.setCleanupDisableThinking(false);
  await processText('well', 'tidy', null, { scope: 'dictationCleanup' });
  expect(calls).toEqual([['processLocalReasoning', 'well', 'tidy', null, { disableThinking: false }]]);
  // Put back by hand, since beforeEach does not reset this setting.
  set.setCleanupDisableThinking(true);
});

it('asks the cloud that the scope names, and tells it nothing of the others', async () => {
  set.setNoteFormattingMode('enterprise');
  set.setNoteFormattingProvider('azure');
  set.setNoteFormattingModel('our-own');
  expect(await processText('notes', 'our-own', null, { scope: 'noteFormatting' })).toBe('from the cloud');
  // systemPrompt and temperature are handed over too, but as undefined, which toEqual treats like
  // absent keys.
  const config = {
    provider: 'azure',
    azureEndpoint: 'https://acme.openai.azure.com',
    azureApiVersion: '2024-10-21',
    supportsTemperature: false,
  };
  expect(calls).toEqual([['processEnterpriseReasoning', 'notes', 'our-own', null, config]]);
});

it('fails with what the model said, or when there is nobody to ask', async () => {
  answers.processLocalReasoning = { success: false, error: 'No memory' };
  await expect(processText('notes', 'qwen3-8b-q4_k_m')).rejects.toThrow('No memory');
  // The id leads to "openai", which is neither local nor an enterprise provider, so this fails
  // before the bridge is called.
  await expect(processText('notes', 'gpt-5.5')).rejects.toThrow('openai');
});

it('formats notes with the model that tidies dictations until another one is chosen', () => {
  set.setCleanupModel('tidy');
  // With no model of its own, the scope takes over both provider and model from the cleanup
  // settings.
  expect(readInferenceScope('noteFormatting')).toMatchObject({ provider: 'qwen', model: 'tidy' });
  set.setNoteFormattingModel('notes');
  expect(readInferenceScope('noteFormatting')).toMatchObject({ model: 'notes', disableThinking: true });
});
