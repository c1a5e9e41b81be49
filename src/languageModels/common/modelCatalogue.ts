import data from './modelRegistryData.json' with { type: 'json' };

/** What every model has: an id that is unique among all, and what people read of it. */
interface Described {
  id: string;
  name: string;
  /** In English, where a language has no text of its own. */
  description: string;
  descriptionKey: string;
}

export interface DiarizationModel extends Omit<Described, 'id'> {
  size: string;
  sizeMb: number;
  downloadUrl: string;
  /** The folder that an archive unpacks to; a plain file has a name instead. */
  extractDir?: string;
  fileName?: string;
}

export interface TranscriptionModelDefinition extends Described {
  streaming?: boolean;
}

export interface TranscriptionProviderData {
  id: string;
  name: string;
  /** Empty for the engine that is built in. */
  baseUrl: string;
  models: TranscriptionModelDefinition[];
}

export type TokenParam = 'max_tokens' | 'max_completion_tokens';

export interface CloudModelDefinition extends Described {
  /** How a request names the limit of its answer. */
  tokenParam?: TokenParam;
  /** Whether a request may name a temperature. */
  supportsTemperature?: boolean;
  supportsThinking?: boolean;
  /** Its thinking is to be switched off. */
  disableThinking?: boolean;
}

export interface CloudProviderData {
  id: string;
  name: string;
  models: CloudModelDefinition[];
}

export interface EnterpriseProviderData extends CloudProviderData {
  /** People may enter the id of a model that isn't listed. */
  allowCustomModelId?: boolean;
}

export interface ModelDefinition extends Described {
  size: string;
  sizeBytes?: number;
  sizeMb?: number;
  /** At the hub as on the disk. */
  fileName: string;
  quantization: string;
  /** In tokens. */
  contextLength?: number;
  hfRepo: string;
  recommended?: boolean;
  supportsThinking?: boolean;
}

/** A family of models that are downloaded, and the form in which they expect a conversation. */
export interface LocalProviderData {
  id: string;
  name: string;
  baseUrl: string;
  promptTemplate: string;
  models: ModelDefinition[];
}

export interface ModelCatalogue {
  diarizationModels: Record<string, DiarizationModel>;
  transcriptionProviders: TranscriptionProviderData[];
  cloudProviders: CloudProviderData[];
  enterpriseProviders: EnterpriseProviderData[];
  localProviders: LocalProviderData[];
}

/** Every model that the application knows. */
export const modelCatalogue = data as ModelCatalogue;

const MODEL_HUB = 'https://huggingface.co';

export const getDownloadUrl = (
  { baseUrl }: Pick<LocalProviderData, 'baseUrl'>,
  { hfRepo, fileName }: Pick<ModelDefinition, 'hfRepo' | 'fileName'>,
): string => `${baseUrl || MODEL_HUB}/${hfRepo}/resolve/main/${fileName}`;

/** A conversation in the family's form. Both texts go in as they are, whatever signs they hold. */
export const formatPrompt = (
  { promptTemplate }: Pick<LocalProviderData, 'promptTemplate'>,
  text: string,
  systemPrompt: string,
): string =>
  promptTemplate.replace(/\{(?:system|user)\}/g, (place) => (place === '{user}' ? text : systemPrompt));
