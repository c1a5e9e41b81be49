/*
 * Runs the diarization program as a child process on a WAV and turns what it prints into stretches
 * of voices; it also makes that WAV from the raw recording. Runs take turns, and the current child
 * is kept in `#running` and the pid file until its run is over. A child that fails or is stopped
 * for taking too long gives an empty list, whereas a failed conversion throws.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createReadStream, createWriteStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { debugLogger } from '../../base/debugLogger.ts';
import { inTurn } from '../../base/inTurn.ts';
import { gracefulStopProcess } from '../../base/processUtils.ts';
import type { SidecarPidFile } from '../../base/sidecarPidFile.ts';
import { wavHeader } from '../../speech/common/wavHeader.ts';
import { downsample24kTo16k } from '../audioUtils.ts';
import { type DiarizedStretch, parseDiarization } from './diarization.ts';
import type { DiarizationModels } from './diarizationModels.ts';

/**
 * Five minutes for one run. Waiting for a turn doesn't count, as the timer starts after the child
 * does.
 */
const DIARIZATION_TIMEOUT_MS = 300_000;
const PROGRAM = join(import.meta.dirname, 'diarize.ts');
/** Of samples in threes: they become two. */
const READ_AT_ONCE = 6 * 65_536;

/** Tells the voices of a whole recording apart, in a program beside us. */
export class DiarizationManager {
  readonly #models: DiarizationModels;
  readonly #pidFile: SidecarPidFile;
  readonly #program: string;
  readonly #inTurn = inTurn();
  #running?: ChildProcess;
  #isShutDown = false;

  constructor(models: DiarizationModels, pidFile: SidecarPidFile, program = PROGRAM) {
    this.#models = models;
    this.#pidFile = pidFile;
    this.#program = program;
  }

  /** One recording at a time. Nothing when it can't be done; the log knows why. -1 speakers are as many as there are. */
  diarize = (wavPath: string, options = {}): Promise<DiarizedStretch[]> =>
    this.#inTurn(() => this.#run(wavPath, options));

  async #run(wavPath: string, { numSpeakers = -1, threshold = 0.55 }): Promise<DiarizedStretch[]> {
    // Looked at when the turn comes, not when the recording is queued, since a shutdown may fall
    // in between.
    if (this.#isShutDown) return [];
    if (!this.#models.isModelDownloaded()) {
      debugLogger.warn('Diarization models not downloaded');
      return [];
    }
    debugLogger.info('Starting diarization', { numSpeakers, threshold });
    // Outside Windows a detached child leads its own process group, so an interrupt from our
    // terminal doesn't reach it and `shutdown` has to stop it.
    const child = spawn(
      process.execPath,
      [
        this.#program,
        `--segmentation.pyannote-model=${this.#models.getPath('segmentation')}`,
        `--embedding.model=${this.#models.getPath('embedding')}`,
        `--clustering.num-clusters=${numSpeakers}`,
        `--clustering.cluster-threshold=${threshold}`,
        '--min-duration-on=0.2',
        '--min-duration-off=0.5',
        wavPath,
      ],
      { stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true, detached: process.platform !== 'win32' },
    );
    this.#running = child;
    this.#pidFile.write('diarization', child.pid);
    const limit = setTimeout(() => {
      debugLogger.warn('Diarization timed out', { timeoutMs: DIARIZATION_TIMEOUT_MS });
      void gracefulStopProcess(child);
    }, DIARIZATION_TIMEOUT_MS);
    try {
      // Both pipes are read while waiting, because a child whose output fills an unread pipe would
      // hang. `once` rejects if the child emits an error, for example when it can't be started.
      const [output, complaint, [code]] = await Promise.all([
        text(child.stdout),
        text(child.stderr),
        once(child, 'close'),
      ]);
      // A child ended by a signal has the code null, so that counts as a failure too.
      if (code !== 0) {
        const details = { code, stderr: complaint.slice(-500).trim() };
        debugLogger.warn('Diarization process exited with error', details);
        return [];
      }
      const stretches = parseDiarization(output);
      debugLogger.info('Diarization complete', { segmentCount: stretches.length });
      return stretches;
    } catch (error) {
      debugLogger.warn('Diarization process error', { error: (error as Error).message });
      return [];
    } finally {
      clearTimeout(limit);
      this.#running = undefined;
      this.#pidFile.clear('diarization');
    }
  }

  /** From what the meeting recorded to what the program reads, beside it. */
  async convertRawPcmToWav(rawPath: string): Promise<string> {
    const { size } = await stat(rawPath);
    if (size === 0) throw new Error('Raw PCM file is empty');
    // With any other ending the path would stay the same, and the `wx` below would refuse to write
    // over the recording.
    const wavPath = rawPath.replace(/\.pcm$/, '.wav');
    // The header goes out first, so the length must be known beforehand. Samples take 2 bytes, and
    // three at 24 kHz become two at 16 kHz: 48,000 bytes are 24,000 samples, which become 16,000,
    // and the header announces 32,000 bytes.
    const samples = Math.floor(Math.floor(size / 2) / 1.5);
    await pipeline(
      createReadStream(rawPath, { highWaterMark: READ_AT_ONCE }),
      async function* (chunks: AsyncIterable<Buffer>) {
        yield wavHeader(samples * 2);
        // Each chunk is converted by itself with nothing carried over to the next, so chunks
        // should hold whole triples: 6 bytes in, 4 out.
        for await (const chunk of chunks) yield downsample24kTo16k(chunk);
      },
      createWriteStream(wavPath, { flags: 'wx', mode: 0o600 }),
    );
    return wavPath;
  }

  /**
   * This is final: the flag is never reset, so later calls of `diarize` give an empty list.
   */
  async shutdown(): Promise<void> {
    this.#isShutDown = true; // another recording may wait for its turn
    if (this.#running) await gracefulStopProcess(this.#running);
  }
}
