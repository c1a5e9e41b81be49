/*
 * Pins down how a prompt is put together: the built-in text in the right language or the user's
 * own, the agent's name filled in, then the language instruction, the tools and the notes. The
 * custom prompts live in a settings store that the tests share, so they are reset before each
 * test.
 */
import { beforeEach, describe, expect, it, test } from 'vitest';
import { SUPPORTED_UI_LANGUAGES } from '../../base/common/uiLanguage.ts';
import { getSettings } from '../../settings/ui/settingsStore.ts';
import { getLanguageInstruction } from './languageSupport.ts';
import {
  detectAgentName,
  getAgentSystemPrompt,
  getCleanupSystemPrompt,
  getDefaultPromptText,
  resolvePrompt,
} from './prompts.ts';
import { PROMPTS_BY_LOCALE } from './promptTexts.ts';

const { setCustomPrompt } = getSettings();
beforeEach(() => {
  setCustomPrompt('cleanup', '');
  setCustomPrompt('chatAgent', '');
});

describe('the built-in prompts', () => {
  it.each(SUPPORTED_UI_LANGUAGES)(
    'name the agent once, and nothing else that is to be filled in: %s',
    (code) => {
      const { cleanupPrompt, fullPrompt } = PROMPTS_BY_LOCALE[code];
      for (const prompt of [cleanupPrompt, fullPrompt]) {
        // The pattern finds every placeholder, so a list of exactly one also rules out a repeated
        // name.
        expect(prompt.match(/{{.*?}}/g)).toEqual(['{{agentName}}']);
      }
      // Only the cleanup prompt is translated; the agent's is the same text everywhere.
      expect(fullPrompt).toBe(PROMPTS_BY_LOCALE.en.fullPrompt);
    },
  );

  it.each(['es', 'fr', 'de', 'pt', 'it'] as const)('do without accents in %s', (code) => {
    // Space to tilde is printable ASCII, so a single "é" fails.
    expect(PROMPTS_BY_LOCALE[code].cleanupPrompt).toMatch(/^[\n -~]+$/);
  });

  it.each([
    ['pt_BR', 'pt'],
    ['zh_TW', 'zh-TW'],
    ['xx', 'ru'],
    [undefined, 'ru'],
  ] as const)('are those of the interface language: for %s of %s', (language, code) => {
    expect(getDefaultPromptText('cleanup', language)).toBe(PROMPTS_BY_LOCALE[code].cleanupPrompt);
  });
});

test('a prompt says whose text it is, and in which language to answer', () => {
  // As a plain replacement string, "$&" would insert the matched placeholder. A function inserts
  // the name as it stands, here as in resolvePrompt.
  const german = PROMPTS_BY_LOCALE.de.cleanupPrompt.replace('{{agentName}}', () => 'Ann $& A');
  expect(getCleanupSystemPrompt(' Ann $& A ', 'ru', 'de')).toBe(
    `${german}\n\n${getLanguageInstruction('ru')}`,
  );
  expect(resolvePrompt('dictationAgent', { agentName: ' ' })).toContain('You are "Assistant"');
});

test("the user's own prompt replaces the built-in one, and is filled in like it", () => {
  setCustomPrompt('cleanup', '{{agentName}} tidies, {{agentName}}!');
  expect(getCleanupSystemPrompt('Ann')).toBe('Ann tidies, Ann!');
  expect(getCleanupSystemPrompt('Ann', 'en')).toMatch(/^Ann tidies, Ann!\n\nLANGUAGE CONTEXT: .*"en"\./);
});

test('the agent of the chat hears of its tools and notes', () => {
  setCustomPrompt('chatAgent', 'I am {{agentName}}.');
  expect(getAgentSystemPrompt()).toBe('I am Assistant.');
  // "fly" has no entry among the tool instructions and drops out without an error.
  expect(getAgentSystemPrompt(['web_search', 'fly'], 'Note ID: 1').split('\n\n')).toEqual([
    'I am Assistant.',
    expect.stringMatching(/^You have access to tools\. Use web_search /),
    expect.stringContaining('notes from the user'),
    'Note ID: 1',
  ]);
});

test.each([
  ['ru', "The user's preferred language is Russian. The transcribed text will be in Russian."],
  ['auto', 'The language preference is set to auto-detect.'],
  ['ru-RU', 'The user\'s preferred language is set to "ru-RU".'],
])('who speaks %s is answered in it', (code, text) => {
  expect(getLanguageInstruction(code)).toContain(`LANGUAGE CONTEXT: ${text}`);
});

// Text and name are lower-cased and framed by spaces: " the vorlens next door " does not contain "
// vorlen ".
test.each([
  ['Hey VORLEN, translate this', true],
  ['Vorlen', true],
  ['the Vorlens next door', false],
  ['', false],
])('%j calls the agent: %s', (text, called) => {
  expect(detectAgentName(text, 'Vorlen')).toBe(called);
});
