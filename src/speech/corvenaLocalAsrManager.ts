/*
 * Keeps a speech model loaded in a worker and turns recordings into text with it. A start finds or
 * downloads the model files, has the worker load them and sets `#ready`, without which the public
 * transcription methods refuse. A recording is decoded to samples, cut into chunks and sent to the
 * worker chunk by chunk. What the engine is doing stands in `#state`, which is replaced as a whole
 * and told to listeners; the same events wake dictations that wait for a crashed worker to return.
 */
import { EventEmitter, once } from 'node:events';
import type { Server } from 'node:http';
import { join } from 'node:path';
import { debugLogger } from '../base/debugLogger.ts';
import { findAvailablePort } from '../base/ports.ts';
import type { ShellApp } from '../shell/contract.ts';
import {
  type ChunkDescription,
  MAX_TRANSCRIPTION_CHUNK_SAMPLES,
  type Recognition,
  transcribePcmInChunks,
} from './chunkedRecognition.ts';
import { BUILT_IN_CORVENA_API_BASE, CORVENA_TRANSCRIPTION_MODEL } from './common/corvenaEndpoints.ts';
import type { CorvenaSidecarStatus } from './common/corvenaSidecarStatus.ts';
import { decodeWithFfmpeg } from './decodeWithFfmpeg.ts';
import { createHttpBridge, MAX_REQUEST_BYTES } from './developerHttpBridge.ts';
import { getFFmpegPath } from './ffmpegUtils.ts';
import { explainModelFailure, ModelFiles } from './modelFiles.ts';
import {
  type OnnxWorkerClient,
  onnxWorkerClient,
  WorkerCrashedError,
  type WorkerModel,
} from './onnxWorkerClient.ts';
import { RecordingsUnderWay } from './recordingsUnderWay.ts';
import { type AneSearch, resolveAneEncoder } from './resolveAneEncoder.ts';
import { TARGET_SAMPLE_RATE, tryDecodeWav } from './wavReader.ts';

const HOST = '127.0.0.1';
const PORT_RANGE_START = 8765;
const PORT_RANGE_END = 8775;
const HTTP_CLOSE_TIMEOUT_MS = 1000;
const MODEL_LOAD_TIMEOUT_MS = 300_000;
const TRANSCRIBE_TIMEOUT_MS = 600_000;
/**
 * The least time between events for download progress; changes made through `#show` go out at
 * once.
 */
const STATUS_EMIT_THROTTLE_MS = 500;

type Worker = Pick<OnnxWorkerClient, 'request' | 'on'>;

interface Surroundings {
  worker?: Worker;
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  arch?: string;
}

/**
 * The stored part of the status; `getStatus` works out the rest at each call.
 */
type State = Required<
  Pick<
    CorvenaSidecarStatus,
    'healthStatus' | 'healthDetail' | 'modelStage' | 'modelProgress' | 'modelDownloadedBytes' | 'modelFailure'
  >
>;

/**
 * Names every field, unlike the partial changes elsewhere, so showing it also wipes an earlier
 * failure and byte count.
 */
const STOPPED: State = {
  healthStatus: 'stopped',
  healthDetail: null,
  modelStage: 'stopped',
  modelProgress: 0,
  modelDownloadedBytes: 0,
  modelFailure: null,
};

/**
 * The local speech engine: finds or downloads the model, has the worker load it, and turns recordings into
 * text. Every change of its state is a `status` event.
 */
export class CorvenaLocalAsrManager extends EventEmitter<{ status: [status: CorvenaSidecarStatus] }> {
  /**
   * Both are functions because this initialiser runs before the constructor has set `#worker`, and
   * because a load can change the chunk limit.
   */
  readonly recordings = new RecordingsUnderWay(
    (pcm) => this.#askPatiently(pcm),
    () => this.#maxChunkSamples,
  );
  readonly #worker: Worker;
  readonly #ane: AneSearch;
  readonly #model: ModelFiles;
  readonly #httpBridgeEnabled: boolean;

