/*
 * Answers what pages ask about enterprise models. Reading and saving settings goes straight to the
 * settings manager. The connection test and the reasoning request share one path, which checks the
 * endpoint, builds the model and sends a single question. Both catch what goes wrong there and
 * return it as a mapped outcome instead of rejecting; they differ in their defaults and in how
 * much of the advice they pass on.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import type { EnvironmentManager } from '../../base/environmentManager.ts';
import type { Handlers } from '../../bridge/channels.ts';
import {
  type EnterpriseConfig,
  type enterpriseChannels,
  isEnterpriseProvider,
} from '../common/enterpriseChannels.ts';
import { validateEnterpriseEndpoint } from './endpointGuard.ts';
import { mapEnterpriseError } from './enterpriseErrors.ts';
import { getEnterpriseAIModel } from './enterpriseModels.ts';

interface Question {
  system?: string;
  prompt: string;
  maxOutputTokens: number;
  temperature?: number;
}

/** What pages ask of the models that an organisation has at one of the clouds. */
export function enterpriseRequests(
  settings: EnvironmentManager,
  fetch?: typeof globalThis.fetch,
): Handlers<typeof enterpriseChannels> {
  async function ask(
    provider: string,
    modelId: string,
    config: EnterpriseConfig,
    question: Question,
    timeoutMs = 0,
  ): Promise<string> {
    // Throws for an endpoint that is refused, and so must come before the model is built and
    // anything is sent.
    validateEnterpriseEndpoint(config.azureEndpoint);
    const model = await getEnterpriseAIModel(provider, modelId, config, fetch);
    const { generateText } = await import('ai');
    // The time limit starts here, after the model has been loaded; 0 or nothing means 60 seconds.
    const { text } = await generateText({
      ...question,
      model,
      abortSignal: AbortSignal.timeout(timeoutMs || 60_000),
      maxRetries: 0, // or what refused the first request would be lost
    });
    return text.trim();
  }

  // The settings methods are handed over detached from their object, so they must not rely on
  // being called on it.
  return {
    getBedrockRegion: settings.getBedrockRegion,
    saveBedrockRegion: settings.saveBedrockRegion,
    getBedrockProfile: settings.getBedrockProfile,
    saveBedrockProfile: settings.saveBedrockProfile,
    getAzureEndpoint: settings.getAzureEndpoint,
    saveAzureEndpoint: settings.saveAzureEndpoint,
    getAzureDeployment: settings.getAzureDeployment,
    saveAzureDeployment: settings.saveAzureDeployment,
    getAzureApiVersion: settings.getAzureApiVersion,
    saveAzureApiVersion: settings.saveAzureApiVersion,
    getVertexProject: settings.getVertexProject,
    saveVertexProject: settings.saveVertexProject,
    getVertexLocation: settings.getVertexLocation,
    saveVertexLocation: settings.saveVertexLocation,

    async testEnterpriseConnection(provider, config = {}) {
      try {
        // Without a chosen model a made-up name is sent, so that the endpoint and credentials are
        // still tried.
        await ask(provider, config.model || 'test', config, {
          prompt: 'Say hello in one word.',
          maxOutputTokens: 10,
        });
        return { success: true };
      } catch (failure) {
        // What remains besides the message, such as the action, the command and the retry hint,
        // goes to the page as it is.
        const { message: error, ...advice } = mapEnterpriseError(provider, failure, config);
        return { success: false, error, ...advice };
      }
    },

    async processEnterpriseReasoning(text, modelId, _agentName, config) {
      try {
        if (!isEnterpriseProvider(config.provider)) {
          throw new Error(`Unsupported enterprise provider: ${config.provider}`);
        }
        if (!modelId) throw new Error('No model specified for enterprise reasoning');
        // A token limit of 0 becomes 4096, while a temperature of 0 stays 0 and only a missing one
        // becomes 0.3. A model marked as taking no temperature gets none, even if one is
        // configured.
        const question = {
          system: config.systemPrompt || undefined, // some models refuse an empty one
          prompt: text,
          maxOutputTokens: config.maxTokens || 4096,
          temperature: config.supportsTemperature === false ? undefined : (config.temperature ?? 0.3),
        };
        const answer = await ask(config.provider, modelId, config, question, config.timeoutMs);
        return { success: true, text: answer };
      } catch (failure) {
        // The clients' errors hold the whole request, and with it what the person said.
        const { name, message, statusCode } = Object(failure);
        debugLogger.error('Enterprise reasoning error:', { name, message, status: statusCode });
        // Only the retry hint goes along here; the action and the command are left to the
        // connection test.
        const { message: error, retryable } = mapEnterpriseError(config.provider, failure, config);
        return { success: false, error, retryable };
      }
    },
  };
}
