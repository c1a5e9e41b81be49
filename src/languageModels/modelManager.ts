/*
 * Downloads language models, keeps track of running downloads, and puts questions to the llama
 * server with the right model loaded. A download passes from downloadModel through a private
 * fetch, which cleans up and checks the disk, to the inherited fetchFile. A question passes
 * through runInference, which checks server, catalogue and file, starts the server where needed,
 * and then sends the messages. The two sides share the model files and the catalogue; beyond that,
 * the map belongs to downloads and the current model id to the server.
 */
import { mkdir, rm } from 'node:fs/promises';
import { debugLogger } from '../base/debugLogger.ts';
import {
  checkDiskSpace,
  cleanupStaleDownloads,
  createDownloadSignal,
  type DownloadError,
  describeLackOfSpace,
} from '../base/downloadUtils.ts';
import type { ListedModel, LlamaServerStatus } from './common/localModelChannels.ts';
import type { ModelDefinition } from './common/modelCatalogue.ts';
import { ModelError, ModelNotFoundError } from './modelError.ts';
import { type FoundModel, ModelFolder, type OnModelProgress } from './modelFolder.ts';
import type { ChatMessage, LlamaServerManager } from './server/llamaServerManager.ts';

/**
 * What is left out gets a default: an empty system prompt, temperature 0.7 and 512 tokens in
 * runInference, 4 threads in startServer.
 */
export interface InferenceOptions {
  systemPrompt?: string;
  temperature?: number;
  maxTokens?: number;
  /** Of the server, where it has to be started. */
  threads?: number;
  disableThinking?: boolean;
}

interface Download {
  signal: AbortSignal;
  abort(): void;
  /** Nothing writes its file any more. */
  over: Promise<unknown>;
}

const trace = (stage: string, details: object = {}) => debugLogger.logReasoning(stage, details);

const serverNotFound = () =>
  new ModelError(
    'llama-server binary not found. Please ensure the app is installed correctly.',
    'LLAMASERVER_NOT_FOUND',
  );

/**
 * Logs and hands back the error instead of throwing it, so the throw stays visible at the caller
 * and TypeScript knows that the code after it has a model.
 */
function refused(reason: string, error: ModelError): ModelError {
  trace(`INFERENCE_${reason}`, error.details);
  return error;
}

/** What the log may know of them: a system prompt may hold anything. */
export const withoutPrompt = <T extends { systemPrompt?: string }>(options: T) => ({
  ...options,
  systemPrompt: options.systemPrompt ? '[set]' : '[not set]',
});

/** The language models on this machine: their files, and the server that runs one of them. */
export class ModelManager extends ModelFolder {
  readonly serverManager: LlamaServerManager;
  /** The one that the server was last started on, also while it rests. */
  currentServerModelId?: string;
  /** By model. A cancelled one stays until it has ended, or the next one takes its place and waits for it. */
  readonly #downloads = new Map<string, Download>();
  /**
   * Holds the promise and not a flag, so callers that come while the cleanup runs share that one
   * run.
   */
  #initialized?: Promise<void>;

  constructor(serverManager: LlamaServerManager, ...folder: ConstructorParameters<typeof ModelFolder>) {
    super(...folder);
    this.serverManager = serverManager;
  }

  async getModelsWithStatus(): Promise<ListedModel[]> {
    // The list doesn't wait for the cleanup; #fetch does, because it is about to write.
    void this.#ensureInitialized();
    return this.providers.flatMap(({ id: providerId, name: providerName, models }) =>
      models.map((model) => {
        const isDownloaded = this.isPresent(model);
        const path = isDownloaded ? this.pathOf(model) : null;
        return { ...model, providerId, providerName, isDownloaded, path };
      }),
    );
  }

