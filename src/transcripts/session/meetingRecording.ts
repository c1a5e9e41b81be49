/*
 * Collects the sound of the microphone and of the machine, and has it recognised every five
 * seconds. Microphone sound first waits in a queue until the played sound it may contain is
 * recorded; then it is measured against that, and only what is not muted reaches the buffer of its
 * side. Its texts are judged once more and dropped, held back or committed, and a text of the
 * machine can take back microphone texts already sent. The timer starts with the object, so a
 * meeting has to end with `finish` or `abandon`.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import type { EventRow } from '../../bridge/channels.ts';
import { type Payload, sendEvent } from '../../bridge/sendEvent.ts';
import type { ShellWindow } from '../../shell/contract.ts';
import { asBuffer, readSamples } from '../../speech/wavReader.ts';
import { pcm16ToWav, rmsOf } from '../audioUtils.ts';
import { type AudioSource, meetingChannels } from '../common/meetingChannels.ts';
import { LoudspeakerEcho } from './loudspeakerEcho.ts';
import { MeetingEchoLeakDetector, type MicAnalysis } from './meetingEchoLeakDetector.ts';
import { forLog, type MicSuppression, MicTexts } from './micTexts.ts';
import { type Piece, SideSound } from './sideSound.ts';
import type { StoredSegment } from './storedSegment.ts';
import type { SystemRecording } from './systemRecording.ts';

const CHUNK_MS = 5000;
/**
 * In bytes, at two bytes a sample.
 */
const THREE_SAMPLES = 6;
const SILENT = { rms: 0.0015, peak: 0.05 };
const MEETING_MIC_BLEED = { rms: 0.018, peak: 0.07 };
const MEETING_MIC_REFERENCE_ALIGNMENT_MS = 320;
const OWN_VOICE_SECONDS = 0.5;

export interface MeetingWorld {
  /** The page that began the meeting; what it is sent is lost once it is gone. */
  window: ShellWindow;
  /** What the machine plays comes later than it is heard, and the microphone has to wait for it. */
  isSystemLate: boolean;
  sound: SystemRecording;
  transcribe(wav: Buffer, fileName: string): Promise<string>;
  /** Hears all that the machine plays, too. */
  onSystemSound?(pcm: Buffer): void;
}

/** A meeting under way: takes the sound of both sides, and makes one transcript of it while they speak. */
export class MeetingRecording {
  readonly segments: StoredSegment[] = [];
  readonly #world: MeetingWorld;
  readonly #detector = new MeetingEchoLeakDetector();
  readonly #echo = new LoudspeakerEcho();
  /**
   * Shares the array with `segments`, which therefore has to be initialised above and must be
   * changed in place, never replaced.
   */
  readonly #micTexts = new MicTexts(this.segments);
  readonly #sounds = { mic: new SideSound(), system: new SideSound() };
  readonly #rests: Record<AudioSource, Buffer> = { mic: Buffer.alloc(0), system: Buffer.alloc(0) };
  readonly #timer = setInterval(() => void this.transcribeAllLocalBuffers(), CHUNK_MS);
  #waitingMic: { pcm: Buffer; queuedAt: number }[] = [];
  #run?: Promise<void>;
  #isAbandoned = false;

  constructor(world: MeetingWorld) {
    this.#world = world;
  }

