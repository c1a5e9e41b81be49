import type { TranscriptSegment } from '../common/transcriptSegment.ts';
import type { StoredSegment } from '../session/storedSegment.ts';
import { buildMergedCandidates, transcriptsLooselyOverlap, transcriptsOverlap } from '../transcriptText.ts';
import { applyConfirmedSpeaker } from './speakerAssignmentPolicy.ts';

/** A stretch of one voice, in seconds. */
export interface DiarizedStretch {
  start: number;
  end: number;
  speaker: string;
}

/** What the meeting told of a text may be missing. */
export type Segment = TranscriptSegment & Partial<StoredSegment>;

const POST_MERGE_CONTEXT_WINDOW_S = 6;
const POST_MERGE_CONTEXT_MERGE_LIMIT = 3;
const LAST_SPAN_S = 2.5;

const LINE = /^(\d+(?:\.\d*)?)\s+--\s+(\d+(?:\.\d*)?)\s+(speaker_\d+)$/;

/** Everything else that the program prints is for people. */
export const parseDiarization = (output: string): DiarizedStretch[] =>
  output.split('\n').flatMap((line) => {
    const [, start, end, speaker] = LINE.exec(line.trim()) ?? [];
    return speaker ? [{ start: Number(start), end: Number(end), speaker }] : [];
  });

const speakersOf = (stretches: DiarizedStretch[]) => [...new Set(stretches.map(({ speaker }) => speaker))];

/** Keeps the voices that spoke longest; what the others said goes to the first of them. */
export function capSpeakerClusters(stretches: DiarizedStretch[], cap: number): DiarizedStretch[] {
  const totalOf = (speaker: string) =>
    stretches.reduce((sum, one) => (one.speaker === speaker ? sum + one.end - one.start : sum), 0);
  const speakers = speakersOf(stretches);
  if (!cap || speakers.length <= cap) return stretches;
  const totals = new Map(speakers.map((speaker) => [speaker, totalOf(speaker)]));
  const ranked = speakers.toSorted((a, b) => (totals.get(b) as number) - (totals.get(a) as number));
  const kept = ranked.slice(0, cap);
  return stretches.map((one) =>
    kept.includes(one.speaker) ? one : { ...one, speaker: ranked[0] as string },
  );
}

/** The voices by the order in which they first spoke. */
export function renumber(stretches: DiarizedStretch[]): DiarizedStretch[] {
  const speakers = speakersOf(stretches);
  return stretches.map((one) => ({ ...one, speaker: `speaker_${speakers.indexOf(one.speaker)}` }));
}

/** Without the texts from the microphone that were doubtful then, and repeat what the machine played. */
export function dedupeMicAgainstSystem<T extends Segment>(segments: T[]): T[] {
  const system = segments.filter(({ source, text }) => source === 'system' && text);
  return segments.filter(
    ({ source, text, timestamp, suppressionReason, hasBleedEvidence, likelyRenderBleed }) => {
      const bothTalked = suppressionReason === 'double_talk';
      if (source !== 'mic' || !text || !(bothTalked || hasBleedEvidence || likelyRenderBleed)) return true;
      const candidates = buildMergedCandidates({
        segments: system.map((one) => ({ text: one.text, timestamp: one.timestamp ?? Number.NaN })),
        timestamp: timestamp ?? Number.NaN,
        windowMs: POST_MERGE_CONTEXT_WINDOW_S,
        mergeLimit: POST_MERGE_CONTEXT_MERGE_LIMIT,
      });
      const test = bothTalked ? transcriptsLooselyOverlap : transcriptsOverlap;
      return !candidates.some((candidate) => test(text, candidate));
    },
  );
}

/** Says who spoke, in a copy of the transcript. Its times are seconds in the sound that the stretches are of. */
export function mergeWithTranscript<T extends Segment>(transcript: T[], stretches: DiarizedStretch[]): T[] {
  const segments = dedupeMicAgainstSystem(transcript).map((segment) => ({ ...segment }));
  if (!stretches.length) return segments;
  for (const [index, segment] of segments.entries()) {
    const span = segment.source === 'system' && spanOf(segments, index);
    const speaker = segment.source === 'mic' ? 'you' : span && findVoice(stretches, span);
    if (speaker) applyConfirmedSpeaker(segment, { speaker, speakerIsPlaceholder: false });
  }
  return segments;
}

/** Where its sound lies, or else the time until the next text. */
function spanOf(segments: Segment[], index: number): { start: number; end: number } | undefined {
  const { sound, timestamp: start } = segments[index] as Segment;
  if (sound) return sound;
  if (typeof start !== 'number') return undefined;
  const next = segments
    .slice(index + 1)
    .find(({ source, timestamp }) => source === 'system' && typeof timestamp === 'number');
  return { start, end: next?.timestamp ?? start + LAST_SPAN_S };
}

/** The voice that has most of the span, or else the nearest. */
function findVoice(stretches: DiarizedStretch[], span: { start: number; end: number }): string {
  const middle = (span.start + span.end) / 2;
  const overlap = ({ start, end }: DiarizedStretch) => Math.min(span.end, end) - Math.max(span.start, start);
  const distance = ({ start, end }: DiarizedStretch) => Math.max(start - middle, middle - end, 0);
  const most = (measure: (stretch: DiarizedStretch) => number) =>
    stretches.reduce((best, next) => (measure(next) > measure(best) ? next : best));
  const longest = most(overlap);
  return (overlap(longest) > 0 ? longest : most((stretch) => -distance(stretch))).speaker;
}
