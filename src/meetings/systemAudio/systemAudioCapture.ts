import type { ShellWindow } from '../../shell/contract.ts';
import { oncePageEnds } from '../../windows/oncePageEnds.ts';
import { type CaptureOptions, type CaptureRun, type CaptureStatus, runCapture } from './runCapture.ts';

/** Who wants to hear what the machine plays. */
export interface SystemAudioListener {
  /** The capture ends with its page. */
  asker: ShellWindow;
  /** Gets signed 16-bit mono samples at 24 kHz, in pieces of any length: one may end in the middle of a sample. */
  onChunk(samples: Uint8Array): void;
  /** Hears what goes wrong after the start; the capture may go on. */
  onError?(error: Error): void;
  onWarning?(warning: CaptureStatus): void;
}

interface Source extends Pick<CaptureOptions, 'name' | 'startLimitMs' | 'lateMessage' | 'env'> {
  /** Gives the command when all is ready for it; fails where there is nothing to be heard. */
  prepare(): Promise<string[]>;
  onStatus(status: CaptureStatus): void;
}

/** One capture at a time, for one listener: who starts another takes over the one that runs. */
export class SystemAudioCapture {
  readonly #source: Source;
  #run: CaptureRun | undefined;
  #listener: SystemAudioListener | undefined;
  #stopWatchingPage = () => {};

  constructor(source: Source) {
    this.#source = source;
  }

  get isCapturing(): boolean {
    return this.#run?.state === 'capturing';
  }

  /** Fulfilled when it hears something, even if that is silence. */
  async start(listener: SystemAudioListener): Promise<void> {
    this.#forgetListener();
    this.#listener = listener;
    this.#stopWatchingPage = oncePageEnds(listener.asker, () => void this.stop());
    try {
      const command = await this.#source.prepare();
      while (this.#run?.state === 'stopping') await this.#run.ended;
      if (!this.#listener) throw new Error(`${this.#source.name} was stopped before it started.`);
      this.#run ??= this.#open(command);
      await this.#run.started;
    } catch (error) {
      if (this.#listener === listener) this.#forgetListener();
      throw error;
    }
  }

  async stop(): Promise<void> {
    this.#forgetListener();
    await this.#run?.stop();
  }

  #open(command: string[]): CaptureRun {
    const run = runCapture(command, {
      ...this.#source,
      onChunk: (samples) => this.#listener?.onChunk(samples),
      onError: (error) => this.#listener?.onError?.(error),
      onStatus: (status) => {
        this.#source.onStatus(status);
        if (status.type === 'warning') this.#listener?.onWarning?.(status);
      },
    });
    void run.ended.then(() => {
      this.#run = undefined;
      if (run.state !== 'stopping') this.#forgetListener(); // the next one may be waiting
    });
    return run;
  }

  #forgetListener(): void {
    this.#stopWatchingPage();
    this.#stopWatchingPage = () => {};
    this.#listener = undefined;
  }
}
