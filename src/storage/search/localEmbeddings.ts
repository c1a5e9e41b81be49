import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { debugLogger } from '../../base/debugLogger.ts';
import { downloadFile } from '../../base/downloadUtils.ts';
import { floatsOf } from '../../base/floatBytes.ts';
import { resourcesFolder } from '../../base/folders.ts';
import { getModelsDirForService } from '../../base/modelDirUtils.ts';
import { type OnnxWorkerClient, onnxWorkerClient } from '../../speech/onnxWorkerClient.ts';

const MODEL = 'all-MiniLM-L6-v2';

/** Its files, and where the model hub has them. */
const FILES = {
  'model.onnx': `sentence-transformers/${MODEL}/resolve/main/onnx/model.onnx`,
  'tokenizer.json': `sentence-transformers/${MODEL}/resolve/main/tokenizer.json`,
};

const isComplete = (folder: string) => Object.keys(FILES).every((file) => existsSync(join(folder, file)));

interface Places {
  /** Ships with the application. */
  bundled?: string;
  downloads?: string;
  /** Without a hub there is nothing to download from. */
  hub?: string;
}

/** Turns texts into vectors; those of like meaning point the same way. The model understands English only. */
export class LocalEmbeddings {
  readonly #modelDir: string;
  readonly #hub: string | undefined;
  readonly #worker: Pick<OnnxWorkerClient, 'request'>;
  #loading?: Promise<unknown>;

  constructor(
    {
      bundled = join(resourcesFolder, 'bin', MODEL),
      downloads = join(getModelsDirForService('embedding'), MODEL),
      hub = process.env.VORLEN_MODEL_HUB,
    }: Places = {},
    worker: Pick<OnnxWorkerClient, 'request'> = onnxWorkerClient,
  ) {
    this.#modelDir = isComplete(bundled) ? bundled : downloads;
    this.#hub = hub?.trim().replace(/\/+$/, '');
    this.#worker = worker;
  }

  isAvailable = (): boolean => isComplete(this.#modelDir);

  /** Fetches what is missing. */
  async downloadModel(): Promise<void> {
    if (this.isAvailable()) return;
    if (!this.#hub) throw new Error('Embedding model not found, and no model hub to download it from');
    await mkdir(this.#modelDir, { recursive: true });
    for (const [file, path] of Object.entries(FILES)) {
      const destination = join(this.#modelDir, file);
      if (!existsSync(destination)) await downloadFile(`${this.#hub}/${path}`, destination);
    }
    debugLogger.info('local-embeddings model downloaded', { modelDir: this.#modelDir });
  }

  /** One after the other, which leaves the processors to a dictation. */
  async embedTexts(texts: string[]): Promise<Float32Array[]> {
    const vectors: Float32Array[] = [];
    for (const text of texts) vectors.push(await this.embedText(text));
    return vectors;
  }

  async embedText(text: string): Promise<Float32Array> {
    await this.#load();
    try {
      return await this.#embed(text);
    } catch (error) {
      if ((error as Error).message !== 'text session not loaded') throw error;
      this.#loading = undefined; // another worker has taken the place of the one that held the model
      await this.#load();
      return this.#embed(text);
    }
  }

  async #embed(text: string): Promise<Float32Array> {
    return floatsOf((await this.#worker.request('text.embed', { text })).embeddingBuffer);
  }

  /** After a failure the next text tries again. */
  #load(): Promise<unknown> {
    if (!this.#loading && !this.isAvailable()) throw new Error('Embedding model not found.');
    this.#loading ??= this.#worker.request('text.load', { modelDir: this.#modelDir }).catch((error) => {
      this.#loading = undefined;
      throw error;
    });
    return this.#loading;
  }
}
