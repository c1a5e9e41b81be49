/*
 * Pins how segments settle their speaker's status, how a later transcript is merged into an
 * earlier one, and what survives being stored as text. `said` builds the segments, from the
 * system's sound unless a case overrides that.
 */
import { expect, test } from 'vitest';
import {
  lockTranscriptSpeaker,
  mergeTranscriptSegments,
  normalizeTranscriptSegment,
  readTranscriptSegments,
  serializeTranscriptSegments,
  type TranscriptSegment,
} from './transcriptSegment.ts';

const said = (text: string, more: Partial<TranscriptSegment> = {}): TranscriptSegment => ({
  text,
  source: 'system',
  ...more,
});

// A lock outranks a stored status, which outranks what the names imply; a lock source of
// `diarization` doesn't lock anything.
test.each<[object, string | undefined, boolean]>([
  [{ speakerStatus: 'user_locked' }, 'locked', true],
  [{ speakerLockSource: 'user' }, 'locked', true],
  [{ speakerLockSource: 'diarization', speaker: 'speaker_0' }, 'confirmed', false],
  [{ speakerStatus: 'suggested_profile' }, 'suggested', false],
  [{ suggestedName: 'Anna' }, 'suggested', false],
  [{ suggestedName: 'Anna', speakerName: 'Ivan', speaker: 'speaker_0' }, 'confirmed', false],
  [{ speaker: 'speaker_0', speakerIsPlaceholder: true }, 'provisional', false],
  [{ speaker: 'you', source: 'mic' }, undefined, false],
])('%j has the status %s', (segment, speakerStatus, speakerLocked) => {
  expect(normalizeTranscriptSegment(said('a', segment))).toMatchObject({ speakerStatus, speakerLocked });
});

test('a later list brings its texts and times, and leaves the speakers that a person fixed', () => {
  const before = [
    lockTranscriptSpeaker(said('Hello', { id: '1', timestamp: 1.8e12 }), { speakerName: 'Anna' }),
    said('Yes.', { id: '2', speaker: 'speaker_0' }),
    said('Yes.', { id: '3', speaker: 'speaker_1' }),
  ];
  // The first has another time, so it is found by source and text. The next two take the earlier
  // `Yes.` segments in turn, outer spaces ignored, and the last finds none left and is added, with
  // an id from its place in this list, 3.
  const after = [
    said('Hello', { timestamp: 2, speaker: 'speaker_4', speakerName: 'Ivan' }),
    said(' Yes. ', { speakerName: 'Ivan' }),
    said('Yes.'),
    said('Yes.', { timestamp: 9 }),
  ];
  expect(mergeTranscriptSegments(before, after)).toMatchObject([
    { text: 'Hello', timestamp: 2, speaker: 'speaker_4', speakerName: 'Anna', speakerLocked: true },
    { text: ' Yes. ', speaker: 'speaker_0', speakerName: 'Ivan' },
    { text: 'Yes.', speaker: 'speaker_1' },
    { text: 'Yes.', timestamp: 9, id: 'merged-3' },
  ]);
});

test('a stored list comes back as it was, without what only the meeting needed', () => {
  const segment = {
    ...said('Hi', { timestamp: 3.2, speaker: 'you', speakerName: null }),
    id: 'x',
    hasBleedEvidence: true,
  };
  const stored = serializeTranscriptSegments([segment]);
  // The list of stored fields drops `id` and `hasBleedEvidence` and sets the order; null is kept.
  expect(stored).toBe('[{"text":"Hi","source":"system","timestamp":3.2,"speaker":"you","speakerName":null}]');
  expect(readTranscriptSegments(stored)).toEqual([
    { id: 'stored-0', ...JSON.parse(stored)[0], speakerLocked: false },
  ]);
  // The leading space means the text doesn't begin with `[`, so it is never parsed.
  expect(readTranscriptSegments(' []')).toEqual([]);
  expect(() => readTranscriptSegments('[null]')).toThrow();
});
