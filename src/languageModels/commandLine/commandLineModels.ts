/*
 * Answers a question by starting a llama.cpp program for it, and lists, downloads and deletes the
 * model files such a run needs. `runInference` finds the program, checks that the model's file is
 * there, merges the settings, starts the process and lets `parseLlamaCppOutput` take out what
 * isn't the answer. It doesn't fetch a missing model, so `downloadModel` has to come first. Two
 * things are remembered between calls: the running downloads, by model id, and the program once it
 * was found.
 */
import { type ExecFileException, execFile } from 'node:child_process';
import { mkdir, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { findOnPath, isExecutable } from '../../base/processUtils.ts';
import { formatPrompt } from '../common/modelCatalogue.ts';
import { ModelError } from '../modelError.ts';
import { ModelFolder, type OnModelProgress } from '../modelFolder.ts';
import { programFile } from '../server/llamaPrograms.ts';
import type { CommandLineInstaller } from './commandLineInstaller.ts';
import { type InferenceConfig, InferenceConfigManager } from './inferenceConfig.ts';
import { parseLlamaCppOutput } from './parseLlamaCppOutput.ts';

/** An answer is far shorter; a program that prints more has lost its way. */
const MOST_OUTPUT = 1_000_000;

/**
 * In newer versions the one that answers a single question has a name of its own, and `llama-cli` talks without end.
 * It would also read a text's `\n` as the end of a line.
 */
const PROGRAMS = [
  { name: 'llama-completion', args: ['-no-cnv', '--no-escape'] },
  { name: 'llama-cli', args: [] },
];

const USUAL_FOLDERS = ['/usr/local/bin', '/opt/homebrew/bin', join(homedir(), '.local/bin')];

export interface DownloadProgress {
  modelId: string;
  /** In percent. */
  progress: number;
  downloadedSize: number;
  totalSize: number;
}

/** Language models that a program of llama.cpp runs anew for each question. */
export class CommandLineModels extends ModelFolder {
  readonly config = new InferenceConfigManager();
  readonly #installer: CommandLineInstaller;
  /**
   * An entry exists only while its download runs, so its mere presence marks a model as
   * downloading.
   */
  readonly #downloads = new Map<string, DownloadProgress>();
  #program?: { path: string; args: string[] };

  constructor(installer: CommandLineInstaller, ...folder: ConstructorParameters<typeof ModelFolder>) {
    super(...folder);
    this.#installer = installer;
  }

  getModelsWithStatus() {
    return this.providers.flatMap(({ id: providerId, models }) =>
      models.map((model) => ({
        ...model,
        providerId,
        isDownloaded: this.isPresent(model),
        downloadProgress: this.getDownloadProgress(model.id)?.progress ?? 0,
        isDownloading: this.#downloads.has(model.id),
      })),
    );
  }

  getDownloadProgress(modelId: string): DownloadProgress | undefined {
    return this.#downloads.get(modelId);
  }

  async downloadModel(modelId: string, onProgress?: OnModelProgress): Promise<string> {
    if (this.#downloads.has(modelId)) {
      throw new ModelError('Download already in progress', 'DOWNLOAD_IN_PROGRESS', { modelId });
    }
    const found = this.getModel(modelId);
    if (this.isPresent(found.model)) return this.pathOf(found.model);
    // No `await` lies between the check for a running download and this entry, so two calls for
    // one model can't both get past that check.
    this.#downloads.set(modelId, { modelId, progress: 0, downloadedSize: 0, totalSize: 0 });
    try {
      await mkdir(this.modelsDir, { recursive: true });
      const complaint = 'Downloaded file appears to be corrupted';
      return await this.fetchFile(found, complaint, (progress, downloadedSize, totalSize) => {
        this.#downloads.set(modelId, { modelId, progress, downloadedSize, totalSize });
        onProgress?.(progress, downloadedSize, totalSize);
      });
    } finally {
      // Also after a failure; a leftover entry would have every later try refused as already in
      // progress.
      this.#downloads.delete(modelId);
    }
  }

  async deleteModel(modelId: string): Promise<void> {
    const found = this.findModelById(modelId);
    // An unknown id is no failure, and neither is a file that is already gone, thanks to `force`
    // below.
    if (!found) return;
    try {
      await rm(this.pathOf(found.model), { force: true });
    } catch (reason) {
      const error = (reason as Error).message;
      throw new ModelError('Failed to delete model', 'DELETE_ERROR', { modelId, error });
    }
  }

  async ensureLlamaCpp(): Promise<true> {
    this.#findProgram();
    return true;
  }

  async runInference(
    modelId: string,
    prompt: string,
    options: Partial<InferenceConfig> = {},
  ): Promise<string> {
    // Comes before the check of the model, so where both are missing the complaint is about the
    // program.
    const { path, args } = this.#findProgram();
    const { model, provider } = this.getModel(modelId);
    if (!this.isPresent(model)) {
      throw new ModelError(`Model ${modelId} is not downloaded`, 'MODEL_NOT_DOWNLOADED');
    }
    // The options win over the stored settings, but for this run only: `{ maxTokens: 64 }` passes
    // `-n 64` instead of the initial 512, and the next run without options has 512 again.
    const config = { ...this.config.getConfig(), ...options };
    const settings = {
      '-m': this.pathOf(model),
      '-p': formatPrompt(provider, prompt, ''),
      '-n': config.maxTokens,
      '--temp': config.temperature,
      '--top-k': config.topK,
      '--top-p': config.topP,
      '--repeat-penalty': config.repeatPenalty,
      '--ctx-size': config.contextSize,
    };
    // `flat` turns a pair such as `['-n', 512]` into a flag followed by its value. No shell reads
    // these arguments, so the prompt needs no quoting.
    const all = [...args, ...Object.entries(settings).flat(), '--no-display-prompt', '-t', config.threads];
    try {
      const { stdout } = await promisify(execFile)(path, all.map(String), {
        timeout: config.timeout,
        killSignal: 'SIGKILL',
        maxBuffer: MOST_OUTPUT,
        windowsHide: true,
      });
      return parseLlamaCppOutput(stdout);
    } catch (reason) {
      const { killed, code, stderr, message } = reason as ExecFileException;
      // A run that exceeds its time is killed by a signal and has no exit code. Output beyond
      // `MOST_OUTPUT` comes with a string as its code, so it isn't taken for a timeout.
      if (killed && !code) throw new ModelError('Inference timeout', 'INFERENCE_TIMEOUT');
      // The message of a program that ran holds its arguments, and so the person's text.
      const why = typeof code === 'string' ? message : stderr || `the program ended with code ${code}`;
      throw new ModelError(`Inference failed: ${why}`, 'INFERENCE_ERROR');
    }
  }

  #findProgram() {
    // A miss isn't kept: `??=` searches again at the next call, so a program installed in the
    // meantime is found.
    this.#program ??= this.#search();
    if (this.#program) return this.#program;
    throw new ModelError(
      'llama.cpp not found. Please install it from the Local AI Models settings.',
      'LLAMA_CPP_NOT_FOUND',
    );
  }

  #search() {
    const places = [
      this.#installer.pathOf,
      (name: string) => findOnPath(programFile(name)),
      ...USUAL_FOLDERS.map((folder) => (name: string) => join(folder, name)),
    ];
    // The place outranks the name: a `llama-cli` from the installer is taken before a
    // `llama-completion` on the path. The arguments are returned with the path because they differ
    // between the two programs.
    for (const pathIn of places) {
      for (const { name, args } of PROGRAMS) {
        const path = pathIn(name);
        if (path && isExecutable(path)) return { path, args };
      }
    }
    return undefined;
  }
}
