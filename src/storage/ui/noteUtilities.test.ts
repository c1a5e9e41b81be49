// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { reasoningService } from '../../languageModels/ui/reasoningService.ts';
import { getAgentName, useAgentName } from '../../settings/ui/agentName.ts';
import { emailDomain, isPersonalEmailDomain } from '../common/emailDomain.ts';
import { generateNoteTitle } from './generateNoteTitle.ts';

// The space around the reply goes before the quotes, or they wouldn't be at its ends. Only
// straight quotes are removed, so the curly ones stay. A title of 99 characters is kept and one of
// 100 gives an empty title, as does a failing model.
test.each([
  [' "A short title" ', 'A short title'],
  ['“A short title”', '“A short title”'],
  ['x'.repeat(99), 'x'.repeat(99)],
  ['x'.repeat(100), ''],
  [' ', ''],
  [new Error('no model'), ''],
])('what a model calls a note: %j', async (reply, title) => {
  const ask = vi.spyOn(reasoningService, 'processText');
  if (reply instanceof Error) ask.mockRejectedValueOnce(reply);
  else ask.mockResolvedValueOnce(reply);
  // Of the 5000 characters only the first 2000 may reach the model.
  expect(await generateNoteTitle('x'.repeat(5000), 'small')).toBe(title);
  expect(ask.mock.lastCall?.[0]).toHaveLength(2000);
  ask.mockRestore();
});

test('the agent has a name, whatever people leave it', () => {
  localStorage.setItem('agentName', '');
  const { result } = renderHook(useAgentName);
  expect(result.current.agentName).toBe('Vorlen');
  act(() => result.current.setAgentName(' Анна '));
  // The hook and the plain getter must agree, both on the trimmed name and on the default after a
  // blank one.
  expect([result.current.agentName, getAgentName()]).toEqual(['Анна', 'Анна']);
  act(() => result.current.setAgentName('  '));
  expect([result.current.agentName, getAgentName()]).toEqual(['Vorlen', 'Vorlen']);
});

test('tells an organisation’s address from a personal one', () => {
  expect(['a@Mail.RU', 'nobody', 'a@b@c.d'].map(emailDomain)).toEqual(['mail.ru', '', 'b@c.d']);
  // Case doesn't matter, but a subdomain of a personal provider isn't personal.
  expect(['MAIL.ru', 'corp.mail.ru', ''].map(isPersonalEmailDomain)).toEqual([true, false, false]);
});
