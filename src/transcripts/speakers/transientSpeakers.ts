import { debugLogger } from '../../base/debugLogger.ts';
import type { LiveSpeakerState } from './speakerReconciliation.ts';
import { cosineSimilarity } from './voiceMath.ts';

const MATCH_THRESHOLD = 0.65;
/** How much nearer the best has to be than the second. */
const MATCH_MARGIN = 0.03;

export interface TransientSpeaker {
  id: string;
  /** The mean of the samples of its voice. */
  centroid: Float32Array;
  count: number;
  displayName: string | null;
  profileId: number | null;
  noteId: number | null;
}

export interface SpeakerMerge {
  keep: string;
  remove: string;
  displayName: string | null;
  similarity: number;
}

/** The one whose voice it is, unless another is nearly as near. */
export function findMatch<T>(
  voice: ArrayLike<number>,
  candidates: Iterable<T>,
  voiceOf: (candidate: T) => ArrayLike<number>,
): T | undefined {
  let match: T | undefined;
  let [best, second] = [0, 0];
  for (const candidate of candidates) {
    const similarity = cosineSimilarity(voice, voiceOf(candidate));
    if (similarity > best) [match, best, second] = [candidate, similarity, best];
    else second = Math.max(second, similarity);
  }
  return best >= MATCH_THRESHOLD && best - second >= MATCH_MARGIN ? match : undefined;
}

/** The voices of one meeting, in the order in which they were first heard. */
export class TransientSpeakers {
  #speakers: TransientSpeaker[] = [];
  #nextIndex = 0;

  get = (id: string): TransientSpeaker | undefined => this.#speakers.find((speaker) => speaker.id === id);

  findByVoice = (voice: Float32Array) => findMatch(voice, this.#speakers, ({ centroid }) => centroid);

  findByProfile = (profileId: number) => this.#speakers.find((speaker) => speaker.profileId === profileId);

  /** One more, or, when there may be no more, the nearest. */
  assign(voice: Float32Array, maxSpeakers: number): TransientSpeaker {
    if (this.#speakers.length >= maxSpeakers) {
      const similarities = this.#speakers.map(({ centroid }) => cosineSimilarity(voice, centroid));
      const nearest = this.#speakers[similarities.indexOf(Math.max(...similarities))] as TransientSpeaker;
      addSample(nearest, voice);
      return nearest;
    }
    const id = `speaker_${this.#nextIndex++}`; // never used again: what was said under it stays its own
    const speaker = {
      id,
      centroid: voice.slice(),
      count: 1,
      displayName: null,
      profileId: null,
      noteId: null,
    };
    this.#speakers.push(speaker);
    return speaker;
  }

  /** Makes one of those who have turned out to sound alike. */
  recluster(): SpeakerMerge[] {
    const merges: SpeakerMerge[] = [];
    const start = this.#speakers.map((speaker) => ({ speaker, centroid: speaker.centroid }));
    for (const [index, a] of start.entries()) {
      for (const b of start.slice(index + 1)) {
        if (!this.#speakers.includes(a.speaker)) break;
        const similarity = cosineSimilarity(a.centroid, b.centroid);
        if (!this.#speakers.includes(b.speaker) || similarity < MATCH_THRESHOLD) continue;
        const [keep, remove] = chooseKept(a.speaker, b.speaker);
        merges.push(this.#merge(keep, remove, similarity));
      }
    }
    return merges;
  }

  getState = (): LiveSpeakerState =>
    Object.fromEntries(
      this.#speakers.map(({ id, centroid, displayName, profileId, noteId }) => [
        id,
        { embedding: [...centroid], displayName, profileId, noteId },
      ]),
    );

  #merge(keep: TransientSpeaker, remove: TransientSpeaker, similarity: number): SpeakerMerge {
    const ids = { keep: keep.id, remove: remove.id };
    const counts = { keepCount: keep.count, removeCount: remove.count };
    const details = { ...ids, similarity: similarity.toFixed(3), ...counts };
    debugLogger.info('Speaker recluster merge', details, 'speaker');
    const count = keep.count + remove.count;
    keep.centroid = keep.centroid.map(
      (value, i) => (value * keep.count + (remove.centroid[i] as number) * remove.count) / count,
    );
    keep.count = count;
    keep.displayName ||= remove.displayName;
    keep.profileId ??= remove.profileId;
    keep.noteId ??= remove.noteId;
    this.#speakers = this.#speakers.filter((speaker) => speaker !== remove);
    return { ...ids, displayName: keep.displayName, similarity };
  }
}

export function addSample(speaker: TransientSpeaker, voice: Float32Array): void {
  const { count } = speaker;
  speaker.centroid = speaker.centroid.map((value, i) => (value * count + (voice[i] as number)) / (count + 1));
  speaker.count++;
}

/** The one with a name, or else the one that was heard more often. */
function chooseKept(
  a: TransientSpeaker,
  b: TransientSpeaker,
): [keep: TransientSpeaker, remove: TransientSpeaker] {
  if (!a.displayName === !b.displayName) return a.count >= b.count ? [a, b] : [b, a];
  return a.displayName ? [a, b] : [b, a];
}
