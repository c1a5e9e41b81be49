import { getSettings } from '../../settings/ui/settingsStore.ts';
import { type Capture, type CaptureCallbacks, startCapture } from './capture.ts';
import { findBuiltInMicrophone, Microphone } from './microphone.ts';
import { type DictationResult, processAudio } from './processAudio.ts';
import { type RecordingError, toMicrophoneError } from './recordingErrors.ts';
import { usesBuiltInEngine } from './transcribe.ts';

/** Whom a dictation belongs to. Each has its own, so an answer that comes late disturbs no other. */
export interface DictationOwner {
  onTranscriptionComplete(result: DictationResult): void;
  onCancelled(): void;
}

interface RecorderState {
  isRecording: boolean;
  isProcessing: boolean;
}

interface RecorderCallbacks extends CaptureCallbacks {
  onStateChange(state: RecorderState): void;
  /** The microphone could not be opened. */
  onError(error: RecordingError): void;
}

/** There is one microphone, so one recording at most. */
type Stage =
  | { kind: 'idle' }
  | { kind: 'starting'; isStopWanted: boolean }
  | { kind: 'recording'; capture: Capture; owner: DictationOwner };

const idle: Stage = { kind: 'idle' };

/** A recording that is being turned into text; the result is there once that is done. */
interface Transcription {
  capture: Capture;
  owner: DictationOwner;
  result?: DictationResult;
}

/** Records dictations and turns them into text. While one is still being recognised, the next may be spoken. */
export class AudioManager {
  readonly #callbacks: RecorderCallbacks;
  readonly #microphone = new Microphone();
  #stage: Stage = idle;
  /** In the order in which they were said. */
  #transcriptions: Transcription[] = [];

  constructor(callbacks: RecorderCallbacks) {
    this.#callbacks = callbacks;
    // The first look at the devices takes 100 ms, in which somebody might already speak.
    void findBuiltInMicrophone();
  }

  /** Whoever speaks is listened to, whatever else is still being recognised. */
  getState(): RecorderState {
    const isRecording = this.#stage.kind === 'recording';
    return { isRecording, isProcessing: !isRecording && this.#transcriptions.length > 0 };
  }

  /** Answers whether a recording has begun; its owner is made at that moment. */
  async startRecording(makeOwner: () => DictationOwner): Promise<boolean> {
    const stage = this.#stage;
    if (stage.kind === 'starting') stage.isStopWanted = false; // the key is down again
    if (stage.kind !== 'idle') return false;
    const start = { kind: 'starting' as const, isStopWanted: false };
    this.#stage = start;
    try {
      const microphone = await this.#microphone.open(getSettings(), () => !start.isStopWanted);
      if (!microphone) return false;
      const capture = await startCapture(microphone, usesBuiltInEngine(getSettings()), this.#callbacks);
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
    this.#stage = idle;
    void this.transcribe(stage.capture, stage.owner);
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

  /** The engine works on, but its texts go nowhere. */
  cancelProcessing(): boolean {
    const cancelled = this.#transcriptions;
    this.#transcriptions = [];
    this.#report();
    for (const { capture, owner } of cancelled) {
      capture.discard();
      owner.onCancelled();
    }
    return cancelled.length > 0;
  }

  cleanup(): void {
    this.stopRecording();
    this.cancelProcessing();
  }

  /** Also for what was recorded elsewhere. */
  async transcribe(capture: Capture, owner: DictationOwner): Promise<void> {
    const transcription: Transcription = { capture, owner };
    this.#transcriptions.push(transcription);
    this.#report();
    transcription.result = await processAudio(capture, getSettings());
    this.#deliver();
  }

  /** Texts arrive in the order in which they were said, whichever is recognised first. */
  #deliver(): void {
    for (let next = this.#transcriptions[0]; next?.result; next = this.#transcriptions[0]) {
      this.#transcriptions.shift();
      next.owner.onTranscriptionComplete(next.result);
      next.capture.discard();
    }
    this.#report(); // last: a text is on its way to the focused application before the capsule goes
  }

  #enter(stage: Stage): void {
    this.#stage = stage;
    this.#report();
  }

  #report(): void {
    this.#callbacks.onStateChange(this.getState());
  }
}
