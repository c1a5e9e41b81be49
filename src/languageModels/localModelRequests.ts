/*
 * Answers what pages ask about the models on this machine: fetching them, running the llama server
 * and putting text to it. The work is done by the model manager and the reasoning service. Where a
 * handler catches an error, the page gets an ordinary result with the message in it. Download
 * progress takes a way of its own, as events sent to the window that asked.
 */
import type { EnvironmentManager } from '../base/environmentManager.ts';
import type { Handlers } from '../bridge/channels.ts';
import { outcomeOf, refuse } from '../bridge/outcome.ts';
import { sendEvent } from '../bridge/sendEvent.ts';
import type { Sender } from '../shell/contract.ts';
import { localModelChannels } from './common/localModelChannels.ts';
import type { LocalReasoningService } from './localReasoningService.ts';
import { ModelError } from './modelError.ts';
import type { ModelManager } from './modelManager.ts';

/** What was chosen in earlier versions; nothing offers the choice now. */
const FORGOTTEN = [
  'LOCAL_TRANSCRIPTION_PROVIDER',
  'PARAKEET_MODEL',
  'LOCAL_WHISPER_MODEL',
  'CLEANUP_PROVIDER',
  'LOCAL_CLEANUP_MODEL',
  'REASONING_PROVIDER',
  'LOCAL_REASONING_MODEL',
  'DICTATION_AGENT_PROVIDER',
  'LOCAL_DICTATION_AGENT_MODEL',
];

const failure = (error: unknown) => refuse((error as Error).message);

/**
 * For other errors the empty object adds no fields when it is spread into the result.
 */
const codeOf = (error: unknown) =>
  error instanceof ModelError ? { code: error.code, details: error.details } : {};

export const localModelRequests = (
  models: ModelManager,
  reasoning: LocalReasoningService,
  settings: EnvironmentManager,
): Handlers<typeof localModelChannels, Sender> => ({
  modelGetAll: () => models.getModelsWithStatus(),
  modelCheck: (modelId) => models.isModelDownloaded(modelId),
  async modelDownload(modelId, sender) {
    try {
      // The events reach the page while its request is still pending; the path follows as the
      // answer at the end.
      const path = await models.downloadModel(modelId, (progress, downloadedSize, totalSize) => {
        const payload = { modelId, progress, downloadedSize, totalSize };
        sendEvent(sender.window, localModelChannels.onModelDownloadProgress, payload);
      });
      return { success: true, path };
    } catch (error) {
      return { ...failure(error), ...codeOf(error) };
    }
  },
  modelCancelDownload: (modelId) => ({ success: models.cancelDownload(modelId) }),
  async modelCheckRuntime() {
    try {
      return { available: await models.ensureLlamaCpp() };
    } catch (error) {
      return { available: false, error: (error as Error).message, ...codeOf(error) };
    }
  },
  syncStartupPreferences() {
    // Not awaited, so the page that loads does not wait for the server to end.
    void models.stopServer();
    settings.syncStartupEnv({}, FORGOTTEN);
  },

  async processLocalReasoning(text, modelId, _agentName, given) {
    try {
      return { success: true, text: await reasoning.processText(text, modelId, given) };
    } catch (error) {
      return failure(error);
    }
  },
  checkLocalReasoningAvailable: () => reasoning.isAvailable(),
  processAnthropicReasoning: () => ({ success: false, error: 'Cloud reasoning providers are disabled' }),

  async llamaServerStart(modelId) {
    try {
      const found = models.findModelById(modelId);
      if (!found) throw new Error(`Model "${modelId}" not found`);
      await models.startServer(found.model);
      // Read after the start has finished, when the port in use is settled.
      return { success: true, port: models.serverManager.port };
    } catch (error) {
      return failure(error);
    }
  },
  llamaServerStop: () => outcomeOf(() => models.stopServer()),
  llamaServerStatus: () => models.getServerStatus(),
  llamaGpuReset: () =>
    outcomeOf(async () => {
      // Read before the server is stopped, so that the restart below does not depend on what the
      // stop leaves of it.
      const modelId = models.currentServerModelId;
      models.serverManager.resetGpuDetection();
      await models.stopServer();
      // Not awaited: the answer comes before the new server is ready, and callers have to watch
      // its status. If no model was being served, none is started.
      if (modelId) void models.prewarmServer(modelId);
    }),
});
