/*
 * Cuts the sound of a meeting into speeches and says whose voice each one is. Fed audio is
 * resampled and split into windows, whose speech probability opens, extends or ends the current
 * speech. While somebody speaks, the latest seconds are compared about once a second; at the end
 * the loudest stretch is compared and also learnt from. Feeding, merging and stopping share one
 * turn-taker, as they change the same speech and speakers. Call start before feedAudio, or the
 * audio is dropped; stop hands out what was learnt and clears the state.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import { floatsOf } from '../../base/floatBytes.ts';
import { inTurn } from '../../base/inTurn.ts';
import { readSamples } from '../../speech/wavReader.ts';
import type { SpeakerProfile } from '../../storage/common/speakers.ts';
import { downsample24kTo16k } from '../audioUtils.ts';
import type { DiarizationModels } from './diarizationModels.ts';
import { MAX_EMBEDDING_SECONDS, MIN_SEGMENT_SECONDS, type SpeakerEmbeddings } from './speakerEmbeddings.ts';
import type { LiveSpeakerState } from './speakerReconciliation.ts';
import { MAX_SPEAKER_COUNT } from './speakerSettings.ts';
import {
  addSample,
  findMatch,
  type SpeakerMerge,
  type TransientSpeaker,
  TransientSpeakers,
} from './transientSpeakers.ts';
import { VAD_WINDOW_SIZE, VoiceActivity } from './voiceActivity.ts';

const SAMPLE_RATE = 16_000;
const MIN_SEGMENT_SAMPLES = MIN_SEGMENT_SECONDS * SAMPLE_RATE;
/**
 * 25,600 samples, a little above the 24,000 that MIN_SEGMENT_SECONDS asks for, so a live try is
 * not refused as too short.
 */
const LIVE_IDENTIFICATION_MIN_SAMPLES = 1.6 * SAMPLE_RATE;
const LIVE_IDENTIFICATION_INTERVAL_SAMPLES = SAMPLE_RATE;
const MAX_EMBEDDING_SAMPLES = MAX_EMBEDDING_SECONDS * SAMPLE_RATE;
/**
 * Windows for four times the embedding length, 32 seconds, which bounds the memory a long speech
 * takes.
 */
const SPEECH_MAX_WINDOWS = (4 * MAX_EMBEDDING_SAMPLES) / VAD_WINDOW_SIZE;
/**
 * Opening a speech takes more than keeping it going: a window at 0.1 starts none, but within a
 * speech it counts as voice and sets the silence count back.
 */
const SPEECH_THRESHOLD = 0.15;
const SILENCE_THRESHOLD = 0.08;
const SILENCE_WINDOWS_TO_END = 24;
const LIVE_WINDOW_PADDING_SECONDS = 0.75;

export interface Identification {
  speakerId: string;
  displayName: string | null;
  /** In seconds of the sound that was fed. */
  startTime: number;
  endTime: number;
}

export interface LiveOptions {
  onSpeakerIdentified?: (identification: Identification) => void;
  /** The known voices that may be in this meeting. */
  getSpeakerProfiles?: () => Pick<SpeakerProfile, 'id' | 'display_name' | 'embedding'>[];
  maxSpeakers?: number;
  enabled?: boolean;
}

/** Somebody speaks without a longer pause. */
interface Speech {
  windows: Float32Array[];
  start: number;
  end: number;
  silentWindows: number;
  /** Chosen while they still speak; it keeps the whole speech. */
  speaker?: TransientSpeaker;
  /**
   * The clock at the last live result, in samples; 0 means there was none yet.
   */
  identifiedAt: number;
}

/** Tells who speaks in a meeting's sound while they do. */
export class LiveSpeakerIdentifier {
  readonly #models: Pick<DiarizationModels, 'has' | 'getPath'>;
  readonly #embeddings: Pick<SpeakerEmbeddings, 'isAvailable' | 'extractEmbeddingFromSamples'>;
  /**
   * Kept from one meeting to the next, so the model is loaded once; start resets its state.
   */
  #vad?: VoiceActivity;
  #running = false;
  #options: LiveOptions = {};
  #maxSpeakers = MAX_SPEAKER_COUNT;
  #enabled = true;
  #inTurn = inTurn();
  #speakers = new TransientSpeakers();
  #remainder = new Float32Array();
  #speech?: Speech;
  /** How many samples were heard: the clock. */
  #cursor = 0;

  constructor(
    models: Pick<DiarizationModels, 'has' | 'getPath'>,
    embeddings: Pick<SpeakerEmbeddings, 'isAvailable' | 'extractEmbeddingFromSamples'>,
  ) {
    this.#models = models;
    this.#embeddings = embeddings;
  }

