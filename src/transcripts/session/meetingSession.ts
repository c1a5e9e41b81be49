/*
 * Carries one meeting at a time from the request to record to its transcript, and undoes a start
 * that fails or is cancelled. `start` plans the system sound, builds the recording and puts it on
 * the pending `Start`, so that `send` can pass sound in before the start is complete. On success
 * the meeting moves to `#meeting`, where `stop` takes it, ends it in a queue and hands sound and
 * segments to `afterMeeting`. A new start is refused while `#start` or `#meeting` is set, and
 * otherwise waits in the same queue for the last ending.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import { inTurn } from '../../base/inTurn.ts';
import type { ShellWindow } from '../../shell/contract.ts';
import { CORVENA_TRANSCRIPTION_MODEL } from '../../speech/common/corvenaEndpoints.ts';
import type { CorvenaLocalAsrManager } from '../../speech/corvenaLocalAsrManager.ts';
import { transcribeBufferWithCorvena } from '../../speech/transcriptionEndpoint.ts';
import { type Attendee, type MeetingOptions, meetingChannels } from '../common/meetingChannels.ts';
import { MeetingRecording } from './meetingRecording.ts';
import type { MeetingSystemAudio, SystemAudioPlan } from './meetingSystemAudio.ts';
import type { StoredSegment } from './storedSegment.ts';
import { SystemRecording } from './systemRecording.ts';

const ALLOWED_MEETING_PROVIDERS = ['corvena'];

/** The voices of the other side while they speak. */
export interface LiveSpeakers<State> {
  start(meeting: MeetingUnderWay, mode: SystemAudioPlan['systemAudioMode']): Promise<boolean>;
  feedAudio(pcm: Buffer): void;
  /** What was learnt of the voices; nothing when none were told apart. */
  stop(): Promise<State | null>;
}

export interface MeetingUnderWay {
  readonly recording: MeetingRecording;
  readonly noteId: number | null;
  readonly oneOnOneAttendee: Attendee | null;
}

/** All that is left of a meeting. Whoever takes it removes the sound. */
export interface EndedMeeting<State> {
  sessionId: string;
  sound?: SystemRecording;
  segments: StoredSegment[];
  window: ShellWindow | undefined;
  noteId: number | null;
  liveSpeakers: State | null;
}

/**
 * `setUserRecording`, `getOneOnOneAttendee`, `afterMeeting` and `getControlPanel` are taken out of
 * this object and called bare, so an implementation must not rely on `this`.
 */
interface World<State> {
  engine: Pick<CorvenaLocalAsrManager, 'transcribeAudioBuffer'>;
  systemAudio: MeetingSystemAudio;
  liveSpeakers: LiveSpeakers<State>;
  /** Meetings are not looked for while one is recorded. */
  setUserRecording(isRecording: boolean): void;
  getOneOnOneAttendee(noteId: number): Attendee | null;
  /** Tells the voices apart in the background. */
  afterMeeting(meeting: EndedMeeting<State>): void;
  /** Hears of a meeting whose own window is gone. */
  getControlPanel(): ShellWindow | undefined;
  env?: NodeJS.ProcessEnv;
}

interface Meeting extends MeetingUnderWay {
  window: ShellWindow;
  sound: SystemRecording;
}

/** `meeting` is missing until its sound can be taken in. */
interface Start {
  isCancelled: boolean;
  meeting?: Meeting;
  /**
   * Settles when the start is over, whether it succeeded or was rolled back; it does not reject,
   * so `stop` can await it without a catch.
   */
  ended: Promise<unknown>;
}

/** The one meeting that may be recorded at a time. */
export class MeetingSession<State> {
  readonly #world: World<State>;
  readonly #ends = inTurn();
  #start?: Start;
  #meeting?: Meeting;

  constructor(world: World<State>) {
    this.#world = world;
  }

  prepare({ provider }: MeetingOptions = {}) {
    return this.#start ? IN_PROGRESS : (refuse(provider) ?? { success: true as const });
  }

