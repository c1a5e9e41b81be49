import { existsSync, readdirSync, rmSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { debugLogger } from '../base/debugLogger.ts';
import { type DownloadError, downloadFile, isNetworkFailure } from '../base/downloadUtils.ts';
import type { ShellApp } from '../shell/contract.ts';
import { CORVENA_TRANSCRIPTION_MODEL } from './common/corvenaEndpoints.ts';
import type { ModelFailure } from './common/corvenaSidecarStatus.ts';

const ENCODER_FILE = { name: 'v3_e2e_rnnt_encoder.onnx', bytes: 885_084_534 };
const DECODER_FILES = [
  { name: 'v3_e2e_rnnt_decoder.onnx', bytes: 4_599_910 },
  { name: 'v3_e2e_rnnt_joint.onnx', bytes: 2_712_896 },
  { name: 'v3_e2e_rnnt_vocab.txt', bytes: 13_354 },
];
const MODEL_FILES = [ENCODER_FILE, ...DECODER_FILES];

/** Below the address of the model hub. */
const MODEL_HUB_PATH = '/marvelt/corvena-v3-onnx/resolve/main';
const MODEL_CACHE_REPO_DIR = 'models--marvelt--corvena-v3-onnx';

/** Lies beside the small model that ships in place of the full one. */
const SMALL_MODEL_NOTE = 'small-model.md';

const isAboutContentOf = (name: string, complaint: string) =>
  name.endsWith('.onnx')
    ? complaint.includes(name) && /protobuf/i.test(complaint)
    : complaint.startsWith('bad vocab line');

const NO_HUB = 'NO_MODEL_HUB';

/** What people can do something about; null for all else. */
export function explainModelFailure(error: DownloadError): ModelFailure | null {
  if (error.code === NO_HUB) return 'no-hub';
  if (error.code === 'ENOSPC' || error.code === 'EDQUOT') return 'disk-full';
  return isNetworkFailure(error) ? 'network' : null;
}

/** The files of the speech model: where they may lie, and how they get there. */
export class ModelFiles {
  readonly totalBytes: number;
  readonly #app: Pick<ShellApp, 'getFolder'>;
  readonly #files: typeof MODEL_FILES;
  readonly #hub: string;
  readonly #discarded = new Set<string>();

  /** Without a hub there is nothing to download from. */
  constructor(app: Pick<ShellApp, 'getFolder'>, hasOtherEncoder: boolean, hub = '') {
    this.#app = app;
    this.#files = hasOtherEncoder ? DECODER_FILES : MODEL_FILES;
    this.#hub = hub.trim().replace(/\/+$/, '');
    this.totalBytes = this.#files.reduce((total, { bytes }) => total + bytes, 0);
  }

  /** Downloads go here. */
  getModelDir(): string {
    return join(this.#app.getFolder('userData'), 'model-cache', 'corvena', CORVENA_TRANSCRIPTION_MODEL);
  }

  /** Earlier versions kept the model here. Reading it spares their users the download. */
  getHfHome(): string {
    return join(this.#app.getFolder('userData'), 'model-cache', 'huggingface');
  }

  /** The first folder that holds every file. Sizes aren't compared. */
  find(): string | undefined {
    return [...this.#legacySnapshots(), this.getModelDir(), ...this.#bundledDir()].find((folder) =>
      this.#files.every(({ name }) => existsSync(join(folder, name))),
    );
  }

  /** Fetches what is missing. `onProgress` gets the bytes that are there, files of earlier attempts included. */
  async download(onProgress: (presentBytes: number) => void): Promise<string> {
    if (!this.canDownload) {
      const message = 'No speech model found, and no model hub to download it from (VORLEN_MODEL_HUB)';
      throw Object.assign(new Error(message), { code: NO_HUB });
    }
    const folder = this.getModelDir();
    await mkdir(folder, { recursive: true });
    let completedBytes = 0;
    for (const { name, bytes } of this.#files) {
      const path = join(folder, name);
      if (!existsSync(path)) {
        debugLogger.info('Downloading Corvena model file', { file: name });
        await downloadFile(`${this.#hub}${MODEL_HUB_PATH}/${name}`, path, {
          expectedSize: bytes,
          onProgress: (received) => onProgress(Math.min(completedBytes + received, this.totalBytes)),
        });
      }
      completedBytes += bytes;
    }
    return folder;
  }

  /** Removes a file that the worker couldn't read for its content, if `download` can bring it anew. Each once. */
  discardBroken(folder: string, complaint: string): boolean {
    if (folder !== this.getModelDir() || !this.canDownload) return false;
    const broken = this.#files.find(({ name }) => isAboutContentOf(name, complaint));
    if (!broken || this.#discarded.has(broken.name)) return false;
    this.#discarded.add(broken.name);
    debugLogger.warn('Corvena model file is broken', { file: broken.name, complaint });
    rmSync(join(folder, broken.name));
    return true;
  }

  get canDownload(): boolean {
    return this.#hub !== '';
  }

  #legacySnapshots(): string[] {
    const snapshots = join(this.getHfHome(), 'hub', MODEL_CACHE_REPO_DIR, 'snapshots');
    return existsSync(snapshots) ? readdirSync(snapshots).map((name) => join(snapshots, name)) : [];
  }

  /** The installer's copy. The small model serves only those who can't have the full one. */
  #bundledDir(): string[] {
    const folder = join(this.#app.getFolder('resources'), 'corvena-model');
    return this.canDownload && existsSync(join(folder, SMALL_MODEL_NOTE)) ? [] : [folder];
  }
}