  #state = STOPPED;
  /** The model was loaded. While the worker comes back from a crash this stays, and its client refuses recordings. */
  #ready = false;
  /**
   * Set only while a start is under way, for callers that come meanwhile to share.
   */
  #startup: Promise<void> | null = null;
  #server: Server | null = null;
  #port: number | null = null;
  #encoderRuntime: 'ane' | 'onnx';
  /**
   * Holds until a load brings the worker's own limit.
   */
  #maxChunkSamples = MAX_TRANSCRIPTION_CHUNK_SAMPLES;
  #lastEmit = 0;

  constructor(app: Pick<ShellApp, 'getFolder' | 'isPackaged'>, surroundings: Surroundings = {}) {
    super();
    const { worker = onnxWorkerClient, env = process.env, platform, arch } = surroundings;
    this.#worker = worker;
    this.#ane = resolveAneEncoder(app, env, platform, arch);
    // What the search leads one to expect; the worker's answer to the load replaces it.
    this.#encoderRuntime = this.#ane.encoder ? 'ane' : 'onnx';
    this.#model = new ModelFiles(app, this.#ane.encoder !== null, env.VORLEN_MODEL_HUB);
    this.#httpBridgeEnabled = env.CORVENA_HTTP_BRIDGE === '1';
    this.#followWorker();
  }

  /** The engine ships with the application on every platform. */
  isAvailable(): boolean {
    return true;
  }

  getApiBaseUrl(): string {
    return this.#port === null ? BUILT_IN_CORVENA_API_BASE : `http://${HOST}:${this.#port}/v1`;
  }

  getStatus(): CorvenaSidecarStatus {
    // Put together anew each time, with a fresh look for the model files, so every status event
    // costs that look as well.
    return {
      available: this.isAvailable(),
      running: this.#state.healthStatus === 'ok',
      port: this.#port,
      apiBaseUrl: this.getApiBaseUrl(),
      healthStatus: this.#state.healthStatus,
      healthDetail: this.#state.healthDetail,
      modelName: CORVENA_TRANSCRIPTION_MODEL,
      modelStage: this.#state.modelStage,
      modelProgress: this.#state.modelProgress,
      modelDownloadedBytes: this.#state.modelDownloadedBytes,
      modelTotalBytes: this.#model.totalBytes,
      modelCacheComplete: this.#model.find() !== undefined,
      encoderRuntime: this.#encoderRuntime,
      modelFailure: this.#state.modelFailure,
    };
  }

