import { debugLogger } from '../../base/debugLogger.ts';
import { buildMergedCandidates, transcriptsLooselyOverlap, transcriptsOverlap } from '../transcriptText.ts';
import type { StoredSegment } from './storedSegment.ts';

const DUPLICATE_TRANSCRIPT_WINDOW_MS = 6000;
const DUPLICATE_TRANSCRIPT_MERGE_LIMIT = 3;
const LOCAL_RISKY_MIC_SEGMENT_HOLDBACK_MS = 4500;
const MEETING_STARTUP_WARMUP_MS = 1500;
const RACING_MS = 4000;

/** What the sound told of a text from the microphone; too little of it tells nothing. */
export interface MicSuppression {
  reason: string | null;
  hasBleedEvidence?: boolean;
  likelyRenderBleed?: boolean;
  systemSpeaking?: boolean;
  averageCorrelation?: number;
  averageResidual?: number;
}

interface SystemText {
  text: string;
  timestamp: number;
}

interface HeldText {
  text: string;
  timestamp: number;
  /** Missing where nothing is doubtful, and the text only waits for those before it. */
  suppression?: MicSuppression;
  releaseAt: number;
  commit: () => void;
}

/** What the log tells of a text: not what somebody said. */
export const forLog = (text: string, { averageCorrelation, averageResidual }: MicSuppression) => ({
  chars: text.length,
  averageCorrelation: averageCorrelation?.toFixed(3),
  averageResidual: averageResidual?.toFixed(3),
});

/**
 * Decides by the words whether a text from the microphone only repeats what the machine played. A doubtful one is held
 * back for a while, as the machine's own text may come later.
 */
export class MicTexts {
  readonly #segments: StoredSegment[];
  readonly #startedAt = Date.now();
  /** In the order of their release: all wait equally long. */
  #held: HeldText[] = [];
  #timer?: NodeJS.Timeout;

  /** `segments` is the meeting's transcript; texts that were taken back go from it. */
  constructor(segments: StoredSegment[]) {
    this.#segments = segments;
  }

  shouldSkipDuplicateMicSegment(text: string, timestamp: number, suppression: MicSuppression): boolean {
    const looksLikeBleed = suppression.likelyRenderBleed || suppression.hasBleedEvidence;
    if (looksLikeBleed && this.#repeatsSystem(text, timestamp, transcriptsOverlap)) return true;
    return (
      suppression.reason === 'double_talk' && this.#repeatsSystem(text, timestamp, transcriptsLooselyOverlap)
    );
  }

  hasRiskyMicDuplicateProfile(suppression: MicSuppression): boolean {
    const isWarmingUp = Date.now() - this.#startedAt < MEETING_STARTUP_WARMUP_MS;
    return isWarmingUp || suppression.systemSpeaking === true || isSuspicious(suppression);
  }

  queuePendingMicFinal(held: Required<Omit<HeldText, 'releaseAt'>>): void {
    this.#held.push({ ...held, releaseAt: Date.now() + LOCAL_RISKY_MIC_SEGMENT_HOLDBACK_MS });
    this.#schedule();
  }

  /** At once, or right after those that are held back: a person's words stay in order. */
  commitInTurn(said: Pick<HeldText, 'text' | 'timestamp' | 'commit'>): void {
    const last = this.#held.at(-1);
    if (last) this.#held.push({ ...said, releaseAt: last.releaseAt });
    else said.commit();
  }

  /** Decides those whose time has come, or all. */
  flushPendingMicFinals(force = false): void {
    const now = Date.now();
    const due = this.#held.filter(({ releaseAt }) => force || releaseAt <= now);
    this.#held = this.#held.filter((held) => !due.includes(held));
    this.#schedule();
    for (const { text, timestamp, suppression, commit } of due) {
      if (!suppression) {
        commit();
        continue;
      }
      const details = forLog(text, suppression);
      if (this.shouldSkipDuplicateMicSegment(text, timestamp, suppression)) {
        log('Dropping buffered mic segment after system context confirmed duplicate', details);
      } else if (suppression.hasBleedEvidence) {
        log('Dropping flagged-bleed mic segment after holdback', details);
      } else {
        log('Releasing buffered mic segment after duplicate holdback', details);
        commit();
      }
    }
  }

  /** Those that the machine's text says too; they are never heard of again. */
  removePendingMicFinalsFor(system: SystemText): HeldText[] {
    const claimed = this.#held.filter(
      ({ text, timestamp, suppression }) =>
        suppression && this.#repeatsSystem(text, timestamp, testFor(suppression.reason), system),
    );
    this.#held = this.#held.filter((held) => !claimed.includes(held));
    this.#schedule();
    return claimed;
  }

  /** Doubtful texts that came in just before the machine's own, newest first. */
  removeRacingMicEntriesFor(system: SystemText): StoredSegment[] {
    const racing = this.#segments.filter(
      (segment) =>
        segment.source === 'mic' &&
        Math.abs(segment.timestamp - system.timestamp) <= RACING_MS &&
        isSuspicious({ ...segment, reason: segment.suppressionReason }) &&
        this.#repeatsSystem(segment.text, segment.timestamp, testFor(segment.suppressionReason), system),
    );
    for (const segment of racing) this.#segments.splice(this.#segments.indexOf(segment), 1);
    return racing.reverse();
  }

  resetPendingMicFinals(): void {
    this.#held = [];
    this.#schedule();
  }

  #repeatsSystem(
    text: string,
    timestamp: number,
    test: typeof transcriptsOverlap,
    extraSegment?: SystemText,
  ): boolean {
    const candidates = buildMergedCandidates({
      segments: this.#segments.filter(({ source }) => source === 'system'),
      timestamp,
      windowMs: DUPLICATE_TRANSCRIPT_WINDOW_MS,
      mergeLimit: DUPLICATE_TRANSCRIPT_MERGE_LIMIT,
      extraSegment,
    });
    return candidates.some((candidate) => test(text, candidate));
  }

  #schedule(): void {
    clearTimeout(this.#timer);
    const [next] = this.#held;
    if (next) this.#timer = setTimeout(() => this.flushPendingMicFinals(), next.releaseAt - Date.now());
  }
}

const log = (message: string, details: object) => debugLogger.debug(message, details, 'meeting');

const isSuspicious = ({ reason, hasBleedEvidence, likelyRenderBleed }: MicSuppression): boolean =>
  reason === 'double_talk' || hasBleedEvidence === true || likelyRenderBleed === true;

/** Of what both said at once only some words arrive. */
const testFor = (reason: string | null) =>
  reason === 'double_talk' ? transcriptsLooselyOverlap : transcriptsOverlap;
