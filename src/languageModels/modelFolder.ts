import { statSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { getCacheRoot } from '../base/modelDirUtils.ts';
import { MODEL_CONSTRAINTS } from './common/limits.ts';
import { type LocalProviderData, type ModelDefinition, modelCatalogue } from './common/modelCatalogue.ts';
import { ModelError, ModelNotFoundError } from './modelError.ts';

/** No model is smaller. */
export const { MIN_FILE_SIZE } = MODEL_CONSTRAINTS;

/** Where downloaded language models lie. */
export class ModelFolder {
  readonly modelsDir: string;
  protected readonly providers: LocalProviderData[];

  constructor(modelsDir = join(getCacheRoot(), 'models'), providers = modelCatalogue.localProviders) {
    this.modelsDir = modelsDir;
    this.providers = providers;
  }

  findModelById(modelId: string): { model: ModelDefinition; provider: LocalProviderData } | undefined {
    for (const provider of this.providers) {
      const model = provider.models.find(({ id }) => id === modelId);
      if (model) return { model, provider };
    }
    return undefined;
  }

  /** Fails where there is no such model. */
  getModel(modelId: string) {
    const found = this.findModelById(modelId);
    if (!found) throw new ModelNotFoundError(modelId);
    return found;
  }

  pathOf({ fileName }: ModelDefinition): string {
    return join(this.modelsDir, fileName);
  }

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

  async deleteAllModels(): Promise<void> {
    try {
      await rm(this.modelsDir, { recursive: true, force: true });
    } catch (reason) {
      const error = (reason as Error).message;
      throw new ModelError(`Failed to delete models directory: ${error}`, 'DELETE_ALL_ERROR', { error });
    } finally {
      await mkdir(this.modelsDir, { recursive: true });
    }
  }
}
