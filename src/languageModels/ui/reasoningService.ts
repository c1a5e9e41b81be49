import type { SettingValues } from '../../settings/common/settings.ts';
import { getSettings } from '../../settings/ui/settingsStore.ts';
import {
  type EnterpriseConfig,
  type EnterpriseProvider,
  isEnterpriseProvider,
} from '../common/enterpriseChannels.ts';
import { type InferenceScope, readInferenceScope } from './inferenceScopes.ts';
import { getLocalModel, getModelProvider, getOpenAiApiConfig } from './modelRegistry.ts';

export interface ReasoningOptions {
  /** All that the model is told of its task. */
  systemPrompt?: string;
  temperature?: number;
  /** Of an answer that a model on this machine gives; left out, it has room for a short one. */
  maxTokens?: number;
  /** Only `false` lets a model on this machine think aloud. Left out, it is as the scope says. */
  disableThinking?: boolean;
  /** Whose settings tell where the model runs. Without one, the model's id does. */
  scope?: InferenceScope;
}

/** A cloud hears only what is its own. */
const configs: Record<EnterpriseProvider, (settings: SettingValues) => EnterpriseConfig> = {
  bedrock: ({ bedrockRegion, bedrockProfile }) => ({ bedrockRegion, bedrockProfile }),
  azure: ({ azureEndpoint, azureApiVersion }) => ({ azureEndpoint, azureApiVersion }),
  vertex: ({ vertexProject, vertexLocation }) => ({ vertexProject, vertexLocation }),
};

function findProvider(modelId: string, scope: InferenceScope | undefined): string {
  if (!scope) return getLocalModel(modelId) ? 'local' : getModelProvider(modelId);
  const { mode, provider } = readInferenceScope(scope);
  return mode === 'enterprise' ? provider : mode;
}

/** The language models as the windows use them. */
export const reasoningService = {
  /** What a model answers to a text; fails with a message for people. */
  async processText(
    text: string,
    modelId: string,
    agentName: string | null = null,
    { scope, ...options }: ReasoningOptions = {},
  ): Promise<string> {
    const provider = findProvider(modelId, scope);
    const answer = await ask();
    if (!answer.success) throw new Error(answer.error);
    return answer.text;

    function ask() {
      const { bridge } = globalThis;
      if (provider === 'local') {
        const { disableThinking } = scope ? readInferenceScope(scope) : {};
        return bridge.processLocalReasoning(text, modelId, agentName, { disableThinking, ...options });
      }
      if (!isEnterpriseProvider(provider)) throw new Error(`No language model can be asked at "${provider}"`);
      const { systemPrompt, temperature } = options;
      return bridge.processEnterpriseReasoning(text, modelId, agentName, {
        ...configs[provider](getSettings()),
        provider,
        systemPrompt,
        temperature,
        supportsTemperature: getOpenAiApiConfig(modelId).supportsTemperature,
      });
    }
  },
};