  /** One start at a time. A model that can't be had ends in the error state, not in a failure of this call. */
  start(): Promise<void> {
    if (this.#ready) return Promise.resolve();
    // A call during a startup joins it. Clearing the field at the end, after success or failure,
    // lets a later call begin afresh.
    this.#startup ??= this.#doStart().finally(() => {
      this.#startup = null;
    });
    return this.#startup;
  }

  async stop(): Promise<void> {
    const server = this.#server;
    // Cleared before the waiting starts, so a second stop in the meantime doesn't close the same
    // server again.
    this.#server = null;
    if (server) {
      server.close();
      // One client that stalls would hold it for good.
      const lastCall = setTimeout(() => server.closeAllConnections(), HTTP_CLOSE_TIMEOUT_MS);
      await once(server, 'close');
      clearTimeout(lastCall);
    }
    // The worker may be gone already.
    await this.#worker.request('corvena.unload', {}).catch(() => {});
    this.#ready = false;
    // Has to precede the status event, which then carries the built-in address again instead of
    // the closed port.
    this.#port = null;
    this.#show(STOPPED);
  }

  /** The text of an encoded recording, whatever its format. */
  async transcribeAudioBuffer(audio: Uint8Array): Promise<Recognition> {
    this.#checkRequest(audio);
    return this.#recognise(audio);
  }

  /** The same for what somebody has just said, and can't say again: most of it may have been recognised by then. */
  async transcribeDictation(audio: Uint8Array): Promise<Recognition> {
    // The wait comes before the check: if the worker is given up meanwhile, `#ready` is false by
    // then and the check throws with the reason.
    await this.#untilRestored();
    this.#checkRequest(audio);
    // Works chunk by chunk: text that `recall` already has is used, and the worker is asked only
    // for a chunk where it has none.
    return this.#recognise(
      audio,
      async (pcm) => (await this.recordings.recall(pcm)) ?? (await this.#askPatiently(pcm)),
    );
  }

  getFfmpegPath(): string | null {
    return getFFmpegPath();
  }

  async #doStart(): Promise<void> {
    try {
      // A start that failed after the bridge was up leaves its server running; it is closed before
      // another one opens.
      if (this.#server) await this.stop();
      this.#port = null;
      this.#show({
        healthStatus: 'loading',
        healthDetail: 'starting local ASR',
        modelStage: 'checking',
        modelProgress: 0,
        modelFailure: null,
      });
      if (this.#httpBridgeEnabled) await this.#startServer();
    } catch (error) {
      this.#showFailure(error as Error);
      // Unlike a missing model, a bridge that can't open makes the call to `start` fail.
      throw error;
    }
    try {
      await this.#prepareModel();
    } catch (error) {
      debugLogger.error('Corvena local ASR startup failed', { error });
      this.#showFailure(error as Error);
    }
  }

  async #startServer(): Promise<void> {
    this.#port = await findAvailablePort(PORT_RANGE_START, PORT_RANGE_END);
    const server = await createHttpBridge({
      getStatus: () => this.getStatus(),
      recognise: (audio) => this.#recognise(audio),
    });
    server.listen(this.#port, HOST);
    // An error while opening, such as a port taken in the meantime, rejects here and ends the
    // start.
    await once(server, 'listening');
    // Kept only once it listens, so `stop` never waits for the closing of a server that didn't
    // open.
    this.#server = server;
    const apiBaseUrl = this.getApiBaseUrl();
    debugLogger.warn('Corvena developer HTTP bridge enabled', { port: this.#port, apiBaseUrl });
  }

  /**
   * Tries again after a failed load in two cases: the worker crashed on the first try, or
   * `discardBroken` returns true. The repeat passes false, so a second crash alone brings no third
   * try. Each round looks for the files again and may therefore load from another folder or
   * download.
   */
  async #prepareModel(isFirstTry = true): Promise<void> {
    const modelDir = await this.#ensureModelFiles();
    try {
      await this.#loadModel(modelDir);
    } catch (error) {
      // The order matters: after a first crash `discardBroken` isn't even called, so the files
      // don't get the blame for it.
      const mayBeBetter =
        (isFirstTry && error instanceof WorkerCrashedError) ||
        this.#model.discardBroken(modelDir, (error as Error).message);
      if (!mayBeBetter) throw error;
      await this.#prepareModel(false);
    }
  }

  async #ensureModelFiles(): Promise<string> {
    // Comes before the search and the download, so a build that lacks its CoreML encoder reports
    // that instead of fetching the other model.
    if (this.#ane.unavailableReason) throw new Error(this.#ane.unavailableReason);
    const found = this.#model.find();
    if (found) {
      debugLogger.info('Corvena model found on disk', { dir: found });
      return found;
    }
    // Where no download is possible the stage stays `checking`, and the call to `download` is left
    // to throw the reason.
    if (this.#model.canDownload) this.#show({ modelStage: 'downloading' });
    const total = this.#model.totalBytes;
    return await this.#model.download((modelDownloadedBytes) => {
      // Rounded down and held at 99, as 100 stands for a loaded model: 446,205,347 of 892,410,694
      // bytes give 50.
      const modelProgress = Math.min(99, Math.floor((modelDownloadedBytes * 100) / total));
      // A stop in the meantime stops no download.
      this.#state = { ...this.#state, modelStage: 'downloading', modelDownloadedBytes, modelProgress };
      // Only the events are thinned out; `#state` has the latest figures for anyone who asks. An
      // event of any kind restarts the interval.
      if (performance.now() - this.#lastEmit >= STATUS_EMIT_THROTTLE_MS) this.#emitStatus();
    });
  }

  async #loadModel(modelDir: string): Promise<void> {
    this.#showLoading('loading model');
    const aneEncoder = this.#ane.encoder;
    // A CoreML encoder takes the place of the ONNX one, while decoder, joiner and vocabulary come
    // from the model folder either way.
    const encoderPath = aneEncoder ? null : join(modelDir, 'v3_e2e_rnnt_encoder.onnx');
    const { maxChunkSamples, encoder, aneInfo } = await this.#worker.request(
      'corvena.load',
      {
        encoderPath,
        decoderPath: join(modelDir, 'v3_e2e_rnnt_decoder.onnx'),
        joinerPath: join(modelDir, 'v3_e2e_rnnt_joint.onnx'),
        vocabPath: join(modelDir, 'v3_e2e_rnnt_vocab.txt'),
        aneEncoder,
      },
      { timeoutMs: MODEL_LOAD_TIMEOUT_MS },
    );
    // Falling back to the default also undoes the limit of an earlier load.
    this.#maxChunkSamples = maxChunkSamples ?? MAX_TRANSCRIPTION_CHUNK_SAMPLES;
    this.#encoderRuntime = encoder;
    // Set before the status goes out, so a listener that hears `ok` can transcribe at once.
    this.#ready = true;
    this.#showReady();
    this.#warmUp();
    debugLogger.info('Corvena local ASR ready', {
      transport: this.#server ? 'loopback-http' : 'window-bridge',
      port: this.#port,
      modelDir,
      encoderRuntime: encoder,
      encoderModel: aneEncoder?.modelPath ?? encoderPath,
      maxChunkSeconds: this.#maxChunkSamples / TARGET_SAMPLE_RATE,
      aneInfo,
    });
  }

  /** The first recognition takes twice as long as any other, so it isn't left to the first dictation. */
  #warmUp(): void {
    // One second of zeros, at four bytes a sample as in a Float32Array.
    const silence = new Uint8Array(4 * TARGET_SAMPLE_RATE);
    // Nobody waits for it, and a failure is dropped: the engine already counts as ready.
    this.#worker.request('corvena.transcribe', { pcmBuffer: silence }).catch(() => {});
  }

  /** After a crash the worker loads the model again by itself; the status tells how far it is. */
  #followWorker(): void {
    // Leaves out other models in the same worker, and also crashes during a first load, which
    // `#prepareModel` handles itself.
    const ifLoaded = (model: WorkerModel, follow: () => void) => {
      if (model === 'corvena' && this.#ready) follow();
    };
    this.#worker.on('lost', (model) => ifLoaded(model, () => this.#showLoading('worker restarting')));
    this.#worker.on('restored', (model) => ifLoaded(model, () => this.#showReady()));
    // This clears `#ready`, so a `restored` that came later would change nothing; it takes a new
    // `start`.
    this.#worker.on('abandoned', (model, reason) => ifLoaded(model, () => this.#showFailure(reason)));
  }

  #checkRequest(audio: Uint8Array): void {
    if (!this.#ready) {
      const { healthStatus, healthDetail } = this.#state;
      throw new Error(`Corvena model not ready (${healthStatus}: ${healthDetail || 'initializing'})`);
    }
    if (audio.byteLength > MAX_REQUEST_BYTES) throw new Error('audio payload is too large');
  }

  /**
   * The common path of all recordings. `ask` gets the text of one chunk: by default a crash fails
   * the whole recording, whereas dictations pass a way that waits and repeats.
   */
  async #recognise(
    audio: Uint8Array,
    ask = (pcm: Uint8Array) => this.#requestCorvenaChunk(pcm),
  ): Promise<Recognition> {
    // Only audio that the WAV reader can't take needs ffmpeg, so WAV recordings work without it.
    const pcm = tryDecodeWav(audio) ?? (await this.#decodeWithFfmpeg(audio));
    const startedAt = performance.now();
    const requestChunk = async (pcmBuffer: Uint8Array, place: ChunkDescription) => {
      const { chunkIndex, chunksTotal, samples } = place;
      const durationSeconds = samples / TARGET_SAMPLE_RATE;
      debugLogger.info('Corvena chunk transcription starting', { chunkIndex, chunksTotal, durationSeconds });
      const reply = await ask(pcmBuffer);
      const textLength = reply.text.length;
      debugLogger.info('Corvena chunk transcription completed', { chunkIndex, chunksTotal, textLength });
      return reply;
    };
    const maxChunkSamples = this.#maxChunkSamples;
    const result = await transcribePcmInChunks(pcm, requestChunk, { maxChunkSamples });
    debugLogger.info('Corvena transcription chunks combined', {
      chunksTotal: result.chunksTotal,
      textLength: result.text.length,
      totalMs: Math.round(performance.now() - startedAt),
    });
    return result;
  }

  async #decodeWithFfmpeg(audio: Uint8Array): Promise<Float32Array> {
    const program = this.getFfmpegPath();
    if (!program) throw new Error('unsupported audio format and ffmpeg is not available');
    return await decodeWithFfmpeg(program, audio);
  }

  #requestCorvenaChunk(pcmBuffer: Uint8Array): Promise<{ text: string }> {
    return this.#worker.request('corvena.transcribe', { pcmBuffer }, { timeoutMs: TRANSCRIBE_TIMEOUT_MS });
  }

  /** Waits for a worker that comes back from a crash, and asks it again. */
  async #askPatiently(pcm: Uint8Array): Promise<{ text: string }> {
    await this.#untilRestored();
    try {
      return await this.#requestCorvenaChunk(pcm);
    } catch (error) {
      // Errors other than a crash go straight to the caller, since waiting would not help them.
      if (!(error instanceof WorkerCrashedError)) throw error;
      // Once and no oftener: perhaps it is this piece that kills the worker.
      await this.#untilRestored();
      return await this.#requestCorvenaChunk(pcm);
    }
  }

  /**
   * Returns at once unless a model that was loaded is being loaded again. The stage `loading`
   * alone doesn't tell, because a first start shows it too, with `#ready` still false. Each status
   * event makes the loop look again, so a stop or a final failure ends the wait as well as a
   * recovery.
   */
  async #untilRestored(): Promise<void> {
    while (this.#ready && this.#state.healthStatus === 'loading') await once(this, 'status');
  }

  #showLoading(healthDetail: string): void {
    // The files are on disk by now, so the whole size counts as downloaded, even if nothing was
    // fetched.
    const modelDownloadedBytes = this.#model.totalBytes;
    this.#show({
      healthStatus: 'loading',
      healthDetail,
      modelStage: 'loading',
      modelProgress: 99,
      modelDownloadedBytes,
    });
  }

  #showReady(): void {
    this.#show({ healthStatus: 'ok', healthDetail: null, modelStage: 'ready', modelProgress: 100 });
  }

  #showFailure(error: Error): void {
    // While this is true `start` returns at once, so clearing it is what makes another try
    // possible.
    this.#ready = false;
    const modelFailure = explainModelFailure(error);
    this.#show({ healthStatus: 'error', healthDetail: error.message, modelStage: 'error', modelFailure });
  }

  #show(change: Partial<State>): void {
    // Makes a new object, because `#state` may be the shared `STOPPED`, which has to keep its
    // values.
    this.#state = { ...this.#state, ...change };
    this.#emitStatus();
  }

  #emitStatus(): void {
    this.#lastEmit = performance.now();
    this.emit('status', this.getStatus());
  }
}
