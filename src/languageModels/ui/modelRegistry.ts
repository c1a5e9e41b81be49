/*
 * Turns the model catalogue into what the rest of the program asks for: a registry of local
 * families, lists for pickers, and answers to who serves a model and how a request to it is
 * written. On import the local families are registered first, and then the picker's list is built
 * from the cloud, enterprise and local models. Lookups by id try the catalogue first and fall back
 * to patterns in the id, so that models which aren't listed still get an answer.
 */
import { getSettings } from '../../settings/ui/settingsStore.ts';
import { CORVENA_TRANSCRIPTION_MODEL } from '../../speech/common/corvenaEndpoints.ts';
import { isEnterpriseProvider } from '../common/enterpriseChannels.ts';
import {
  type CloudModelDefinition,
  formatPrompt,
  getDownloadUrl,
  type LocalProviderData,
  type ModelDefinition,
  modelCatalogue,
  type TokenParam,
  type TranscriptionProviderData,
} from '../common/modelCatalogue.ts';

const { cloudProviders, enterpriseProviders, localProviders, transcriptionProviders } = modelCatalogue;

/** A family of models that run on this machine. */
export interface ModelProvider extends Pick<LocalProviderData, 'id' | 'name' | 'baseUrl' | 'models'> {
  formatPrompt(text: string, systemPrompt: string): string;
  getDownloadUrl(model: ModelDefinition): string;
}

export class ModelRegistry {
  /**
   * Keyed by the provider's id; the order of registration is the order in which families and their
   * models are listed.
   */
  readonly #providers = new Map<string, ModelProvider>();