  /** Gives the path of the model's file, at once where it is there. */
  async downloadModel(modelId: string, onProgress?: OnModelProgress): Promise<string> {
    const found = this.getModel(modelId);
    if (this.isPresent(found.model)) return this.pathOf(found.model);
    // A running download refuses this call, but a cancelled one doesn't. From here to the entry in
    // the map nothing is awaited, so two calls for one model can't both get through.
    const earlier = this.#downloads.get(modelId);
    if (earlier && !earlier.signal.aborted) {
      throw new ModelError('Model is already being downloaded', 'DOWNLOAD_IN_PROGRESS', { modelId });
    }

    const { signal, abort } = createDownloadSignal();
    const fetched = (async () => {
      // The cancelled download may still be writing or removing its file, and both use the same
      // path.
      await earlier?.over;
      return this.#fetch(found, signal, onProgress);
    })();
    // The failure is swallowed for those who wait for the end: a cancelled download must not make
    // its successor fail. The caller still gets it from fetched.
    const download = { signal, abort, over: fetched.catch(() => {}) };
    this.#downloads.set(modelId, download);
    try {
      return await fetched;
    } catch (error) {
      throw explain(error as DownloadError, modelId);
    } finally {
      // Only its own entry goes. If A was cancelled and B has taken its place, A ends here while
      // the map holds B; deleting that would let a third download start beside B.
      if (this.#downloads.get(modelId) === download) this.#downloads.delete(modelId);
    }
  }

  /** Says whether there was a download to cancel. */
  cancelDownload(modelId: string): boolean {
    const download = this.#downloads.get(modelId);
    // An aborted download may still be in the map while it ends, so a second cancel gives false.
    if (!download || download.signal.aborted) return false;
    download.abort();
    return true;
  }

  async deleteModel(modelId: string): Promise<void> {
    // An id outside the catalogue fails, while a file that is already gone does not.
    await rm(this.pathOf(this.getModel(modelId).model), { force: true });
  }

  /**
   * Rejects where the program is missing, and never gives false; callers have to catch.
   */
  async ensureLlamaCpp(): Promise<true> {
    if (!this.serverManager.isAvailable()) throw serverNotFound();
    return true;
  }

  /** Asks a model; the server is started on it, or changed over to it, where that is due. */
  async runInference(modelId: string, prompt: string, options: InferenceOptions = {}): Promise<string> {
    const startedAt = performance.now();
    const elapsed = () => Math.round(performance.now() - startedAt);
    trace('INFERENCE_START', { modelId, promptLength: prompt.length, options: withoutPrompt(options) });
    // The three refusals, for the server, the catalogue and the file, come before anything is
    // started, so a refused question leaves a running server as it is.
    if (!this.serverManager.isAvailable()) throw refused('SERVER_NOT_AVAILABLE', serverNotFound());
    const found = this.findModelById(modelId);
    if (!found) throw refused('MODEL_NOT_FOUND', new ModelNotFoundError(modelId));
    const { model, provider } = found;
    const modelPath = this.pathOf(model);
    trace('INFERENCE_MODEL_PATH', { modelPath, modelName: model.name, providerId: provider.id });
    if (!this.isPresent(model)) {
      const message = `Model ${modelId} is not downloaded or is corrupted`;
      throw refused('MODEL_INVALID', new ModelError(message, 'MODEL_NOT_DOWNLOADED', { modelId }));
    }
    // Both conditions are needed: the id stays when the server is no longer ready, and a ready
    // server may hold another model. The thread count counts only at a start, so a server already
    // running this model keeps the one it has.
    if (!this.serverManager.ready || this.currentServerModelId !== modelId) {
      await this.startServer(model, options.threads);
    }

    // These defaults replace undefined only, so a temperature of 0 or a limit of 0 tokens reaches
    // the server unchanged.
    const { systemPrompt = '', temperature = 0.7, maxTokens = 512, disableThinking } = options;
    const messages: ChatMessage[] = [
      { role: 'system', content: systemPrompt },
      { role: 'user', content: prompt },
    ];
    trace('INFERENCE_SENDING_REQUEST', {
      messageCount: messages.length,
      systemPromptLength: systemPrompt.length,
      userPromptLength: prompt.length,
    });
    try {
      const text = await this.serverManager.inference(messages, {
        temperature,
        max_tokens: maxTokens,
        disableThinking,
      });
      trace('INFERENCE_SUCCESS', { totalTimeMs: elapsed(), resultLength: text.length });
      return text;
    } catch (reason) {
      const error = (reason as Error).message;
      trace('INFERENCE_FAILED', { totalTimeMs: elapsed(), error });
      // Failures of the request get this code; those of starting the server happen before the try
      // and pass through as they are.
      throw new ModelError(`Inference failed: ${error}`, 'INFERENCE_FAILED', { error });
    }
  }

  async startServer(model: ModelDefinition, threads = 4): Promise<void> {
    const { ready: serverReady } = this.serverManager;
    trace('INFERENCE_STARTING_SERVER', {
      currentModel: this.currentServerModelId,
      requestedModel: model.id,
      serverReady,
    });
    await this.serverManager.start(this.pathOf(model), { threads });
    // Set only after the start has succeeded, as runInference takes this id for the loaded model.
    this.currentServerModelId = model.id;
    trace('INFERENCE_SERVER_STARTED', { port: this.serverManager.port, model: model.id });
  }

  /** Has the server ready before the first question; says whether it is. */
  async prewarmServer(modelId: string): Promise<boolean> {
    const model = this.findModelById(modelId)?.model;
    // Whatever is missing gives false and not an error, unlike in runInference.
    if (!model || !this.isPresent(model) || !this.serverManager.isAvailable()) return false;
    try {
      await this.startServer(model);
      debugLogger.info('llama-server pre-warmed', { modelId });
      return true;
    } catch (error) {
      debugLogger.warn('Failed to pre-warm llama-server', { error: (error as Error).message });
      return false;
    }
  }

  async stopServer(): Promise<void> {
    // Cleared before the wait, so a question that comes while the server is stopping asks for a
    // start and doesn't rely on the old one.
    this.currentServerModelId = undefined;
    await this.serverManager.stop();
  }

  getServerStatus(): LlamaServerStatus {
    return this.serverManager.getStatus();
  }

  /** On first use: most people never have a model here. */
  #ensureInitialized(): Promise<void> {
    this.#initialized ??= cleanupStaleDownloads(this.modelsDir);
    return this.#initialized;
  }

