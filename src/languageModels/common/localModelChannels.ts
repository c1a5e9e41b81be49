import { eventFirst, type PageSide, request } from '../../bridge/channels.ts';
import type { Failure, Outcome } from '../../bridge/outcome.ts';
import type { ModelDefinition } from './modelCatalogue.ts';

export interface ListedModel extends ModelDefinition {
  providerId: string;
  providerName: string;
  isDownloaded: boolean;
  /** Of its file, where it is there. */
  path: string | null;
}

export interface ModelDownloadProgress {
  modelId: string;
  /** In percent; 0 while nobody knows the total. */
  progress: number;
  downloadedSize: number;
  totalSize: number;
}

/** Also says by a code what went wrong. */
interface CodedFailure {
  error: string;
  code?: string;
  details?: Record<string, unknown>;
}

/** What is left out, empty or 0 takes its default. */
export interface LocalReasoningSettings {
  /** Of the answer, in tokens; default: by the length of the text. */
  maxTokens?: number;
  /** Default 0.7. */
  temperature?: number;
  /** Default 4. */
  threads?: number;
  systemPrompt?: string;
  /** Only `false` lets a model think aloud, and its thinking stay in the answer. */
  disableThinking?: boolean;
}

/** The build of the server that last started. */
export type GpuBackend = 'vulkan' | 'cpu' | 'metal' | null;

export interface LlamaServerStatus {
  /** There is a program that could be started. */
  available: boolean;
  running: boolean;
  port: number | null;
  modelPath: string | null;
  /** The file's name without `.gguf`. */
  modelName: string | null;
  backend: GpuBackend;
  gpuAccelerated: boolean;
}

export type ReasoningAnswer = { success: true; text: string } | Failure;

export const localModelChannels = {
  modelGetAll: request<() => ListedModel[]>('model-get-all'),
  modelCheck: request<(modelId: string) => boolean>('model-check', 1),
  /** Answers when the download has ended; meanwhile `onModelDownloadProgress` tells how far it is. */
  modelDownload: request<
    (modelId: string) => { success: true; path: string } | ({ success: false } & CodedFailure)
  >('model-download', 1),
  /** Succeeds where a download was running. */
  modelCancelDownload: request<(modelId: string) => { success: boolean }>('model-cancel-download', 1),
  onModelDownloadProgress: eventFirst<ModelDownloadProgress>('model-download-progress'),
  modelCheckRuntime:
    request<() => { available: true } | ({ available: false } & CodedFailure)>('model-check-runtime'),
  /** Every start forgets which models and providers were chosen in earlier versions, and stops the server. */
  syncStartupPreferences: request<(preferences?: object) => void>('sync-startup-preferences', 1),

  processLocalReasoning: request<
    (
      text: string,
      modelId: string,
      agentName?: string | null,
      settings?: LocalReasoningSettings,
    ) => ReasoningAnswer
  >('process-local-reasoning', 4),
  checkLocalReasoningAvailable: request<() => boolean>('check-local-reasoning-available'),
  /** Always refused. */
  processAnthropicReasoning: request<
    (text: string, modelId: string, agentName?: string | null, settings?: unknown) => ReasoningAnswer
  >('process-anthropic-reasoning', 4),

  llamaServerStart: request<(modelId: string) => { success: true; port: number | null } | Failure>(
    'llama-server-start',
    1,
  ),
  llamaServerStop: request<() => Outcome>('llama-server-stop'),
  llamaServerStatus: request<() => LlamaServerStatus>('llama-server-status'),
  /** Looks again which build of the server works here. */
  llamaGpuReset: request<() => Outcome>('llama-gpu-reset'),
};

declare global {
  interface Bridge extends PageSide<typeof localModelChannels> {}
}
