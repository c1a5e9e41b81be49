/*
 * Declares what a page may ask about an organisation's cloud models, and the shapes of questions
 * and answers. Single settings are read and saved as strings, each through its own pair of
 * channels, while a test of the connection and a reasoning request carry their configuration with
 * them. Expected failures come back as values with `success: false`, which callers must check
 * before they use the rest.
 */
import { type PageSide, request } from '../../bridge/channels.ts';
import type { Failure } from '../../bridge/outcome.ts';

/** Clouds in which an organisation runs chat models of its own. */
export const ENTERPRISE_PROVIDERS = ['bedrock', 'azure', 'vertex'] as const;
/**
 * Derived from the list, so a provider added there is at once part of this type and accepted by
 * `isEnterpriseProvider`.
 */
export type EnterpriseProvider = (typeof ENTERPRISE_PROVIDERS)[number];

export const isEnterpriseProvider = (value: unknown): value is EnterpriseProvider =>
  ENTERPRISE_PROVIDERS.some((provider) => provider === value);

/** Where the organisation's models are. Who asks is told by the cloud's own tools on this machine. */
export interface EnterpriseConfig {
  bedrockRegion?: string;
  bedrockProfile?: string;
  azureEndpoint?: string;
  azureApiVersion?: string;
  vertexProject?: string;
  vertexLocation?: string;
}

export interface EnterpriseTestConfig extends EnterpriseConfig {
  model?: string;
}

/**
 * Holds no model: its id travels as an argument of its own in `processEnterpriseReasoning`,
 * whereas `EnterpriseTestConfig` has a field for it.
 */
export interface EnterpriseReasoningConfig extends EnterpriseConfig {
  provider: EnterpriseProvider;
  systemPrompt?: string;
  maxTokens?: number;
  temperature?: number;
  /** Only `false` keeps the temperature from being sent. */
  supportsTemperature?: boolean;
  timeoutMs?: number;
}

/** What a person can do about a failure. */
export interface EnterpriseAdvice {
  action?: string;
  /** For a terminal. */
  copyCommand?: string;
  /** The same request may succeed later. */
  retryable?: boolean;
}

export type EnterpriseTestAnswer = { success: true } | (Failure & EnterpriseAdvice);
/**
 * Of the advice only `retryable` is passed on here; an action or a command to copy comes with the
 * connection test alone.
 */
export type EnterpriseReasoningAnswer =
  { success: true; text: string } | (Failure & Pick<EnterpriseAdvice, 'retryable'>);

interface Saved {
  success: true;
}
const read = (channel: string) => request<() => string>(channel);
/**
 * The number after a channel's name equals the count of the function's parameters, here and in the
 * requests below; keep the two in step.
 */
const save = (channel: string) => request<(value: string) => Saved>(channel, 1);

export const enterpriseChannels = {
  getBedrockRegion: read('get-bedrock-region'),
  saveBedrockRegion: save('save-bedrock-region'),
  getBedrockProfile: read('get-bedrock-profile'),
  saveBedrockProfile: save('save-bedrock-profile'),
  getAzureEndpoint: read('get-azure-endpoint'),
  saveAzureEndpoint: save('save-azure-endpoint'),
  getAzureDeployment: read('get-azure-deployment'),
  saveAzureDeployment: save('save-azure-deployment'),
  getAzureApiVersion: read('get-azure-api-version'),
  saveAzureApiVersion: save('save-azure-api-version'),
  getVertexProject: read('get-vertex-project'),
  saveVertexProject: save('save-vertex-project'),
  getVertexLocation: read('get-vertex-location'),
  saveVertexLocation: save('save-vertex-location'),
  testEnterpriseConnection: request<
    (provider: string, config?: EnterpriseTestConfig) => EnterpriseTestAnswer
  >('test-enterprise-connection', 2),
  processEnterpriseReasoning: request<
    (
      text: string,
      modelId: string,
      agentName: string | null,
      config: EnterpriseReasoningConfig,
    ) => EnterpriseReasoningAnswer
  >('process-enterprise-reasoning', 4),
};

declare global {
  // Merges with the `Bridge` declarations of other channel files, so a name used twice with
  // different types fails to compile.
  interface Bridge extends PageSide<typeof enterpriseChannels> {}
}