  async #fetch(found: FoundModel, signal: AbortSignal, onProgress?: OnModelProgress): Promise<string> {
    const { sizeBytes, sizeMb = 0 } = found.model;
    await this.#ensureInitialized(); // which may remove what is left of this very file
    // Comes before the space check and the download, which both work with this folder.
    await mkdir(this.modelsDir, { recursive: true });
    const required = sizeBytes ?? sizeMb * 1_000_000;
    // A fifth more than the model's size is asked for: 3,000,000 bytes need 3,600,000 free. With
    // neither size known, 0 is required. The error's details hold the size without the extra
    // fifth, while its message counts it in.
    const { ok, availableBytes: available } = await checkDiskSpace(this.modelsDir, required * 1.2);
    if (!ok) {
      const message = describeLackOfSpace(required * 1.2, available);
      throw new ModelError(message, 'INSUFFICIENT_DISK_SPACE', { required, available });
    }
    return this.fetchFile(found, 'Downloaded file appears to be corrupted or incomplete', onProgress, signal);
  }
}

/**
 * Gives every failed download a ModelError. Those that already are one, such as too little space
 * or a file that is too small, keep their code. A cancel is told apart first, then an HTTP status,
 * and what remains counts as a network error.
 */
function explain(error: DownloadError | ModelError, modelId: string): ModelError {
  if (error instanceof ModelError) return error;
  const { message, isAbort, isHttpError, statusCode } = error;
  if (isAbort) return new ModelError('Download cancelled by user', 'DOWNLOAD_CANCELLED', { modelId });
  if (isHttpError) {
    return new ModelError(`Download failed with status ${statusCode}`, 'DOWNLOAD_FAILED', { statusCode });
  }
  return new ModelError(`Network error: ${message}`, 'NETWORK_ERROR', { error: message });
}
