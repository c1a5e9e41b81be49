import { reasoningService } from '../../languageModels/ui/reasoningService.ts';
import { getSettings } from '../../settings/ui/settingsStore.ts';

const TITLE_PROMPT =
  'Generate a concise 3-8 word title for these notes. Return ONLY the title text, nothing else — no quotes, no prefix, no explanation.';
/** The beginning of a note tells what it is about. */
const READ_LENGTH = 2000;
const MAX_LENGTH = 99;

/** What a language model would call the note; empty when it has no short answer. */
export async function generateNoteTitle(text: string, modelId: string): Promise<string> {
  try {
    const reply = await reasoningService.processText(text.slice(0, READ_LENGTH), modelId, null, {
      systemPrompt: TITLE_PROMPT,
      temperature: 0.3,
      disableThinking: getSettings().noteFormattingDisableThinking,
    });
    const title = reply.trim().replace(/^["']/, '').replace(/["']$/, '');
    return title.length <= MAX_LENGTH ? title : '';
  } catch {
    return '';
  }
}
