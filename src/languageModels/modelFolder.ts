/*
 * Maps catalogue entries to files in one folder and fetches, checks and deletes those files. A
 * model id leads to its catalogue entry, the entry to a path, and the size of the file at that
 * path decides whether the model counts as present. Nothing about presence is remembered, so each
 * question looks at the disk again. Fetching is left to subclasses, which call fetchFile with
 * their own complaint and abort signal.
 */
import { statSync } from 'node:fs';
import { mkdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { downloadFile } from '../base/downloadUtils.ts';
import { getCacheRoot } from '../base/modelDirUtils.ts';
import { MODEL_CONSTRAINTS } from './common/limits.ts';
import {
  getDownloadUrl,
  type LocalProviderData,
  type ModelDefinition,
  modelCatalogue,
} from './common/modelCatalogue.ts';
import { ModelError, ModelNotFoundError } from './modelError.ts';

const { MIN_FILE_SIZE } = MODEL_CONSTRAINTS;

export interface FoundModel {
  model: ModelDefinition;
  provider: LocalProviderData;
}

/** The progress is in percent, and 0 while nobody knows the total. */
export type OnModelProgress = (progress: number, downloadedBytes: number, totalBytes: number) => void;

/** Where downloaded language models lie. */
export class ModelFolder {
  readonly modelsDir: string;
  protected readonly providers: LocalProviderData[];

  constructor(modelsDir = join(getCacheRoot(), 'models'), providers = modelCatalogue.localProviders) {
    this.modelsDir = modelsDir;
    this.providers = providers;
  }

  findModelById(modelId: string): FoundModel | undefined {
    // The first provider that lists the id wins, should two of them use the same one.
    for (const provider of this.providers) {
      const model = provider.models.find(({ id }) => id === modelId);
      if (model) return { model, provider };
    }
    return undefined;
  }

  /** Fails where there is no such model. */
  getModel(modelId: string): FoundModel {
    const found = this.findModelById(modelId);
    if (!found) throw new ModelNotFoundError(modelId);
    return found;
  }

  pathOf({ fileName }: ModelDefinition): string {
    return join(this.modelsDir, fileName);
  }

  /**
   * A missing file makes statSync throw, which here means absent, not an error.
   */
  isPresent(model: ModelDefinition): boolean {
    try {
      return statSync(this.pathOf(model)).size > MIN_FILE_SIZE;
    } catch {
      return false;
    }
  }

  async isModelDownloaded(modelId: string): Promise<boolean> {
    const found = this.findModelById(modelId);
    return found !== undefined && this.isPresent(found.model);
  }

  /** Gives the path of the model's file. One that is too small to be a model goes again, with the complaint. */
  protected async fetchFile(
    { model, provider }: FoundModel,
    complaint: string,
    onProgress?: OnModelProgress,
    signal?: AbortSignal,
  ): Promise<string> {
    const path = await downloadFile(getDownloadUrl(provider, model), this.pathOf(model), {
      signal,
      // A total of 0 gives 0 and not NaN from 0 / 0; 1,500,000 of 3,000,000 bytes gives 50.
      onProgress: (downloaded, total) => onProgress?.(total && (downloaded / total) * 100, downloaded, total),
    });
    const { size } = await stat(path);
    if (size >= MIN_FILE_SIZE) return path;
    // Removed before the error is thrown, so that no stunted file stays under the model's name.
    await rm(path, { force: true });
    throw new ModelError(complaint, 'DOWNLOAD_CORRUPTED', { size, minSize: MIN_FILE_SIZE });
  }

  async deleteAllModels(): Promise<void> {
    try {
      await rm(this.modelsDir, { recursive: true, force: true });
    } catch (reason) {
      const error = (reason as Error).message;
      throw new ModelError(`Failed to delete models directory: ${error}`, 'DELETE_ALL_ERROR', { error });
    } finally {
      // The folder is there again afterwards, even where deleting failed halfway.
      await mkdir(this.modelsDir, { recursive: true });
    }
  }
}
