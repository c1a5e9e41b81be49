/*
 * Tries the speaker records on a real database file: how samples blend, when two profiles become
 * one and which notes have voices without a name. Each test starts in a new folder with two notes,
 * which mappings and embeddings refer to as 1 and 2. Voices are vectors of one to three numbers,
 * so that each blend can be worked out by hand.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { bytesOf, floatsOf } from '../base/floatBytes.ts';
import { Database } from './database.ts';
import { speakerRecords } from './speakerRecords.ts';

let folder: string;
let speakers: ReturnType<typeof speakerRecords>;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vorlen-speakers-'));
  const database = new Database(join(folder, 'transcriptions.db'));
  database.run('', (sql) => sql.run`INSERT INTO notes (title) VALUES ('Standup'), ('Review')`);
  speakers = speakerRecords(database);
});
afterEach(() => rmSync(folder, { recursive: true }));

const voice = (...values: number[]) => bytesOf(Float32Array.from(values));

/** Who is known, with the voice to two places. */
const known = () =>
  speakers.getSpeakerProfiles(true).map(({ display_name, email, sample_count, embedding }) => ({
    name: display_name,
    email,
    samples: sample_count,
    voice: Array.from(floatsOf(embedding), (value) => Math.round(value * 100) / 100),
  }));

test('a further sample is blended into the voice that bears the id, else the address, else the name', () => {
  const { id } = speakers.upsertSpeakerProfile('Ann', ' Ann@Example.com ', voice(1, 0));
  // Without an address the name finds the profile. The new sample counts 0.3: 1 * 0.7 + 0 * 0.3 =
  // 0.7, and 0 * 0.7 + 1 * 0.3 = 0.3.
  speakers.upsertSpeakerProfile('Ann', null, voice(0, 1));
  expect(known()).toEqual([{ name: 'Ann', email: 'ann@example.com', samples: 2, voice: [0.7, 0.3] }]);
  // This sample equals the known voice, so only the name and the count change: here the address
  // finds the profile, in the next call the id. An empty address leaves the old one in place.
  speakers.upsertSpeakerProfile('Anna', 'ANN@example.com', voice(0.7, 0.3));
  speakers.upsertSpeakerProfile('Annie', '', voice(0.7, 0.3), id);
  expect(known()).toEqual([{ name: 'Annie', email: 'ann@example.com', samples: 4, voice: [0.7, 0.3] }]);
  // Names are compared with their capitals, so this is a new profile.
  speakers.upsertSpeakerProfile('annie', null, voice(0, 1));
  expect(known()).toHaveLength(2);
});

test('an address makes one voice of two, weighed by their samples, also in the notes', () => {
  const ann = speakers.upsertSpeakerProfile('Ann', 'ann@example.com', voice(1, 0));
  speakers.upsertSpeakerProfile('Ann', null, voice(1, 0));
  speakers.upsertSpeakerProfile('Ann', null, voice(1, 0));
  const guest = speakers.upsertSpeakerProfile('Guest', null, voice(0, 1));
  speakers.setSpeakerMapping(1, 'speaker_0', guest.id, 'Guest');
  // Ann has three samples and the guest one, so the voice is (1 * 3 + 0 * 1) / 4 = 0.75 and (0 * 3
  // + 1 * 1) / 4 = 0.25. The guest's mapping moves to Ann and takes her name.
  speakers.attachEmailToProfile(guest.id, 'Ann@example.com');
  expect(known()).toEqual([{ name: 'Ann', email: 'ann@example.com', samples: 4, voice: [0.75, 0.25] }]);
  expect(speakers.getSpeakerMappings(1)).toEqual([
    { note_id: 1, speaker_id: 'speaker_0', profile_id: ann.id, display_name: 'Ann' },
  ]);
});

test('saving a voice under an address that another one holds makes one of them; the saved one wins a tie', () => {
  const { id } = speakers.upsertSpeakerProfile('Guest', null, voice(1, 0));
  const ann = speakers.upsertSpeakerProfile('Ann', 'ann@example.com', voice(0, 1));
  speakers.upsertSpeakerProfile('Ann', null, voice(0, 1));
  // This is the guest's second sample, and Ann has two as well. The merge starts from the profile
  // as just saved, so the name is Bea, and two equal weights give 0.5 each.
  expect(speakers.upsertSpeakerProfile('Bea', 'ann@example.com', voice(1, 0), id)).toMatchObject({ id });
  expect(known()).toEqual([{ name: 'Bea', email: 'ann@example.com', samples: 4, voice: [0.5, 0.5] }]);
  expect(() => speakers.attachEmailToProfile(ann.id, null)).toThrow(`Speaker profile ${ann.id} not found`);
  // A blank address counts as none and clears the one that was there.
  expect(speakers.attachEmailToProfile(id, ' ').email).toBeNull();
});

test('a voice of another model takes the place of the old one', () => {
  speakers.upsertSpeakerProfile('Ann', null, voice(1, 0));
  // Three numbers can't be blended with two: the new sample is kept as it is, but the count still
  // goes up.
  speakers.upsertSpeakerProfile('Ann', null, voice(1, 2, 3));
  expect(known()).toMatchObject([{ samples: 2, voice: [1, 2, 3] }]);
});

test('notes tell whose voice still has no name', () => {
  speakers.saveNoteSpeakerEmbeddings(1, { a: voice(1), b: voice(2) });
  // Saving again replaces b and adds c, but leaves a, which is not in this call.
  speakers.saveNoteSpeakerEmbeddings(1, { b: voice(3), c: voice(4) });
  speakers.saveNoteSpeakerEmbeddings(2, { a: voice(5) });
  const voices = speakers.getNoteSpeakerEmbeddings(1);
  expect(voices.map(({ speaker_id, embedding }) => [speaker_id, floatsOf(embedding)[0]])).toEqual([
    ['a', 1],
    ['b', 3],
    ['c', 4],
  ]);
  // A name without a profile is enough for the voice to count as named.
  speakers.setSpeakerMapping(2, 'a', null, 'Somebody');
  speakers.setSpeakerMapping(2, 'a', null, 'Ann');
  expect(speakers.getSpeakerMappings(2)).toMatchObject([{ display_name: 'Ann' }]);
  expect(speakers.getNotesWithUnmappedSpeakers()).toEqual([1]);
  // Only the mapping goes; the embedding stays, so the note is listed again.
  speakers.removeSpeakerMapping(2, 'a');
  expect(speakers.getNotesWithUnmappedSpeakers()).toEqual([1, 2]);
});
