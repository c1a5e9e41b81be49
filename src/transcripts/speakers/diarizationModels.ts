/*
 * Finds the models for telling voices apart, in the bundled folder or the models folder, and
 * downloads missing ones into the latter. Callers of `downloadModels` share one download, held in
 * `#download`, whose steps run in `#fetch`: disk space, the segmentation archive, the embedding
 * model, then the VAD model. Cancelling only raises the signal; the entry stays until the work has
 * wound down, and a later caller waits for that. A failed VAD download is logged and passed over,
 * while a failure of the other two rejects.
 */
import { existsSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { debugLogger } from '../../base/debugLogger.ts';
import {
  checkDiskSpace,
  createDownloadSignal,
  type DownloadError,
  describeLackOfSpace,
  downloadFile,
} from '../../base/downloadUtils.ts';
import { extractArchive } from '../../base/extractArchive.ts';
import { resourcesFolder } from '../../base/folders.ts';
import { getModelsDirForService } from '../../base/modelDirUtils.ts';
import type { DiarizationDownloadProgress } from '../common/diarizationChannels.ts';

const RELEASES = 'https://github.com/k2-fsa/sherpa-onnx/releases/download';
/**
 * Names the archive and also the folder that it unpacks to, which `deleteModels` removes whole.
 */
const SEGMENTATION = 'sherpa-onnx-pyannote-segmentation-3-0';
/**
 * Relative to the bundled folder as well as to the models folder. For the embedding and VAD models
 * it is also the file name in the download address.
 */
const FILES = {
  segmentation: join(SEGMENTATION, 'model.onnx'),
  embedding: '3dspeaker_speech_campplus_sv_en_voxceleb_16k.onnx',
  vad: 'silero_vad.onnx',
};
/** As their releases are called. */
const TAGS = {
  segmentation: 'speaker-segmentation-models',
  embedding: 'speaker-recongition-models',
  vad: 'asr-models',
};
const NEEDED_BYTES = { all: 37_000_000, vad: 2_000_000 };
const SPACE_FACTOR = 2.5;

type Role = keyof typeof FILES;
type Report = (progress: DiarizationDownloadProgress) => void;

/** The models that tell voices apart: where they lie, and how they get there. */
export class DiarizationModels {
  readonly #folder: string;
  readonly #bundled: string;
  readonly #releases: string;
  /**
   * The download under way, if there is one. `ended` settles for everyone who waits for it, and
   * the field is cleared at that point.
   */
  #download?: { signal: AbortSignal; abort: () => void; ended: Promise<{ success: true; path: string }> };

  constructor({
    folder = getModelsDirForService('diarization'),
    bundled = join(resourcesFolder, 'bin', 'diarization-models'),
    releases = RELEASES,
  } = {}) {
    this.#folder = folder;
    this.#bundled = bundled;
    this.#releases = releases;
  }

  /** Where it lies, or would lie. */
  getPath(role: Role): string {
    // A bundled copy goes first. The disk is asked at each call, so a finished download or a
    // deletion shows at once.
    const bundled = join(this.#bundled, FILES[role]);
    return existsSync(bundled) ? bundled : join(this.#folder, FILES[role]);
  }

  /**
   * Tells only that the file exists; its contents are not looked at.
   */
  has = (role: Role): boolean => existsSync(this.getPath(role));

  /** What is needed after a meeting. */
  isModelDownloaded = (): boolean => this.has('segmentation') && this.has('embedding');

  /** Fetches what is missing. Whoever asks while it does waits for the same. */
  async downloadModels(report: Report = () => {}): Promise<{ success: true; path: string }> {
    // A loop, because by the time the wait is over another caller may have started a download and
    // had it cancelled. The error is dropped here, as it belongs to those who waited for the
    // cancelled one.
    while (this.#download?.signal.aborted) await this.#download.ended.catch(() => {}); // it still has the files
    // Nothing is awaited between this check and the assignment below, so two callers can't both
    // start. Whoever joins later gets the result, but their `report` is not called.
    if (!this.#download) {
      const { signal, abort } = createDownloadSignal();
      const ended = this.#fetch(report, signal).finally(() => {
        this.#download = undefined;
      });
      this.#download = { signal, abort, ended };
    }
    return this.#download.ended;
  }

  /** So that they are there when the first meeting ends. */
  downloadInBackground(): void {
    // The rejection has to be caught here, since nobody waits for this promise.
    this.downloadModels().catch((error: Error) =>
      debugLogger.debug('Diarization model auto-download error (non-fatal)', { error: error.message }),
    );
  }

  cancelDownload() {
    if (!this.#download) return { success: false as const, error: 'No active download to cancel' };
    // Returns without waiting for the download to stop; those who wait for it get the rejection.
    this.#download.abort();
    return { success: true as const, message: 'Download cancelled' };
  }

  /** Those that ship with the application stay. */
  async deleteModels(): Promise<{ success: true }> {
    for (const name of [SEGMENTATION, FILES.embedding, FILES.vad]) {
      // With `force` a missing file is no error, so deleting twice does no harm.
      await rm(join(this.#folder, name), { recursive: true, force: true });
    }
    debugLogger.info('Diarization models deleted', { modelsDir: this.#folder });
    return { success: true };
  }

  async #fetch(report: Report, signal: AbortSignal) {
    const done = { success: true as const, path: this.#folder };
    await mkdir(this.#folder, { recursive: true });
    // Returns without a single report, not even `complete`.
    if (this.isModelDownloaded() && this.has('vad')) return done;
    await this.#checkSpace();
    try {
      if (!existsSync(join(this.#folder, FILES.segmentation))) await this.#fetchSegmentation(report, signal);
      if (!existsSync(join(this.#folder, FILES.embedding))) {
        await this.#fetchFile('embedding', FILES.embedding, report, signal);
      }
      if (!this.has('vad')) await this.#fetchVad(report, signal);
    } catch (error) {
      const { message, isAbort } = error as DownloadError;
      // A cancelled download is not reported as an error; callers know it by this message. Other
      // errors are both reported and thrown.
      if (isAbort) throw new Error('Download interrupted by user');
      report({ type: 'error', error: message });
      throw error;
    }
    // Also reached when the VAD model could not be fetched.
    report({ type: 'complete', percentage: 100 });
    debugLogger.info('Diarization models downloaded', { modelsDir: this.#folder });
    return done;
  }

  async #checkSpace(): Promise<void> {
    // With nothing there yet this asks for 37,000,000 × 2.5 = 92,500,000 bytes; once the two
    // needed models exist, 5,000,000 are enough.
    const required = (this.isModelDownloaded() ? NEEDED_BYTES.vad : NEEDED_BYTES.all) * SPACE_FACTOR;
    const { ok, availableBytes } = await checkDiskSpace(this.#folder, required);
    if (!ok) throw new Error(describeLackOfSpace(required, availableBytes));
  }

  async #fetchSegmentation(report: Report, signal: AbortSignal): Promise<void> {
    const archive = await this.#fetchFile('segmentation', `${SEGMENTATION}.tar.bz2`, report, signal);
    report({ type: 'progress', stage: 'extracting', percentage: 100 });
    // The archive goes whether or not unpacking worked, so a failed attempt doesn't leave it
    // behind.
    await extractArchive(archive, this.#folder).finally(() => rm(archive, { force: true }));
    // Unpacking without an error doesn't prove that the model lies at the expected path.
    if (!existsSync(join(this.#folder, FILES.segmentation))) {
      throw new Error('Segmentation model extraction failed: model.onnx not found');
    }
  }

  /** Only for voices that are told apart live: the rest goes on without it. */
  async #fetchVad(report: Report, signal: AbortSignal): Promise<void> {
    try {
      await this.#fetchFile('vad', FILES.vad, report, signal);
    } catch (error) {
      const { message, isAbort } = error as DownloadError;
      // Has to be passed on: swallowed here, a cancelled download would end as `complete`.
      if (isAbort) throw error;
      const details = { error: message, modelsDir: this.#folder };
      debugLogger.warn('Silero VAD model download failed', details);
    }
  }

  #fetchFile(stage: Role, name: string, report: Report, signal: AbortSignal): Promise<string> {
    // The tag is part of the address, so its spelling in `TAGS` must stay as it is. The embedding
    // model, for example, is asked for under `speaker-recongition-models/`.
    return downloadFile(`${this.#releases}/${TAGS[stage]}/${name}`, join(this.#folder, name), {
      signal,
      onProgress: (downloaded_bytes, total_bytes) => {
        // A total of 0 or none is passed through as it is, which avoids dividing by it. 18,500,000
        // of 37,000,000 bytes give 50.
        const percentage = total_bytes && Math.round((downloaded_bytes * 100) / total_bytes);
        report({ type: 'progress', stage, downloaded_bytes, total_bytes, percentage });
      },
    });
  }
}
