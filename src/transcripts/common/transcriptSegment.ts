export type TranscriptSpeakerStatus = 'provisional' | 'confirmed' | 'suggested' | 'locked';
export type TranscriptSpeakerLockSource = 'user' | 'diarization' | 'suggestion';

/** Who said it, and how sure that is. */
export interface TranscriptSpeaker {
  /** `you` at the microphone, `speaker_0` and so on for the other voices. */
  speaker?: string | null;
  speakerName?: string | null;
  /** `speaker` stands in until it is known who that is. */
  speakerIsPlaceholder?: boolean | null;
  suggestedName?: string | null;
  suggestedProfileId?: number | null;
  speakerStatus?: TranscriptSpeakerStatus | null;
  speakerLocked?: boolean | null;
  speakerLockSource?: TranscriptSpeakerLockSource | null;
}

/** What was said in one piece. */
export interface TranscriptSegment extends TranscriptSpeaker {
  /** Tells it from the others of its list, in memory only. */
  id?: string;
  text: string;
  source: 'mic' | 'system';
  /** Until the speakers were told apart in epoch milliseconds, from then on in seconds since the sound began. */
  timestamp?: number | null;
}

export const SPEAKER_STATE_FIELDS = [
  'speaker',
  'speakerName',
  'speakerIsPlaceholder',
  'suggestedName',
  'suggestedProfileId',
  'speakerStatus',
  'speakerLocked',
  'speakerLockSource',
] as const satisfies (keyof TranscriptSpeaker)[];

const STORED_FIELDS = ['text', 'source', 'timestamp', ...SPEAKER_STATE_FIELDS] as const;

/** As they may be stored, by earlier versions too. */
const STATUSES: Record<string, TranscriptSpeakerStatus> = {
  provisional: 'provisional',
  confirmed: 'confirmed',
  suggested: 'suggested',
  locked: 'locked',
  suggested_profile: 'suggested',
  user_locked: 'locked',
  uncertain_overlap: 'provisional',
};

const storedStatus = ({ speakerStatus }: TranscriptSpeaker) =>
  speakerStatus && Object.hasOwn(STATUSES, speakerStatus) ? STATUSES[speakerStatus] : undefined;

export const isTranscriptSpeakerLocked = (segment: TranscriptSpeaker): boolean =>
  segment.speakerLocked === true ||
  segment.speakerLockSource === 'user' ||
  storedStatus(segment) === 'locked';

/** Settles what the speaker's fields say of each other. */
export function normalizeTranscriptSegment<T extends TranscriptSegment>(segment: T): T {
  const isLocked = isTranscriptSpeakerLocked(segment);
  return {
    ...segment,
    speakerStatus: isLocked ? 'locked' : (storedStatus(segment) ?? impliedStatus(segment)),
    speakerLocked: isLocked,
    speakerLockSource: isLocked ? (segment.speakerLockSource ?? 'user') : segment.speakerLockSource,
  };
}

function impliedStatus(segment: TranscriptSegment): TranscriptSpeakerStatus | undefined {
  const { source, speaker, speakerName, speakerIsPlaceholder, suggestedName } = segment;
  if (suggestedName && !speakerName) return 'suggested';
  if (source === 'system' && speakerIsPlaceholder === true) return 'provisional';
  return speaker && speaker !== 'you' ? 'confirmed' : undefined;
}

export const normalizeTranscriptSegments = <T extends TranscriptSegment>(segments: T[]): T[] =>
  segments.map(normalizeTranscriptSegment);

export const applyTranscriptSpeakerPatch = <T extends TranscriptSegment>(
  segment: T,
  patch: TranscriptSpeaker,
): T => normalizeTranscriptSegment({ ...segment, ...patch });

/** From here on only the person changes who this was. */
export const lockTranscriptSpeaker = <T extends TranscriptSegment>(
  segment: T,
  patch: TranscriptSpeaker = {},
): T =>
  applyTranscriptSpeakerPatch(segment, {
    ...patch,
    speakerLocked: true,
    speakerStatus: 'locked',
    speakerLockSource: 'user',
  });

/** The new segment; of its speaker, what it doesn't tell and what was locked comes from the one before. */
function mergeSpeakerFields(existing: TranscriptSegment, incoming: TranscriptSegment): TranscriptSegment {
  const known = Object.fromEntries(
    SPEAKER_STATE_FIELDS.filter((field) => existing[field] !== undefined).map((field) => [
      field,
      existing[field],
    ]),
  );
  const told = Object.fromEntries(Object.entries(incoming).filter(([, value]) => value !== undefined));
  const merged = isTranscriptSpeakerLocked(existing) ? { ...told, ...known } : { ...known, ...told };
  return normalizeTranscriptSegment(merged as unknown as TranscriptSegment);
}

const matchKey = ({ source, timestamp, text }: TranscriptSegment) =>
  [source, timestamp ?? '', text.trim().replace(/\s+/g, ' ')].join('|');

/** Brings a later list, such as the one with the speakers told apart, into an earlier one. */
export function mergeTranscriptSegments(
  existing: TranscriptSegment[],
  incoming: TranscriptSegment[],
): TranscriptSegment[] {
  const withId = (segment: TranscriptSegment, index: number) =>
    normalizeTranscriptSegment({ ...segment, id: segment.id || `merged-${index}` });
  if (!existing.length) return incoming.map(withId);

  const free = new Set(existing.keys());
  const byId = new Map(existing.map(({ id }, index) => [id || index, [index]]));
  const byKey = Map.groupBy(existing.keys(), (index) => matchKey(existing[index] as TranscriptSegment));
  const bySaid = Map.groupBy(existing.keys(), (index) => {
    const { source, text } = existing[index] as TranscriptSegment;
    return `${source}|${text}`;
  });
  const firstFree = (indexes: number[] = []) => indexes.find((index) => free.has(index));

  const merged = normalizeTranscriptSegments(existing);
  const added: TranscriptSegment[] = [];
  for (const [index, segment] of incoming.entries()) {
    const match =
      firstFree(byId.get(segment.id || '')) ??
      firstFree(byKey.get(matchKey(segment))) ??
      firstFree(bySaid.get(`${segment.source}|${segment.text}`));
    if (match === undefined) {
      added.push(withId(segment, index));
      continue;
    }
    free.delete(match);
    merged[match] = mergeSpeakerFields(existing[match] as TranscriptSegment, segment);
  }
  return [...merged, ...added];
}

/** As a note keeps them. */
export const serializeTranscriptSegments = (segments: TranscriptSegment[]): string =>
  JSON.stringify(segments, STORED_FIELDS as unknown as string[]);

/** What is no list at all holds no segments; a damaged one fails. */
export function readTranscriptSegments(stored: string): TranscriptSegment[] {
  if (!stored.startsWith('[')) return [];
  return (JSON.parse(stored) as TranscriptSegment[]).map((segment, index) => {
    const kept = STORED_FIELDS.filter((field) => field in segment).map((field) => [field, segment[field]]);
    return normalizeTranscriptSegment({ id: `stored-${index}`, ...Object.fromEntries(kept) });
  });
}
