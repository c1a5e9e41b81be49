import { getSettings } from '../../settings/ui/settingsStore.ts';
import type { MeterReading } from './audioLevel.ts';
import { type Capture, startCapture } from './capture.ts';
import { findBuiltInMicrophone, Microphone } from './microphone.ts';
import { type DictationResult, processAudio } from './processAudio.ts';
import { type RecordingError, toMicrophoneError } from './recordingErrors.ts';

/** Whom a dictation belongs to. Each has its own, so an answer that comes late disturbs no other. */
export interface DictationOwner {
  onTranscriptionComplete(result: DictationResult): void;
  onCancelled(): void;
}

export interface RecorderState {
  isRecording: boolean;
  isProcessing: boolean;
}

export interface RecorderCallbacks {
  onStateChange(state: RecorderState): void;
  onAudioLevel(reading: MeterReading): void;
  /** The microphone could not be opened. */
  onError(error: RecordingError): void;
}

type Stage =
  | { kind: 'idle' }
  | { kind: 'starting'; isStopWanted: boolean }
  | { kind: 'recording'; capture: Capture; owner: DictationOwner }
  | { kind: 'processing'; owner: DictationOwner };

const idle: Stage = { kind: 'idle' };

/** Records one dictation at a time and turns it into text. */
export class AudioManager {
  readonly #callbacks: RecorderCallbacks;
  readonly #microphone = new Microphone();
  #stage: Stage = idle;

  constructor(callbacks: RecorderCallbacks) {
    this.#callbacks = callbacks;
    // The first look at the devices takes 100 ms, in which somebody might already speak.
    void findBuiltInMicrophone();
  }

  getState(): RecorderState {
    return { isRecording: this.#stage.kind === 'recording', isProcessing: this.#stage.kind === 'processing' };
  }

  /** Answers whether a recording has begun; its owner is made at that moment. */
  async startRecording(makeOwner: () => DictationOwner): Promise<boolean> {
    if (this.#stage.kind !== 'idle') return false;
    const start = { kind: 'starting' as const, isStopWanted: false };
    this.#stage = start;
    try {
      const microphone = await this.#microphone.open(getSettings(), () => !start.isStopWanted);
      if (!microphone) return false;
      const capture = await startCapture(microphone, this.#callbacks.onAudioLevel);
      if (start.isStopWanted) {
        capture.discard();
        return false;
      }
      this.#enter({ kind: 'recording', capture, owner: makeOwner() });
      return true;
    } catch (error) {
      this.#callbacks.onError(toMicrophoneError(error as Error));
      return false;
    } finally {
      if (this.#stage === start) this.#stage = idle;
    }
  }

  /** Answers whether a recording was stopped. A start that is still under way gives up. */
  stopRecording(): boolean {
    const stage = this.#stage;
    if (stage.kind === 'starting') stage.isStopWanted = true;
    if (stage.kind !== 'recording') return false;
    void this.#process(stage.capture, stage.owner);
    return true;
  }

  cancelRecording(): boolean {
    const stage = this.#stage;
    if (stage.kind !== 'recording') return false;
    stage.capture.discard();
    this.#enter(idle);
    stage.owner.onCancelled();
    return true;
  }

  /** The engine works on, but its text goes nowhere. */
  cancelProcessing(): boolean {
    const stage = this.#stage;
    if (stage.kind !== 'processing') return false;
    this.#enter(idle);
    stage.owner.onCancelled();
    return true;
  }

  cleanup(): void {
    this.stopRecording();
    this.cancelProcessing();
  }

  async #process(capture: Capture, owner: DictationOwner): Promise<void> {
    const processing: Stage = { kind: 'processing', owner };
    const finish = () => {
      if (this.#stage === processing) this.#enter(idle);
    };
    this.#enter(processing);
    const result = await processAudio(capture, getSettings());
    if (result.kind === 'text' && this.#stage !== processing) return; // cancelled meanwhile
    // A text is on its way to the focused application before the capsule goes.
    if (result.kind === 'skipped') finish();
    owner.onTranscriptionComplete(result);
    finish();
  }

  #enter(stage: Stage): void {
    this.#stage = stage;
    this.#callbacks.onStateChange(this.getState());
  }
}
