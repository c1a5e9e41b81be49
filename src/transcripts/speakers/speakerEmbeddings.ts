import { existsSync } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { debugLogger } from '../../base/debugLogger.ts';
import { bytesOf, floatsOf } from '../../base/floatBytes.ts';
import { type OnnxWorkerClient, onnxWorkerClient } from '../../speech/onnxWorkerClient.ts';
import { readSamples, TARGET_SAMPLE_RATE } from '../../speech/wavReader.ts';

export const MIN_SEGMENT_SECONDS = 1.5;
export const MAX_EMBEDDING_SECONDS = 8;

/** What tells one voice from another, of a stretch of speech. The model runs in the speech engine's worker. */
export class SpeakerEmbeddings {
  readonly #getModelPath: () => string;
  readonly #worker: Pick<OnnxWorkerClient, 'request'>;
  #loading?: Promise<unknown>;

  constructor(getModelPath: () => string, worker: Pick<OnnxWorkerClient, 'request'> = onnxWorkerClient) {
    this.#getModelPath = getModelPath;
    this.#worker = worker;
  }

  isAvailable = (): boolean => existsSync(this.#getModelPath());

  /** Of samples at 16 kHz; nothing when they are too few. Of long speech the end counts. */
  async extractEmbeddingFromSamples(samples: Float32Array): Promise<Float32Array | null> {
    if (samples.length < MIN_SEGMENT_SECONDS * TARGET_SAMPLE_RATE) return null;
    return this.#embed(samples.subarray(-MAX_EMBEDDING_SECONDS * TARGET_SAMPLE_RATE));
  }

  /** Of a stretch of a 16-bit WAV file, in seconds. */
  async extractEmbedding(path: string, start: number, end: number): Promise<Float32Array | null> {
    if (end - start < MIN_SEGMENT_SECONDS) return null;
    const file = await open(path);
    try {
      const { rate, dataStart } = await readHeader(file);
      const first = Math.floor(Math.max(start, end - MAX_EMBEDDING_SECONDS) * rate);
      const bytes = Buffer.alloc((Math.floor(end * rate) - first) * 2);
      await file.read(bytes, 0, bytes.length, dataStart + first * 2);
      return await this.#embed(readSamples(bytes));
    } finally {
      await file.close();
    }
  }

  async #embed(samples: Float32Array): Promise<Float32Array | null> {
    this.#loading ??= this.#load().catch((error) => {
      this.#loading = undefined;
      throw error;
    });
    await this.#loading;
    const { embeddingBuffer } = await this.#worker.request('speaker.extract', {
      samplesBuffer: bytesOf(samples),
    });
    return embeddingBuffer ? floatsOf(embeddingBuffer) : null;
  }

  async #load(): Promise<void> {
    const modelPath = this.#getModelPath();
    if (!existsSync(modelPath)) throw new Error(`Speaker embedding model not found at ${modelPath}`);
    debugLogger.debug('speaker-embeddings loading model', { modelPath }, 'speaker');
    await this.#worker.request('speaker.load', { modelPath });
    debugLogger.debug('speaker-embeddings model loaded', undefined, 'speaker');
  }
}

/** Reads only what stands before the samples: the recording of a long meeting is larger than the memory it may take. */
async function readHeader(file: FileHandle): Promise<{ rate: number; dataStart: number }> {
  let rate = TARGET_SAMPLE_RATE;
  const chunk = Buffer.alloc(16);
  for (let start = 12; ; ) {
    const { bytesRead } = await file.read(chunk, 0, chunk.length, start);
    if (bytesRead <= 8) return { rate, dataStart: 44 };
    const name = chunk.toString('latin1', 0, 4);
    if (name === 'data') return { rate, dataStart: start + 8 };
    if (name === 'fmt ') rate = chunk.readUInt32LE(12);
    start += 8 + chunk.readUInt32LE(4);
  }
}
