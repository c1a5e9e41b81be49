/*
 * Answers texts with a model on this machine and gives back the cleaned reply. processText fills
 * gaps in the settings, passes the text to the model manager and removes the model's thinking from
 * what comes back. One busy flag is shared by all calls on an instance, so a second text is
 * refused, not queued. isAvailable stands apart from that flag and turns any failure into false.
 */
import { debugLogger } from '../base/debugLogger.ts';
import { TOKEN_LIMITS } from './common/limits.ts';
import type { LocalReasoningSettings } from './common/localModelChannels.ts';
import { type ModelManager, withoutPrompt } from './modelManager.ts';

/** Room for an answer that says as much as the text, in tokens. */
export const calculateMaxTokens = (
  textLength: number,
  minimum = TOKEN_LIMITS.MIN_TOKENS,
  maximum = TOKEN_LIMITS.MAX_TOKENS,
  multiplier = TOKEN_LIMITS.TOKEN_MULTIPLIER,
): number => Math.max(minimum, Math.min(textLength * multiplier, maximum));

/** What the model thought aloud goes, also where it never came to an end. */
const withoutThinking = (reply: string): string =>
  reply.replace(/<think>.*?<\/think>/gs, '').replace(/<think>.*/s, '');

type Models = Pick<ModelManager, 'ensureLlamaCpp' | 'getModelsWithStatus' | 'runInference'>;

/** Has one text at a time answered by a model on this machine. */
export class LocalReasoningService {
  readonly #models: Models;
  #isBusy = false;

  constructor(models: Models) {
    this.#models = models;
  }

  async isAvailable(): Promise<boolean> {
    try {
      await this.#models.ensureLlamaCpp();
      return (await this.#models.getModelsWithStatus()).some(({ isDownloaded }) => isDownloaded);
    } catch {
      return false;
    }
  }

  async processText(text: string, modelId: string, settings: LocalReasoningSettings = {}): Promise<string> {
    const startedAt = performance.now();
    const log = (stage: string, details: object) =>
      debugLogger.logReasoning(`LOCAL_BRIDGE_${stage}`, { modelId, ...details });
    const processingTimeMs = () => Math.round(performance.now() - startedAt);

    log('START', { textLength: text.length, hasConfig: Object.keys(settings).length > 0 });
    // Stands before the try, so a refused call doesn't reach the finally and clear the flag of the
    // one still running. Nothing is awaited between this check and setting the flag, so two calls
    // can't both pass.
    if (this.#isBusy) throw new Error('Already processing a request');
    this.#isBusy = true;
    try {
      const options = {
        maxTokens: settings.maxTokens || calculateMaxTokens(text.length),
        temperature: settings.temperature || 0.7,
        threads: settings.threads || 4,
        systemPrompt: settings.systemPrompt || '',
        disableThinking: settings.disableThinking !== false,
      };
      log('INFERENCE', { config: withoutPrompt(options) });
      const reply = await this.#models.runInference(modelId, text, options);
      // Trimmed last, because removing a block leaves its surrounding line breaks:
      // '<think>Hm.</think>\n\nYes.' becomes 'Yes.'. A reply whose block never closes loses
      // everything from the tag on and may end up empty.
      const result = (options.disableThinking ? withoutThinking(reply) : reply).trim();
      log('SUCCESS', { processingTimeMs: processingTimeMs(), resultLength: result.length });
      return result;
    } catch (reason) {
      const { message: error, stack } = reason as Error;
      log('ERROR', { processingTimeMs: processingTimeMs(), error, stack });
      throw reason;
    } finally {
      this.#isBusy = false;
    }
  }
}