  registerProvider(provider: ModelProvider): void {
    // A second provider with the same id replaces the first but keeps its place in the order.
    this.#providers.set(provider.id, provider);
  }
  getProvider(id: string): ModelProvider | undefined {
    return this.#providers.get(id);
  }
  getAllProviders(): ModelProvider[] {
    return [...this.#providers.values()];
  }
  getModel(id: string): { model: ModelDefinition; provider: ModelProvider } | undefined {
    // Where two families hold the same model id, the one registered first wins.
    for (const provider of this.#providers.values()) {
      const model = provider.models.find((model) => model.id === id);
      if (model) return { model, provider };
    }
  }
  getAllModels(): (ModelDefinition & { providerId: string })[] {
    // Each model is copied, so adding `providerId` leaves the catalogue's own objects alone.
    return this.getAllProviders().flatMap(({ id, models }) =>
      models.map((model) => ({ ...model, providerId: id })),
    );
  }
}

export const modelRegistry = new ModelRegistry();
// Must run before `REASONING_PROVIDERS` is built, which reads the registry once; a family
// registered later doesn't appear there.
for (const family of localProviders) {
  modelRegistry.registerProvider({
    ...family,
    // Binds the family, so callers pass only the text and the system prompt, in this order.
    formatPrompt: (text, systemPrompt) => formatPrompt(family, text, systemPrompt),
    getDownloadUrl: (model) => getDownloadUrl(family, model),
  });
}

/** A model as a picker shows it. */
export interface ReasoningModel {
  value: string;
  label: string;
  description: string;
  descriptionKey?: string;
}
export interface ReasoningProvider {
  name: string;
  models: ReasoningModel[];
}
export interface ReasoningModelWithProvider extends ReasoningModel {
  provider: string;
  fullLabel: string;
}

const toReasoningModel = ({
  id,
  name,
  description,
  descriptionKey,
}: CloudModelDefinition): ReasoningModel => ({
  value: id,
  label: name,
  description,
  descriptionKey,
});

/** Everyone who answers questions. */
export const REASONING_PROVIDERS: Readonly<Record<string, ReasoningProvider>> = {
  ...Object.fromEntries(
    [...cloudProviders, ...enterpriseProviders].map(({ id, name, models }) => [
      id,
      { name, models: models.map(toReasoningModel) },
    ]),
  ),
  local: {
    name: 'Local AI',
    models: modelRegistry.getAllModels().map((model) => ({
      ...toReasoningModel(model),
      description: `${model.description} (${model.size})`,
    })),
  },
};

/**
 * The label joins both names, as in `OpenAI GPT-5.5`. Local models all come under the provider
 * `local`, whatever their family.
 */
export const getAllReasoningModels = (): ReasoningModelWithProvider[] =>
  Object.entries(REASONING_PROVIDERS).flatMap(([provider, { name, models }]) =>
    models.map((model) => ({ ...model, provider, fullLabel: `${name} ${model.label}` })),
  );

/**
 * The first match wins, so for an id that is listed twice a cloud provider goes before an
 * enterprise one, and `local` comes last.
 */
const findReasoningModel = (id: string) => getAllReasoningModels().find(({ value }) => value === id);

export const getReasoningModelLabel = (id: string): string => findReasoningModel(id)?.fullLabel ?? id;

/** Whose a model is that isn't listed, by what its id holds. */
const providersByName: [sign: RegExp, provider: string][] = [
  [/claude/, 'anthropic'],
  [/^(?!.*gemma).*gemini/, 'gemini'],
  [/^(?!.*gpt-oss).*gpt-[45]/, 'openai'],
  [
    /qwen\/|openai\/|llama-3\.1-8b-instant|llama-3\.3-|meta-llama\/llama-4-|groq\/compound|moonshotai\/kimi-k2-/,
    'groq',
  ],
  [/qwen|llama|mistral|gpt-oss-20b-mxfp4/, 'local'],
];

/** Who serves a model; where an organisation's cloud or a server of one's own was chosen, it is always that. */
export function getModelProvider(id: string): string {
  const { cleanupProvider } = getSettings();
  // The chosen provider is returned without looking at the id: with `bedrock` chosen, even
  // `gpt-5.5` belongs to `bedrock`.
  if (cleanupProvider === 'custom' || isEnterpriseProvider(cleanupProvider)) return cleanupProvider;
  // The order of the patterns matters: `qwen/qwen-2` fits the Groq row and the local one, and the
  // earlier row wins. `gpt-oss-20b-mxfp4-new` is kept out of the OpenAI row and so reaches the
  // local one.
  const named = providersByName.find(([sign]) => sign.test(id))?.[1];
  // The catalogue outranks the patterns, and an id that neither knows counts as OpenAI's.
  return findReasoningModel(id)?.provider ?? named ?? 'openai';
}

export const getCloudModel = (id: string): CloudModelDefinition | undefined =>
  [...cloudProviders, ...enterpriseProviders]
    .flatMap(({ models }) => models)
    .find((model) => model.id === id);

export const getLocalModel = (id: string): ModelDefinition | undefined => modelRegistry.getModel(id)?.model;

/** How an OpenAI-style request to the model is written. */
export interface OpenAiApiConfig {
  tokenParam: TokenParam;
  supportsTemperature: boolean;
}

export function getOpenAiApiConfig(id: string): OpenAiApiConfig {
  // For an unlisted model `tokenParam` is undefined, and the id decides below. A listed model that
  // says nothing about temperature is taken to support it.
  const { tokenParam, supportsTemperature = true } = getCloudModel(id) ?? {};
  if (tokenParam) return { tokenParam, supportsTemperature };
  // Fits `gpt-4`, `gpt-4-turbo` and `gpt-4o-mini`, but not `gpt-4.1-2025`, where a dot follows the
  // 4; that one gets `max_completion_tokens` and still a temperature.
  if (/^gpt-(3|4o|4-|4$)/.test(id)) return { tokenParam: 'max_tokens', supportsTemperature: true };
  return { tokenParam: 'max_completion_tokens', supportsTemperature: id.startsWith('gpt-4.1') };
}

export const getTranscriptionProviders = (): TranscriptionProviderData[] => transcriptionProviders;

export const getTranscriptionProvider = (id: string): TranscriptionProviderData | undefined =>
  transcriptionProviders.find((provider) => provider.id === id);

export const getTranscriptionModels = (providerId: string) =>
  getTranscriptionProvider(providerId)?.models ?? [];

/**
 * The provider's first model is its default, so the order in the catalogue matters.
 */
export const getDefaultTranscriptionModel = (providerId: string): string =>
  getTranscriptionModels(providerId)[0]?.id ?? CORVENA_TRANSCRIPTION_MODEL;

/** Those that recognise while one speaks. */
export const getStreamingTranscriptionProviders = (): TranscriptionProviderData[] =>
  transcriptionProviders
    .map((provider) => ({ ...provider, models: provider.models.filter(({ streaming }) => streaming) }))
    .filter(({ models }) => models.length > 0);
