/*
 * Checks how names given to voices spread between notes, against a real database in a temporary
 * folder. Each test saves meetings with made-up voices, names a speaker or lets the invitations do
 * it, and reads the names back from the stored transcripts. Spreading a name is work put off until
 * after the reply, so tests wait for afterReply.done() before they look.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AfterReply } from '../../storage/afterReply.ts';
import { DatabaseManager } from '../../storage/databaseManager.ts';
import type { TranscriptSegment } from '../common/transcriptSegment.ts';
import { SpeakerNaming } from './speakerNaming.ts';
import { speakerRequests } from './speakerRequests.ts';

let folder: string;
let database: DatabaseManager;
let afterReply: AfterReply;
let requests: ReturnType<typeof speakerRequests>;
const updated = vi.fn();
/**
 * Knows no live voice, so the voices in these tests come from saveNoteSpeakerEmbeddings alone.
 */
const heard = { getSpeakerEmbedding: () => null, mapSpeaker: vi.fn() };
// A new folder and database for each test, so no profile or note carries over.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vorlen-naming-'));
  database = new DatabaseManager(folder, {} as never);
  afterReply = new AfterReply();
  const naming = new SpeakerNaming(
    { databaseManager: database, afterReply, noteChanges: { updated } as never },
    heard,
  );
  requests = speakerRequests(database, naming);
});
afterEach(() => rmSync(folder, { recursive: true }));

const ANNA = [1, 0, 0];
/**
 * Has length 1 like the others; its cosine with ANNA is 0.8, and IVAN's with both is 0. So it is
 * close to Anna without being equal.
 */
const LIKE_ANNA = [0.8, 0.6, 0];
const IVAN = [0, 0, 1];

function saveMeeting(segments: Partial<TranscriptSegment>[], participants: object[] = []): number {
  const { note } = database.notes.saveNote('Standup', '', 'meeting');
  database.notes.updateNote(note.id, {
    transcript: JSON.stringify(segments.map((segment) => ({ text: 'Hi', source: 'system', ...segment }))),
    participants: JSON.stringify(participants),
  });
  return note.id;
}

const namesIn = (noteId: number) =>
  JSON.parse(database.notes.getNote(noteId)?.transcript ?? '[]').map(
    ({ speakerName }: TranscriptSegment) => speakerName,
  );

test('a voice that got a name has it in every other note, where nobody gave another', async () => {
  // Two notes with the same speakers: one to name, one to see the name arrive. The third segment
  // already has another name, which must stay.
  const [first, second] = [0, 1].map(() =>
    saveMeeting([
      { speaker: 'speaker_0' },
      { speaker: 'speaker_1' },
      { speaker: 'speaker_0', speakerName: 'Boss' },
    ]),
  ) as [number, number];
  requests.saveNoteSpeakerEmbeddings(first, { speaker_0: ANNA, speaker_1: IVAN });
  requests.saveNoteSpeakerEmbeddings(second, { speaker_0: LIKE_ANNA, speaker_1: IVAN });

  const { profileId } = requests.setSpeakerMapping(first, 'speaker_0', 'Anna');
  await afterReply.done();
  expect(namesIn(first)).toEqual([undefined, undefined, 'Boss']); // its window renames it
  expect(namesIn(second)).toEqual(['Anna', undefined, 'Boss']);
  expect(requests.getSpeakerMappings(second)).toEqual([
    { note_id: second, speaker_id: 'speaker_0', profile_id: profileId, display_name: 'Anna' },
  ]);
  // An unknown profile is answered with an error, not thrown.
  expect(requests.attachSpeakerEmail(99, 'a@b.c')).toEqual({
    success: false,
    error: 'Speaker profile 99 not found',
  });
});

// The entry marked self doesn't count, so the first case leaves one other person, whose address
// serves as the name. With two others nobody can tell whose voice it is, and the placeholder
// stays.
test.each([
  ['one other', [{ email: 'me@b.c', self: true }, { email: ' Ivan@b.c ' }], ['Ivan@b.c', undefined]],
  ['two others', [{ email: 'ivan@b.c' }, { email: 'anna@b.c' }], ['?', undefined]],
])('in a meeting with %s, the voices of the machine get their name: %j', async (_, participants, names) => {
  const noteId = saveMeeting(
    [
      { speaker: 'speaker_0', speakerName: '?', speakerIsPlaceholder: true },
      { speaker: 'you', source: 'mic' },
    ],
    participants,
  );
  requests.saveNoteSpeakerEmbeddings(noteId, { speaker_0: IVAN, you: ANNA });
  await afterReply.done();
  // The address was entered with spaces around it, so names are compared trimmed.
  expect(namesIn(noteId).map((name?: string) => name?.trim())).toEqual(names);
  // A note whose names stay the same must not be announced as changed.
  expect(updated).toHaveBeenCalledTimes(names[0] === '?' ? 0 : 1);
  // The mock is shared by the cases, so its calls are cleared for the next one.
  updated.mockClear();
});

test('without a voice only the note learns the name', () => {
  // No embeddings are saved for this note, so there is nothing to make a profile from.
  const noteId = saveMeeting([]);
  expect(requests.setSpeakerMapping(noteId, 'speaker_0', 'Anna')).toEqual({ success: true, profileId: null });
  expect(requests.getSpeakerProfiles()).toEqual([]);
});