  /** Answers whether it can. */
  async start(options: LiveOptions = {}): Promise<boolean> {
    this.#options = options;
    this.setMaxSpeakers(options.maxSpeakers);
    this.setEnabled(options.enabled);
    this.#reset();
    const vadModelPath = this.#models.getPath('vad');
    const embeddingModelAvailable = this.#embeddings.isAvailable();
    if (!this.#models.has('vad') || !embeddingModelAvailable) {
      const details = { vadModelPath, embeddingModelAvailable };
      debugLogger.warn('Live speaker identifier unavailable', details, 'speaker');
      return false;
    }
    this.#vad ??= await VoiceActivity.load(vadModelPath);
    this.#vad.reset();
    // Set only after the model is loaded, so sound that arrives during loading is dropped.
    this.#running = true;
    return true;
  }

  /** What was learnt of the voices. */
  async stop(): Promise<LiveSpeakerState> {
    // Refuses new audio first; the closing work then queues behind the audio already taken in.
    this.#running = false;
    await this.#inTurn(async () => {
      // The rest is shorter than a window and was never judged, but it still belongs to the open
      // speech.
      this.#speech?.windows.push(this.#remainder);
      await this.#endSpeech();
    });
    // Must come before the reset, which replaces the speakers.
    const state = this.#speakers.getState();
    this.#reset();
    this.#options = {};
    return state;
  }

  /** 16 bit, mono, 24 kHz. Nobody has to wait. */
  async feedAudio(pcm: Uint8Array): Promise<void> {
    if (!this.#running) return;
    await this.#inTurn(() => this.#listen(readSamples(downsample24kTo16k(pcm)))).catch((error: Error) =>
      debugLogger.warn('Live speaker identification failed', { error: error.message }, 'speaker'),
    );
  }

  /** Makes one of the voices that have turned out to be alike. */
  recluster = (): Promise<SpeakerMerge[]> =>
    this.#inTurn(() => {
      const merges = this.#speakers.recluster();
      if (this.#speech?.speaker) {
        // Follows merges in their order: with b into a and then a into c, a speech held by b ends
        // up with c. Otherwise it would go on teaching a voice that was merged away.
        let { id } = this.#speech.speaker;
        for (const { keep, remove } of merges) if (remove === id) id = keep;
        this.#speech.speaker = this.#speakers.get(id);
      }
      return merges;
    });

  /** What is not given stays. */
  mapSpeaker(
    speakerId: string,
    profileId: number | null,
    displayName: string,
    noteId: number | null,
  ): boolean {
    const speaker = this.#speakers.get(speakerId);
    if (!speaker) return false;
    speaker.profileId = profileId ?? speaker.profileId;
    // An empty name counts as not given, while for the ids only null does.
    speaker.displayName = displayName || speaker.displayName;
    speaker.noteId = noteId ?? speaker.noteId;
    return true;
  }

  /**
   * Hands out a copy, so the caller can't change the voice that later speech is compared with.
   */
  getSpeakerEmbedding = (speakerId: string): Float32Array | null =>
    this.#speakers.get(speakerId)?.centroid.slice() ?? null;

  /** Voices that are already told apart stay so. */
  setMaxSpeakers(count = MAX_SPEAKER_COUNT): void {
    // Whole and from 1 to MAX_SPEAKER_COUNT: 2.7 gives 2, while 0, NaN and negative numbers give
    // 1.
    this.#maxSpeakers = Math.min(Math.max(Math.floor(count) || 1, 1), MAX_SPEAKER_COUNT);
  }

  /**
   * Silences the reports only: voices are still told apart and learnt, so turning it on again
   * finds them known.
   */
  setEnabled(enabled = true): void {
    this.#enabled = enabled;
  }

  #reset(): void {
    this.#inTurn = inTurn();
    this.#speakers = new TransientSpeakers();
    this.#remainder = new Float32Array();
    this.#speech = undefined;
    this.#cursor = 0;
  }

  async #listen(samples: Float32Array): Promise<void> {
    const heard = new Float32Array(this.#remainder.length + samples.length);
    heard.set(this.#remainder);
    heard.set(samples, this.#remainder.length);
    // Holds all that is unheard, and each window is taken off before it is judged. If a window
    // fails, those behind it are heard with the next audio.
    this.#remainder = heard;
    while (this.#remainder.length >= VAD_WINDOW_SIZE) {
      const window = this.#remainder.slice(0, VAD_WINDOW_SIZE);
      this.#remainder = this.#remainder.slice(VAD_WINDOW_SIZE);
      // Moves before the window is judged, as #hearWindow takes the clock for the window's end.
      this.#cursor += VAD_WINDOW_SIZE;
      await this.#hearWindow(window, (await this.#vad?.getProbability(window)) ?? 0);
    }
  }

  async #hearWindow(window: Float32Array, probability: number): Promise<void> {
    const end = this.#cursor;
    if (!this.#speech) {
      if (probability < SPEECH_THRESHOLD) return;
      const start = end - VAD_WINDOW_SIZE;
      this.#speech = { windows: [window], start, end, silentWindows: 0, identifiedAt: 0 };
      return;
    }
    const speech = this.#speech;
    speech.windows.push(window);
    // Drops the oldest sound but leaves start alone, so the report still covers the whole speech.
    if (speech.windows.length > SPEECH_MAX_WINDOWS) speech.windows.shift();
    speech.end = end;
    if (probability >= SILENCE_THRESHOLD) {
      speech.silentWindows = 0;
      await this.#identifyMeanwhile(speech);
    } else if (++speech.silentWindows === SILENCE_WINDOWS_TO_END) {
      await this.#endSpeech();
    }
  }

  async #identifyMeanwhile(speech: Speech): Promise<void> {
    const length = speech.windows.length * VAD_WINDOW_SIZE;
    const isTooSoon =
      speech.identifiedAt > 0 && speech.end - speech.identifiedAt < LIVE_IDENTIFICATION_INTERVAL_SAMPLES;
    if (length < LIVE_IDENTIFICATION_MIN_SAMPLES || isTooSoon) return;
    // The last 8 seconds at most, so a live try costs no more as the speech grows.
    const samples = join(speech.windows.slice(-MAX_EMBEDDING_SAMPLES / VAD_WINDOW_SIZE));
    const voice = await this.#embeddings.extractEmbeddingFromSamples(samples);
    if (!voice) return;
    // Does not add to a known voice, since these stretches overlap and the same sound would count
    // several times; #endSpeech adds it once.
    speech.speaker = this.#resolve(voice, speech.speaker, false);
    // Left as it was when no voice came back, so the next voiced window tries again.
    speech.identifiedAt = speech.end;
    this.#report(speech, speech.speaker);
  }

  async #endSpeech(): Promise<void> {
    const speech = this.#speech;
    // Let go before the wait, so a failing embedding can't leave the finished speech open.
    this.#speech = undefined;
    const samples = join(speech?.windows ?? []);
    if (!speech || samples.length < MIN_SEGMENT_SAMPLES) return;
    const voice = await this.#embeddings.extractEmbeddingFromSamples(selectBestEmbeddingWindow(samples));
    if (voice) this.#report(speech, this.#resolve(voice, speech.speaker, true));
  }

  /** Whose voice it is: somebody's in this meeting, somebody's who was invited, or a new one. */
  #resolve(voice: Float32Array, chosen: TransientSpeaker | undefined, learns: boolean): TransientSpeaker {
    // A speaker chosen during the speech is kept without comparing again, so one speech doesn't
    // change hands at its end.
    const heard = chosen ?? this.#speakers.findByVoice(voice);
    if (heard) {
      if (learns) addSample(heard, voice);
      return heard;
    }
    const profile = findMatch(voice, this.#getProfiles(), ({ embedding }) => floatsOf(embedding));
    // The voice may differ from what was heard of this person and yet match their profile; then it
    // joins them instead of becoming a second speaker.
    const known = profile && this.#speakers.findByProfile(profile.id);
    const speaker = known ?? this.#speakers.assign(voice, this.#maxSpeakers);
    if (known && learns) addSample(known, voice);
    if (profile) {
      speaker.profileId = profile.id;
      speaker.displayName = profile.display_name;
    }
    return speaker;
  }

  #getProfiles() {
    try {
      const profiles = this.#options.getSpeakerProfiles?.() ?? [];
      return profiles.filter(({ embedding }) => embedding?.length);
    } catch (error) {
      const reason = { error: (error as Error).message };
      debugLogger.debug('Live speaker profile lookup failed', reason, 'speaker');
      // Without profiles the voices are still told apart, just not named from them.
      return [];
    }
  }

  /**
   * Widens the speech by 0.75 s on both sides, but not to before the start: samples 8,000 to
   * 40,000 are 0.5 to 2.5 s and are reported as 0 to 3.25 s.
   */
  #report({ start, end }: Speech, { id, displayName }: TransientSpeaker): void {
    if (!this.#enabled) return;
    this.#options.onSpeakerIdentified?.({
      speakerId: id,
      displayName,
      startTime: Math.max(start / SAMPLE_RATE - LIVE_WINDOW_PADDING_SECONDS, 0),
      endTime: end / SAMPLE_RATE + LIVE_WINDOW_PADDING_SECONDS,
    });
  }
}

function join(windows: Float32Array[]): Float32Array {
  const joined = new Float32Array(windows.reduce((length, window) => length + window.length, 0));
  let end = 0;
  for (const window of windows) {
    joined.set(window, end);
    end += window.length;
  }
  return joined;
}

/** Of a long speech the loudest stretch that can be compared. */
export function selectBestEmbeddingWindow(samples: Float32Array): Float32Array {
  // Stands when the speech is shorter than 8 seconds, as the loop then finds no full window.
  let best = samples.subarray(0, MAX_EMBEDDING_SAMPLES);
  let loudest = -1;
  // Moves on by a second: 10 seconds of speech give windows from 0, 1 and 2. The first of equally
  // loud ones wins.
  for (let start = 0; start + MAX_EMBEDDING_SAMPLES <= samples.length; start += SAMPLE_RATE) {
    const window = samples.subarray(start, start + MAX_EMBEDDING_SAMPLES);
    const loudness = window.reduce((sum, sample) => sum + Math.abs(sample), 0);
    if (loudness > loudest) [best, loudest] = [window, loudness];
  }
  return best;
}
