/*
 * Keeps a short history of what the machine played and searches it for the waveform of each
 * microphone chunk, at delays of up to half a second. The best fit gives the chunk its state and
 * decides at once whether to mute it; the stored analyses are weighed together later, when a
 * recognised text needs a verdict. Played sound has to be recorded before the microphone chunk
 * that may contain it, because the search takes the newest samples received and looks at no clock.
 * Both histories rely on being filled in order of time.
 */
import { readSamples } from '../../speech/wavReader.ts';
import { energyOf, MEETING_SAMPLE_RATE, rmsOf } from '../audioUtils.ts';

/** How much of what the microphone heard is what the machine had played. */
export interface MicAnalysis {
  /**
   * When the chunk was handed in. The time windows take it as the beginning, with the end
   * `durationMs` later.
   */
  timestampMs: number;
  durationMs: number;
  rms: number;
  /**
   * From 0 to 1. Delays that fit negatively count as no fit, so it stays 0 where none is positive.
   */
  correlation: number;
  residualRatio: number;
  explainedRatio: number;
  /**
   * Loudness of the played stretch at the best delay, not of all that was played; 0 where nothing
   * was compared or found.
   */
  systemRms: number;
  /** Null where the machine played nothing. */
  micToSystemRatio: number | null;
  state: 'clean_local' | 'awaiting_reference' | 'suspected_render_bleed' | 'double_talk';
  shouldMute: boolean;
}

export type MicVerdict =
  | { suppress: false; reason: 'missing_start' | 'insufficient_signal' }
  | {
      /** The text only repeats what the machine had played. */
      suppress: boolean;
      reason: 'double_talk' | 'mixed_signal' | 'render_bleed' | 'weak_match';
      hasBleedEvidence: boolean;
      likelyRenderBleed: boolean;
      systemSpeaking: boolean;
      averageCorrelation: number;
      averageResidual: number;
      averageExplained: number;
      averageMicToSystemRatio: number | null;
      bleedMatchCount: number;
      sampleCount: number;
    };

interface SystemEntry {
  timestampMs: number;
  durationMs: number;
  samples: Float32Array;
  rms: number;
}

/** The least correlation, the largest residual, the least explained share, the largest ratio of the loudnesses. */
type Gate = readonly [correlation: number, residual: number, explained: number, micToSystemRatio?: number];

const MAX_SYSTEM_HISTORY_MS = 6000;
const MAX_MIC_HISTORY_MS = 12_000;
const MIN_RMS = 0.006;
const MIN_SYSTEM_RMS = 0.004;
const MAX_LAG_SAMPLES = MEETING_SAMPLE_RATE / 2;
/**
 * At 24,000 samples a second this is 5 ms, which makes 101 delays for each chunk. A larger step
 * costs less but may miss the delay at which the waveforms meet.
 */
const LAG_STEP_SAMPLES = 120;
const FINAL_PADDING_MS = 500;
const CHUNK_MUTE_WINDOW_MS = 260;
const SYSTEM_VAD_TAIL_MS = 300;
const HIGH_CORRELATION_BLEED = 0.7;

/**
 * For a single analysis the residual is 1 - correlation², so the limits overlap: at most 0.45 left
 * over already asks for a correlation of about 0.74. For averages over several chunks the fields
 * no longer follow from each other.
 */
const SUSPECTED_BLEED: Gate = [0.6, 0.45, 0.5, 1.3];
const STRONG_BLEED: Gate = [0.75, 0.32, 0.65, 1.25];
const PARTIAL_BLEED: Gate = [0.6, 0.45, 0.5];
const FINAL_BLEED: Gate = [0.55, 0.48, 0.45];
const DOUBLE_TALK = { correlation: 0.45, explained: 0.3, residual: 0.2, micToSystemRatio: 1.16 };

/** What is asked of a whole text: more where the machine was silent meanwhile. */
const WHILE_SPEAKING = { share: 0.3, likelyShare: 0.3, gate: [0.4, 0.6, 0.35, 1.35] as Gate };
const WHILE_SILENT = { share: 0.6, likelyShare: 0.4, gate: [0.55, 0.48, 0.45, 1.35] as Gate };

type Match = Pick<MicAnalysis, 'correlation' | 'residualRatio' | 'explainedRatio' | 'micToSystemRatio'>;

/**
 * A gate without a fourth number accepts any ratio, and a missing ratio counts as 0. A chunk
 * without a match still fails, by its correlation of 0.
 */
const passes = (
  { correlation, residualRatio, explainedRatio, micToSystemRatio }: Match,
  [leastCorrelation, mostResidual, leastExplained, mostRatio = Number.POSITIVE_INFINITY]: Gate,
): boolean =>
  correlation >= leastCorrelation &&
  residualRatio <= mostResidual &&
  explainedRatio >= leastExplained &&
  (micToSystemRatio ?? 0) <= mostRatio;

/**
 * Tells the person at the microphone from the loudspeakers that it hears, too: compares each piece of its sound with
 * what the machine had just played.
 */
