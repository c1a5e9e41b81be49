/*
 * Checks how many voices are looked for, and how names given during a meeting pass to the labels
 * made after it. The first test is a table of plain calls. The second keeps its mappings in a
 * database in a temporary folder and reads them back, so it also covers the order in which old
 * ones are removed and new ones written.
 */
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/temporaryFolder.ts';
import { DatabaseManager } from '../../storage/databaseManager.ts';
import type { TranscriptSegment } from '../common/transcriptSegment.ts';
import { reconcileLiveSpeakerState, resolveSpeakerExpectation } from './speakerReconciliation.ts';

// The numbers are the expected, the invited and the heard. An expected 5 less the person at the
// microphone gives 4, whatever the others say. Without it, 3 invited win over 2 heard, and a count
// below 2 is passed over.
test.each<[string, number | null, number, number, object]>([
  ['who was expected, without the person', 5, 3, 3, { numSpeakers: 4, cap: 4 }],
  ['at most seven', 12, 0, 0, { numSpeakers: 7, cap: 7 }],
  ['who was invited', null, 3, 2, { numSpeakers: 3, cap: 3 }],
  ['who was heard', null, 1, 2, { numSpeakers: 2, cap: 2 }],
  ['as many as there are', null, 1, 1, { numSpeakers: -1, cap: 2 }],
])('how many voices to look for: %s', (_, expectedCount, invited, heard, expectation) => {
  const config = expectedCount === null ? null : { enabled: true, expectedCount };
  const participants = JSON.stringify(Array(invited).fill({ email: 'a@b.c' }));
  const observed = new Set(Array.from({ length: heard }, (_, i) => `speaker_${i}`));
  expect(resolveSpeakerExpectation(config, participants, observed)).toEqual(expectation);
});

test('names given during the meeting follow their voices, whose labels may have changed places', () => {
  const databaseManager = new DatabaseManager(temporaryFolder(), {} as never);
  const noteId = databaseManager.notes.saveNote('Standup', '', 'meeting').note.id;
  const { speakers } = databaseManager;
  speakers.setSpeakerMapping(noteId, 'speaker_0', null, 'Anna');
  speakers.setSpeakerMapping(noteId, 'speaker_1', null, 'Ivan');
  // The live voices carry no name, so the names can come only from the mappings.
  const heard = (embedding: number[]) => ({ embedding, displayName: null, profileId: null, noteId });
  const segments: TranscriptSegment[] = ['speaker_0', 'speaker_1', 'speaker_2'].map((speaker) => ({
    text: 'Hi',
    source: 'system',
    speaker,
  }));
  // The new speaker_0 is nearest to the old speaker_1 and the other way round, each at about
  // 0.995. The new speaker_2 is just as near to the old speaker_0, but that one is already taken,
  // so it stays unknown.
  const known = reconcileLiveSpeakerState(
    { speaker_0: heard([1, 0, 0]), speaker_1: heard([0, 1, 0]) },
    { speaker_0: [0.1, 1, 0], speaker_1: [1, 0.1, 0], speaker_2: [1, 0, 0.1] },
    segments,
    databaseManager,
  );
  expect([...known]).toEqual(['speaker_0', 'speaker_1']);
  expect(segments.map(({ speakerName }) => speakerName)).toEqual(['Ivan', 'Anna', undefined]);
  const names = speakers.getSpeakerMappings(noteId).map((row) => [row.speaker_id, row.display_name]);
  expect(Object.fromEntries(names)).toEqual({ speaker_0: 'Ivan', speaker_1: 'Anna' });
});