  sendMeetingAudio(audio: unknown, source: unknown): void {
    if (!(audio instanceof Uint8Array) || (source !== 'mic' && source !== 'system')) return;
    const pcm = this.#inThrees(audio, source);
    if (!pcm.length) return;
    if (source === 'mic') {
      this.#waitingMic.push({ pcm, queuedAt: Date.now() });
      // Without a late system side the chunk is taken in at once. Otherwise it stays queued until
      // a later chunk of either side finds it old enough.
      this.flushPendingMeetingMicChunks(!this.#world.isSystemLate);
      return;
    }
    // Both recorders have to know the played sound before waiting microphone chunks are flushed
    // below, or these would be compared with older sound.
    this.#detector.recordSystemChunk(pcm);
    this.#echo.recordPlayed(pcm);
    this.flushPendingMeetingMicChunks();
    this.#world.onSystemSound?.(pcm);
    this.#world.sound.append(pcm);
    this.#sounds.system.add(pcm);
  }

  /** Takes in what the microphone heard long enough ago, without what was only the loudspeakers. */
  flushPendingMeetingMicChunks(force = false): void {
    const latest = force ? Number.POSITIVE_INFINITY : Date.now() - MEETING_MIC_REFERENCE_ALIGNMENT_MS;
    // The queue is in order of arrival, so all before the first chunk that is too recent can go.
    // With `force` none is too recent, the index is -1, and the whole queue is taken.
    const waiting = this.#waitingMic.findIndex(({ queuedAt }) => queuedAt > latest);
    for (const { pcm } of this.#waitingMic.splice(0, waiting < 0 ? this.#waitingMic.length : waiting)) {
      // Null is the answer to an empty chunk only, and those are never queued.
      const { shouldMute, rms } = this.#detector.analyzeMicChunk(pcm) as MicAnalysis;
      // Muted chunks are recorded too: they show best how loud the echo is, and the time of later
      // chunks is counted from the length of all sound before them.
      const heardAt = this.#echo.recordHeard(pcm);
      // Handed over as a function, since the answer gets better once more of the echo has been
      // compared.
      if (!shouldMute) this.#sounds.mic.add(pcm, () => this.#echo.explains(rms, heardAt));
    }
  }

  /** Recognises what has arrived. One run at a time: what comes meanwhile waits for the next. */
  transcribeAllLocalBuffers(isLast = false): Promise<void> {
    // Who calls during a run gets the promise of that run, and their `isLast` has no effect. The
    // system side goes first, so that its text is known when the microphone's is checked for
    // duplicates.
    this.#run ??= (async () => {
      await this.#transcribe('system', isLast);
      await this.#transcribe('mic', isLast);
    })().finally(() => {
      this.#run = undefined;
    });
    return this.#run;
  }

  /** Recognises the rest, and decides about all that was held back. */
  async finish(): Promise<void> {
    clearInterval(this.#timer);
    this.flushPendingMeetingMicChunks(true);
    // A run under way may have begun without `isLast`, and would be handed back instead of a last
    // one. The texts held back are released only after it, since the last system text may still
    // claim some of them.
    await this.#run;
    await this.transcribeAllLocalBuffers(true);
    this.#micTexts.flushPendingMicFinals(true);
  }

  /** Nothing more comes of it. */
  abandon(): void {
    // A recognition under way can't be called back, so its text or error is dropped when it
    // arrives.
    this.#isAbandoned = true;
    clearInterval(this.#timer);
    this.#micTexts.resetPendingMicFinals();
  }

  send<P>(row: EventRow<P>, ...payload: Payload<P>): void {
    sendEvent(this.#world.window, row, ...payload);
  }

  /** Pipes cut anywhere, also within a sample. Samples go on in threes: they become two, and no time is lost. */
  #inThrees(audio: Uint8Array, source: AudioSource): Buffer {
    // Of 1001 bytes 996 go on and 5 wait to lead the next chunk. Each side has its own rest, as
    // bytes of the other would shift its samples.
    const bytes = Buffer.concat([this.#rests[source], asBuffer(audio)]);
    const whole = bytes.length - (bytes.length % THREE_SAMPLES);
    this.#rests[source] = bytes.subarray(whole);
    return bytes.subarray(0, whole);
  }

  async #transcribe(source: AudioSource, isLast: boolean): Promise<void> {
    const piece = this.#sounds[source].take(isLast);
    if (!piece || this.#isNotWorthIt(piece, source)) return;
    try {
      const text = (await this.#world.transcribe(pcm16ToWav(piece.pcm), `${source}.wav`)).trim();
      if (!text || this.#isAbandoned) return;
      if (source === 'system') this.#decideSystemText(text, piece);
      else this.#decideMicText(text, piece);
    } catch (error) {
      // The piece has already left its buffer, so it is lost, but only this one. The error is not
      // thrown further, so the other side still gets its turn.
      if (this.#isAbandoned) return;
      const { message } = error as Error;
      debugLogger.error('Local meeting transcription chunk failed', { source, error: message }, 'meeting');
      this.send(meetingChannels.onMeetingTranscriptionError, message);
    }
  }

  #isNotWorthIt({ pcm, voiceSeconds }: Piece, source: AudioSource): boolean {
    const samples = readSamples(pcm);
    const rms = rmsOf(samples);
    // A fold, because spreading so many samples into Math.max could exceed the number of arguments
    // a call can take.
    const peak = samples.reduce((highest, sample) => Math.max(highest, Math.abs(sample)), 0);
    // Both have to be lower: a click with a peak of 0.06 keeps a piece from being silent, even at
    // an rms of 0.001.
    const isBelow = (level: typeof SILENT) => rms < level.rms && peak < level.peak;
    const isSilent = isBelow(SILENT);
    const isOnlySystem =
      source === 'mic' &&
      voiceSeconds <= OWN_VOICE_SECONDS &&
      isBelow(MEETING_MIC_BLEED) &&
      this.#detector.isSystemSpeaking(Date.now() - CHUNK_MS);
    if (!isSilent && !isOnlySystem) return false;
    const what = isSilent ? 'silent meeting' : 'system-dominant mic';
    log(`Skipping ${what} chunk`, { source, rms: rms.toFixed(4), peak: peak.toFixed(4) });
    return true;
  }

  #decideSystemText(text: string, { start, end }: Piece): void {
    const said = { text, timestamp: Date.now() };
    log('Local meeting transcription candidate', { source: 'system', chars: text.length });
    const claimed = this.#micTexts.removePendingMicFinalsFor(said);
    if (claimed.length) {
      log('Dropping buffered local mic segments after system transcript arrived', { count: claimed.length });
    }
    // These were already sent, so the page has to be told. It gets the retraction before the
    // system text that replaces them.
    for (const racing of this.#micTexts.removeRacingMicEntriesFor(said)) {
      this.send(meetingChannels.onMeetingTranscriptionSegment, {
        text: racing.text,
        source: 'mic',
        type: 'retract',
        timestamp: racing.timestamp,
      });
    }
    this.#sendMeetingFinalSegment({ ...said, source: 'system', sound: { start, end } });
  }

  #decideMicText(text: string, piece: Piece): void {
    const timestamp = Date.now();
    const { suppress, ...suppression } = this.#judge(piece);
    const { reason, hasBleedEvidence = false, likelyRenderBleed = false } = suppression;
    const details = { ...forLog(text, suppression), reason, hasBleedEvidence, likelyRenderBleed };
    // Neither stores nor sends anything until it is called. The timestamp stays that of the
    // judgement, however long the text is held back.
    const commit = () =>
      this.#sendMeetingFinalSegment(
        { text, source: 'mic', timestamp },
        { suppressionReason: reason, hasBleedEvidence, likelyRenderBleed },
      );
    log('Local meeting transcription candidate', { source: 'mic', suppress, ...details });
    if (suppress) {
      log('Suppressing contaminated local mic segment', details);
    } else if (this.#micTexts.shouldSkipDuplicateMicSegment(text, timestamp, suppression)) {
      log('Skipping duplicate local mic segment that matches system audio', details);
    } else if (this.#micTexts.hasRiskyMicDuplicateProfile(suppression)) {
      log('Buffering risky local mic segment before renderer commit', details);
      this.#micTexts.queuePendingMicFinal({ text, timestamp, suppression, commit });
    } else {
      this.#micTexts.commitInTurn({ text, timestamp, commit });
    }
  }

  /** With loudspeakers on there is always some echo; where the person spoke as well, it must not cost their words. */
  #judge({ heardFrom, heardUntil, voiceSeconds }: Piece): MicSuppression & { suppress: boolean } {
    const verdict: MicSuppression & { suppress: boolean } = this.#detector.shouldSuppressMicSegment(
      heardFrom,
      heardUntil,
    );
    // With two seconds of own voice, a text that the detector would suppress is kept and marked as
    // double talk. The measured averages stay in the verdict; only the conclusions drawn from them
    // are replaced.
    if (voiceSeconds <= OWN_VOICE_SECONDS || !(verdict.suppress || verdict.hasBleedEvidence)) return verdict;
    const bothTalked = { reason: 'double_talk', hasBleedEvidence: false, likelyRenderBleed: false };
    return { ...verdict, ...bothTalked, suppress: false };
  }

  #sendMeetingFinalSegment(
    said: Pick<StoredSegment, 'text' | 'source' | 'timestamp' | 'sound'>,
    suspicion = {
      suppressionReason: null as string | null,
      hasBleedEvidence: false,
      likelyRenderBleed: false,
    },
  ): void {
    // The suspicion is stored with the segment but not sent: the page gets only text, side, type
    // and time.
    this.segments.push({ ...said, ...suspicion });
    const { text, source, timestamp } = said;
    this.send(meetingChannels.onMeetingTranscriptionSegment, { text, source, type: 'final', timestamp });
  }
}

const log = (message: string, details: object) => debugLogger.debug(message, details, 'meeting');