export class MeetingEchoLeakDetector {
  #system: SystemEntry[] = [];
  #mic: MicAnalysis[] = [];

  reset(): void {
    this.#system = [];
    this.#mic = [];
  }

  recordSystemChunk(chunk: Uint8Array, now = Date.now()): void {
    const samples = readSamples(chunk);
    if (!samples.length) return;
    this.#system.push({ timestampMs: now, durationMs: durationOf(samples), samples, rms: rmsOf(samples) });
    this.#trim(now);
  }

  analyzeMicChunk(chunk: Uint8Array, now = Date.now()): MicAnalysis | null {
    const samples = readSamples(chunk);
    if (!samples.length) return null;
    const analysis: MicAnalysis = {
      timestampMs: now,
      durationMs: durationOf(samples),
      rms: rmsOf(samples),
      correlation: 0,
      residualRatio: 1,
      explainedRatio: 0,
      systemRms: 0,
      micToSystemRatio: null,
      state: 'clean_local',
      shouldMute: false,
    };
    if (analysis.rms >= MIN_RMS) {
      // Half a second more than the chunk itself, so that the longest delay still has a full
      // stretch to compare with.
      const played = this.#lastPlayed(samples.length + MAX_LAG_SAMPLES);
      if (played) Object.assign(analysis, compare(samples, played, analysis.rms));
      else analysis.state = 'awaiting_reference';
    }
    this.#mic.push(analysis);
    this.#trim(now);
    // The history holds this same object, so the answer is stored there as well.
    analysis.shouldMute = this.shouldMuteMicChunk(analysis, now);
    return analysis;
  }

  /** Only what is nothing but the loudspeakers. */
  shouldMuteMicChunk(analysis: MicAnalysis, now = Date.now()): boolean {
    // One chunk with two voices protects what follows, even a perfect echo: after double talk at
    // 13,100 a chunk at 13,360 is still kept, one at 13,361 may be muted.
    const bothTalked = ({ timestampMs, rms, state }: MicAnalysis) =>
      timestampMs >= now - CHUNK_MUTE_WINDOW_MS && rms >= MIN_RMS && state === 'double_talk';
    return (
      analysis.state === 'suspected_render_bleed' &&
      passes(analysis, STRONG_BLEED) &&
      !this.#mic.some(bothTalked)
    );
  }

  isSystemSpeaking(windowStart: number, windowEnd = Date.now()): boolean {
    const hasEnded = ({ timestampMs, durationMs }: SystemEntry) =>
      timestampMs + durationMs < windowStart - SYSTEM_VAD_TAIL_MS;
    // It is -1 where no piece has ended, and the slice then begins at the first one. An empty
    // history gives false.
    const quietSince = this.#system.findLastIndex(hasEnded);
    return this.#system
      .slice(quietSince + 1)
      .some(({ timestampMs, rms }) => rms >= MIN_SYSTEM_RMS && timestampMs <= windowEnd + SYSTEM_VAD_TAIL_MS);
  }

  /** What to make of a text that the microphone heard between two moments. */
  shouldSuppressMicSegment(start: number, end = Date.now()): MicVerdict {
    if (!start) return { suppress: false, reason: 'missing_start' };
    // Chunks that had no reference say nothing either way and are left out. Quiet ones stay in and
    // lower the share of matches, which makes suppression less likely.
    const heard = this.#mic.filter(
      ({ timestampMs, durationMs, state }) =>
        state !== 'awaiting_reference' &&
        timestampMs + durationMs >= start - FINAL_PADDING_MS &&
        timestampMs <= end + FINAL_PADDING_MS,
    );
    if (heard.length < 2) return { suppress: false, reason: 'insufficient_signal' };

