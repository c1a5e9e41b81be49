/*
 * Checks the reasoning service alone, with a stub in place of the models whose inference returns a
 * fixed reply. Covered are the removal of thinking, the size and defaults of a request, the
 * refusal of a second one at the same time and what may be logged.
 */
import { expect, test, vi } from 'vitest';
import { debugLogger } from '../base/debugLogger.ts';
import { calculateMaxTokens, LocalReasoningService } from './localReasoningService.ts';

/**
 * Each call makes a service of its own, so one that is busy cannot disturb another.
 */
const answering = (reply: string) => {
  const runInference = vi.fn(async () => reply);
  const models = {
    ensureLlamaCpp: async () => true as const,
    getModelsWithStatus: async () => [],
    runInference,
  };
  return { service: new LocalReasoningService(models), runInference };
};

// A block that is never closed is cut to the end. Blocks do not nest: the first closing tag ends
// the removal, so "c</think> Yes." remains.
test.each([
  ['<think>Hm.\nWell.</think>\n\nYes. ', 'Yes.'],
  ['Yes. <think>Or is it', 'Yes.'],
  ['<think>a</think>Yes, <think>b</think>indeed.', 'Yes, indeed.'],
  ['<think>a <think>b</think> c</think> Yes.', 'c</think> Yes.'],
])('of the reply %j remains %j', async (reply, text) => {
  expect(await answering(reply).service.processText('Is it?', 'small')).toBe(text);
  // With thinking allowed, only the space around the reply is removed.
  const aloud = answering(reply).service.processText('Is it?', 'small', { disableThinking: false });
  expect(await aloud).toBe(reply.trim());
});

test('an answer has room for what the text says', () => {
  // Twice the length, kept between 512 and 2048: 100 would give 200 and is raised, 600 gives 1200,
  // and 5000 would give 10000 and is cut.
  expect([100, 600, 5000].map((length) => calculateMaxTokens(length))).toEqual([512, 1200, 2048]);
});

test('what is left out or 0 takes its default', async () => {
  const { service, runInference } = answering('Yes.');
  // Here a temperature of 0 counts as not given and becomes 0.7.
  await service.processText('Is it?', 'small', { temperature: 0, maxTokens: 0 });
  expect(runInference).toHaveBeenCalledWith('small', 'Is it?', {
    ...{ maxTokens: 512, temperature: 0.7, threads: 4 },
    ...{ systemPrompt: '', disableThinking: true },
  });
});

test('answers one at a time', async () => {
  const { service, runInference } = answering('Yes.');
  // Deliberately not awaited, so that the next question meets a busy service.
  const first = service.processText('Is it?', 'small');
  await expect(service.processText('And now?', 'small')).rejects.toThrow('Already processing a request');
  await first;
  // A failed inference must free the service as well, or the last question would be refused.
  runInference.mockRejectedValueOnce(new Error('gone'));
  await expect(service.processText('And now?', 'small')).rejects.toThrow('gone');
  expect(await service.processText('And now?', 'small')).toBe('Yes.');
});

test('the log knows nothing of the system prompt', async () => {
  const log = vi.spyOn(debugLogger, 'debug');
  await answering('Yes.').service.processText('Is it?', 'small', { systemPrompt: 'Write as Anna does.' });
  const written = JSON.stringify(log.mock.calls);
  // The log may tell that there is a system prompt, but not what it says.
  expect(written).toContain('[set]');
  expect(written).not.toContain('Anna');
});
