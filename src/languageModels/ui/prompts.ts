import type { PromptKind } from '../../settings/common/settings.ts';
import { i18n, normalizeUiLanguage } from '../../settings/ui/i18n.ts';
import { getSettings } from '../../settings/ui/settingsStore.ts';
import { getLanguageInstruction } from './languageSupport.ts';
import { PROMPTS_BY_LOCALE, type PromptBundle } from './promptTexts.ts';
import { TOOL_INSTRUCTIONS } from './toolInstructions.ts';

interface Prompt {
  /** Of its text in each language; one that is only there in English has none. */
  key?: keyof PromptBundle;
  fallback: string;
}

export const PROMPT_KINDS: Readonly<Record<PromptKind, Prompt>> = {
  cleanup: { key: 'cleanupPrompt', fallback: PROMPTS_BY_LOCALE.en.cleanupPrompt },
  dictationAgent: { key: 'fullPrompt', fallback: PROMPTS_BY_LOCALE.en.fullPrompt },
  chatAgent: {
    fallback:
      'You are a helpful voice assistant that answers concisely and conversationally. ' +
      'Keep your answers brief unless the user asks for more detail. ' +
      'The messages are transcribed speech, so take their informal phrasing in your stride.',
  },
};

/** The built-in text, its placeholder still in it. */
export function getDefaultPromptText(kind: PromptKind, uiLanguage?: string): string {
  const { key, fallback } = PROMPT_KINDS[kind];
  return key ? i18n.getFixedT(normalizeUiLanguage(uiLanguage), 'prompts')(key, fallback) : fallback;
}

export interface PromptOptions {
  agentName?: string | null;
  uiLanguage?: string;
  /** In which the model is to answer. */
  language?: string;
}

/** The user's own text where there is one, else the built-in one. */
export function resolvePrompt(kind: PromptKind, { agentName, uiLanguage, language }: PromptOptions): string {
  const template = getSettings().customPrompts[kind] || getDefaultPromptText(kind, uiLanguage);
  const prompt = template.replaceAll('{{agentName}}', () => agentName?.trim() || 'Assistant');
  return [prompt, getLanguageInstruction(language)].filter(Boolean).join('\n\n');
}

export const getCleanupSystemPrompt = (agentName: string | null, language?: string, uiLanguage?: string) =>
  resolvePrompt('cleanup', { agentName, language, uiLanguage });

/** For the chat with the agent: what it is, what it may use, and which notes it is about. */
export function getAgentSystemPrompt(tools: string[] = [], noteContext = ''): string {
  const instructions = tools.flatMap((tool) => TOOL_INSTRUCTIONS.get(tool) ?? []);
  return [
    resolvePrompt('chatAgent', {}),
    instructions.length > 0 && `You have access to tools. ${instructions.join(' ')}`,
    noteContext &&
      "Below are notes from the user's library that may be relevant. " +
        `Reference them naturally if they help answer the question.\n\n${noteContext}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}

const words = (text: string) =>
  ` ${
    text
      .toLowerCase()
      .match(/[\p{L}\p{N}]+/gu)
      ?.join(' ') ?? ''
  } `;

/** Whether a dictated text names the agent, as a command for it does. */
export const detectAgentName = (text: string, agentName: string): boolean =>
  words(text).includes(words(agentName));
