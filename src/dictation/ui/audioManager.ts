import { getSettings } from '../../settings/ui/settingsStore.ts';
import {
  type Capture,
  type CaptureCallbacks,
  MIN_TRANSCRIBABLE_DURATION_MS,
  startCapture,
} from './capture.ts';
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

/** The microphone opens with the press of a key. Whether that begins a dictation shows later. */
interface Opening {
  kind: 'opening';
  isMeant: boolean;
  /** When the key was released, if it was. */
  stoppedAt?: number;
  capture: Promise<Capture | undefined>;
}

/** There is one microphone, so one recording at most. */
type Stage = { kind: 'idle' } | Opening | { kind: 'recording'; capture: Capture; owner: DictationOwner };

const idle: Stage = { kind: 'idle' };
/** Far more than a press needs to show what it is. Should nobody tell, no microphone stays open for it. */
const LONGEST_DOUBT_MS = 1000;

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

  /** What is heard from now on belongs to the recording, if one starts. */
  listen(): void {
    if (this.#stage.kind !== 'idle') return;
    const capture = this.#open(() => opening.stoppedAt === undefined);
    const opening: Opening = { kind: 'opening', isMeant: false, capture };
    capture.catch(() => {}); // told to whoever wants to speak
    this.#stage = opening;
    setTimeout(() => this.#stage === opening && this.forget(), LONGEST_DOUBT_MS);
  }

  /** It was no dictation. */
  forget(): void {
    const stage = this.#stage;
    if (stage.kind !== 'opening' || stage.isMeant) return;
    this.#stage = idle;
    stage.stoppedAt = performance.now();
    stage.capture.then((capture) => capture?.discard()).catch(() => {});
  }

  /** Answers whether a recording has begun; its owner is made at that moment. */
  async startRecording(makeOwner: () => DictationOwner): Promise<boolean> {
    this.listen();
    const stage = this.#stage;
    if (stage.kind !== 'opening') return false;
    stage.stoppedAt = undefined; // the key may be down again
    if (stage.isMeant) return false;
    stage.isMeant = true;
    try {
      const capture = await stage.capture;
      if (!capture) return false;
      const { stoppedAt } = stage;
      if (stoppedAt !== undefined) {
        // On a busy machine a whole word may have been said by now.
        if (stoppedAt - capture.startedAt < MIN_TRANSCRIBABLE_DURATION_MS) capture.discard();
        else void this.transcribe({ ...capture, stop: () => capture.stop(stoppedAt) }, makeOwner());
        return false;
      }
      this.#enter({ kind: 'recording', capture, owner: makeOwner() });
      return true;
    } catch (error) {
      this.#callbacks.onError(toMicrophoneError(error as Error));
      return false;
    } finally {
      if (this.#stage === stage) this.#stage = idle;
    }
  }

  /** Answers whether a recording was stopped. A start that is still under way may give up. */
  stopRecording(): boolean {
    const stage = this.#stage;
    if (stage.kind === 'opening') stage.stoppedAt = performance.now();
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
    this.forget();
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

  async #open(isWanted: () => boolean): Promise<Capture | undefined> {
    const microphone = await this.#microphone.open(getSettings(), isWanted);
    return microphone && startCapture(microphone, usesBuiltInEngine(getSettings()), this.#callbacks);
  }

  #enter(stage: Stage): void {
    this.#stage = stage;
    this.#report();
  }

  #report(): void {
    this.#callbacks.onStateChange(this.getState());
  }
}