    const systemSpeaking = this.isSystemSpeaking(start, end);
    const { share, likelyShare, gate } = systemSpeaking ? WHILE_SPEAKING : WHILE_SILENT;
    const matches = heard.filter(
      (one) => one.rms >= MIN_RMS && one.systemRms >= MIN_SYSTEM_RMS && passes(one, FINAL_BLEED),
    );
    const average = averageOf(matches);
    const matchShare = matches.length / heard.length;
    const hasDoubleTalk = heard.some(({ state }) => state === 'double_talk');
    const hasBleedEvidence =
      matches.length > 0 && (average.correlation >= HIGH_CORRELATION_BLEED || passes(average, PARTIAL_BLEED));
    // With 4 matches in 10 chunks the share is 0.4. If the machine was silent, that is enough for
    // a likely bleed but below the 0.6 needed to suppress; if it was speaking, 0.3 is enough for
    // both.
    const likelyRenderBleed = hasBleedEvidence && matchShare >= likelyShare;
    const isMixed = matchShare < share;
    const suppress = !hasDoubleTalk && !isMixed && passes(average, gate);
    // The order counts: double talk is named only where the matches don't make a bleed likely.
    // Where they do, the answer is a mixed signal, and the text is not suppressed in either case.
    const reason = () => {
      if (hasDoubleTalk && !likelyRenderBleed) return 'double_talk';
      if (isMixed) return 'mixed_signal';
      if (suppress) return 'render_bleed';
      return hasDoubleTalk ? 'mixed_signal' : 'weak_match';
    };
    return {
      suppress,
      reason: reason(),
      hasBleedEvidence,
      likelyRenderBleed,
      systemSpeaking,
      averageCorrelation: average.correlation,
      averageResidual: average.residualRatio,
      averageExplained: average.explainedRatio,
      averageMicToSystemRatio: average.micToSystemRatio,
      bleedMatchCount: matches.length,
      sampleCount: heard.length,
    };
  }

  /** The last samples that the machine played, or nothing while there aren't as many. */
  #lastPlayed(count: number): Float32Array | undefined {
    const played = new Float32Array(count);
    let start = count;
    // Fills from the back, so the newest sample always lies last. For 36,000 samples out of pieces
    // of 24,000, the newest fills 12,000 to 36,000, and the one before gives its last 12,000 to
    // the front. Pieces are joined end to end, whatever time lay between them.
    for (let i = this.#system.length - 1; i >= 0 && start > 0; i--) {
      const { samples } = this.#system[i] as SystemEntry;
      const part = samples.subarray(Math.max(samples.length - start, 0));
      start -= part.length;
      played.set(part, start);
    }
    return start === 0 ? played : undefined;
  }

  #trim(now: number): void {
    dropBefore(this.#system, now - MAX_SYSTEM_HISTORY_MS);
    dropBefore(this.#mic, now - MAX_MIC_HISTORY_MS);
  }
}

function dropBefore(history: { timestampMs: number }[], oldest: number): void {
  const kept = history.findIndex(({ timestampMs }) => timestampMs >= oldest);
  // Changes the array in place. Where no entry is recent enough the index is -1, and all of them
  // go.
  history.splice(0, kept < 0 ? history.length : kept);
}

/** Looks for the sound in what was played, up to half a second late. */
function compare(samples: Float32Array, played: Float32Array, rms: number): Partial<MicAnalysis> {
  const energy = energyOf(samples);
  let correlation = 0;
  let systemEnergy = 0;
  for (let lag = 0; lag <= MAX_LAG_SAMPLES; lag += LAG_STEP_SAMPLES) {
    // Without delay the chunk is held against the newest samples; each step moves the stretch
    // further back, until the longest delay begins at 0.
    const start = MAX_LAG_SAMPLES - lag;
    let product = 0;
    let candidate = 0;
    for (let i = 0; i < samples.length; i++) {
      const sample = played[start + i] as number;
      product += (samples[i] as number) * sample;
      candidate += sample * sample;
    }
    // Stays 0 for a stretch of pure silence, which would otherwise divide by zero. `energy` can't
    // be 0, since only chunks of at least MIN_RMS get here.
    const found = candidate && product / Math.sqrt(energy * candidate);
    if (found > correlation) {
      correlation = found;
      systemEnergy = candidate;
    }
  }
  // What is left of one signal when the other, scaled to fit best, is taken out of it.
  const residualRatio = Math.max(1 - correlation ** 2, 0);
  const systemRms = Math.sqrt(systemEnergy / samples.length);
  const match = {
    correlation,
    residualRatio,
    explainedRatio: 1 - residualRatio,
    micToSystemRatio: systemRms > 0 ? rms / systemRms : null,
  };
  return { ...match, systemRms, state: systemRms < MIN_SYSTEM_RMS ? 'clean_local' : stateOf(match) };
}

/**
 * The bleed is asked first, since a good match may pass the limits of double talk too. A
 * correlation of 0.8 leaves 0.36: at a ratio of 0.5 that is bleed, at 1.4 double talk. A
 * correlation of 0.5 explains only 0.25 and counts as the person alone.
 */
function stateOf(match: Match): MicAnalysis['state'] {
  if (passes(match, SUSPECTED_BLEED)) return 'suspected_render_bleed';
  const hasOther =
    match.residualRatio >= DOUBLE_TALK.residual ||
    (match.micToSystemRatio ?? 0) >= DOUBLE_TALK.micToSystemRatio;
  return match.correlation >= DOUBLE_TALK.correlation &&
    match.explainedRatio >= DOUBLE_TALK.explained &&
    hasOther
    ? 'double_talk'
    : 'clean_local';
}

function averageOf(matches: MicAnalysis[]): Match {
  if (!matches.length) return { correlation: 0, residualRatio: 1, explainedRatio: 0, micToSystemRatio: null };
  const mean = (field: keyof Match) =>
    matches.reduce((sum, match) => sum + (match[field] ?? 0), 0) / matches.length;
  return {
    correlation: mean('correlation'),
    residualRatio: mean('residualRatio'),
    explainedRatio: mean('explainedRatio'),
    micToSystemRatio: mean('micToSystemRatio'),
  };
}

const durationOf = (samples: Float32Array) => (samples.length / MEETING_SAMPLE_RATE) * 1000;