  async start(window: ShellWindow, options: MeetingOptions = {}) {
    if (this.#start || this.#meeting) return IN_PROGRESS;
    const refusal = refuse(options.provider);
    if (refusal) return refusal;
    const { promise: ended, resolve } = Promise.withResolvers<void>();
    const start: Start = { isCancelled: false, ended };
    // Set before the first await, so a second `start` in the meantime is refused. The refusals
    // above stand outside the `try`, so they don't roll back or clear what belongs to another
    // call.
    this.#start = start;
    this.#world.setUserRecording(true);
    try {
      await this.#ends(() => {}); // the last meeting may still be ending
      const plan = await this.#begin(start, window, options);
      // A cancellation is looked at here, after everything has been started; throwing sends it
      // through the same rollback as a real failure. No await lies between this check and the
      // assignment below, so nothing can cancel in between.
      if (start.isCancelled) throw new Error('The meeting was cancelled');
      this.#meeting = start.meeting;
      return { success: true as const, ...plan, oneOnOneAttendee: start.meeting?.oneOnOneAttendee ?? null };
    } catch (error) {
      await this.#rollBack(start.meeting);
      return failure('Meeting transcription start error', error);
    } finally {
      this.#start = undefined;
      resolve();
    }
  }

  async #begin(start: Start, window: ShellWindow, options: MeetingOptions): Promise<SystemAudioPlan> {
    const { systemAudio, liveSpeakers, getOneOnOneAttendee } = this.#world;
    const { noteId = null } = options;
    const model = options.model || CORVENA_TRANSCRIPTION_MODEL;
    const plan = await systemAudio.plan();
    const sound = await SystemRecording.create();
    // Stays false until the live speakers have started, and `onSystemSound` reads it anew for each
    // chunk, so they get no sound before they are ready or after they were stopped below.
    let isIdentifying = false;
    const recording = new MeetingRecording({
      window,
      isSystemLate: plan.systemAudioMode === 'native',
      sound,
      transcribe: this.#transcriber(options, model),
      onSystemSound: (pcm) => isIdentifying && liveSpeakers.feedAudio(pcm),
    });
    const oneOnOneAttendee = noteId === null ? null : getOneOnOneAttendee(noteId);
    // Published before the sound sources start: from here on `send` reaches the recording, and a
    // failure further down can still be rolled back together with its sound.
    start.meeting = { window, sound, recording, noteId, oneOnOneAttendee };
    isIdentifying = await liveSpeakers.start(start.meeting, plan.systemAudioMode);
    const actual = await systemAudio.start(plan, {
      asker: window,
      onChunk: (pcm) => recording.sendMeetingAudio(pcm, 'system'),
      onError: ({ message }) => recording.send(meetingChannels.onMeetingTranscriptionError, message),
    });
    // True for a plan without system sound as well as for a native tap that failed just now. There
    // are no other voices to tell apart then, and a failing stop must not spoil a meeting that can
    // go on with the microphone.
    if (actual.systemAudioMode === 'unsupported') {
      isIdentifying = false;
      await liveSpeakers.stop().catch(() => {});
    }
    const details = { provider: 'corvena', model, ...actual };
    debugLogger.debug('Meeting transcription started in Corvena mode', details, 'meeting');
    return actual;
  }

  send(audio: unknown, source: unknown): void {
    (this.#meeting ?? this.#start?.meeting)?.recording.sendMeetingAudio(audio, source);
  }

  /** The transcript; whose voices those were comes later. */
  async stop() {
    // A stop during the start cancels it and waits for its rollback. `#meeting` is then still
    // empty, so the caller gets an empty transcript and not an error.
    if (this.#start) {
      this.#start.isCancelled = true;
      await this.#start.ended;
    }
    const meeting = this.#meeting;
    this.#meeting = undefined;
    return this.#ends(() => this.#end(meeting)).catch((error) =>
      failure('Meeting transcription stop error', error),
    );
  }

  async #end(meeting: Meeting | undefined) {
    const { systemAudio, liveSpeakers, setUserRecording, afterMeeting, getControlPanel } = this.#world;
    const sessionId = `diar-${Date.now()}`;
    if (!meeting) {
      const nothing = { segments: [], noteId: null, liveSpeakers: null };
      afterMeeting({ sessionId, window: getControlPanel(), ...nothing });
      return { success: true as const, transcript: '', diarizationSessionId: sessionId };
    }
    const { recording, sound, window, noteId } = meeting;
    setUserRecording(false);
    // The order matters: the source stops before the recording finishes, so no new chunks join the
    // last texts, and `segments` is read after that, when they are in.
    await systemAudio.stop();
    await recording.finish();
    const learnt = await liveSpeakers.stop().catch(() => null); // it still looks at the last texts
    await sound.close();
    const { segments } = recording;
    afterMeeting({ sessionId, window, sound, segments, noteId, liveSpeakers: learnt });
    const transcript = segments.map(({ text }) => text).join(' ');
    return { success: true as const, transcript, diarizationSessionId: sessionId };
  }

  cancel() {
    if (this.#meeting) return { success: false as const, reason: 'recording-active' as const };
    if (this.#start) this.#start.isCancelled = true;
    return { success: true as const };
  }

  /** The application ends. */
  async abandon(): Promise<void> {
    const meeting = this.#meeting ?? this.#start?.meeting;
    this.#meeting = undefined;
    if (meeting) await this.#rollBack(meeting);
  }

  async #rollBack(meeting: Meeting | undefined): Promise<void> {
    const { systemAudio, liveSpeakers, setUserRecording } = this.#world;
    meeting?.recording.abandon();
    // Waits for both even if one rejects, so that the sound is still removed below; nobody else
    // will take it, since `afterMeeting` is not called on this path.
    await Promise.allSettled([systemAudio.stop(), liveSpeakers.stop()]);
    await meeting?.sound.remove();
    setUserRecording(false);
  }

  #transcriber(options: MeetingOptions, model: string) {
    const { engine, env = process.env } = this.#world;
    const { baseUrl, remoteTranscriptionUrl, corvenaBaseUrl, language } = options;
    const address = baseUrl || remoteTranscriptionUrl || corvenaBaseUrl || env.CORVENA_API_BASE;
    return async (wav: Buffer, fileName: string): Promise<string> => {
      const request = { baseUrl: address, model, fileName, contentType: 'audio/wav', language };
      return (await transcribeBufferWithCorvena(wav, request, engine)).text;
    };
  }
}

const IN_PROGRESS = { success: false as const, error: 'Operation in progress' };

/**
 * Answers undefined for an allowed provider, which lets `prepare` fall through to success with
 * `??`. Leaving the provider out counts as 'corvena'.
 */
const refuse = (provider = 'corvena') =>
  ALLOWED_MEETING_PROVIDERS.includes(provider)
    ? undefined
    : { success: false as const, error: `Unsupported provider: ${provider}` };

function failure(what: string, error: unknown) {
  const { message } = error as Error;
  debugLogger.error(what, { error: message }, 'meeting');
  return { success: false as const, error: message };
}
