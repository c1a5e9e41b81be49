/*
 * Keeps the known voices, who speaks in which note, and the voice of each speaker in a note. A
 * sample comes in through upsertSpeakerProfile, which finds its profile, blends the voice in and
 * merges two profiles if the address belongs to another one; attachEmailToProfile can end in the
 * same merge. Mappings and note embeddings are held by note and speaker, and a merge carries the
 * mappings over to the profile that stays. Voices travel as bytes and are unpacked only for
 * blending.
 */
import { bytesOf, floatsOf } from '../base/floatBytes.ts';
import { SUCCESS } from '../bridge/outcome.ts';
import type {
  NoteSpeakerEmbedding,
  SpeakerMapping,
  SpeakerProfile,
  SpeakerProfileInfo,
} from './common/speakers.ts';
import type { Database } from './database.ts';

/** The share of a new sample in a voice that is known. */
const NEW_SAMPLE_WEIGHT = 0.3;

const normalizeEmail = (email: string | null | undefined) => email?.trim().toLowerCase() || null;

/** Two lengths come from two models, which can't be compared: then the first stays. */
function blend(first: Uint8Array, firstWeight: number, second: Uint8Array, secondWeight: number): Uint8Array {
  // So the order of the arguments matters: a new sample goes first and replaces a voice of another
  // length, while in a merge the winner goes first and keeps its own.
  if (first.length !== second.length) return first;
  const other = floatsOf(second);
  // Dividing by the sum lets the weights be shares, as 0.3 and 0.7, or counts of samples, as 3 and
  // 1.
  const total = firstWeight + secondWeight;
  return bytesOf(
    floatsOf(first).map((value, i) => (value * firstWeight + (other[i] as number) * secondWeight) / total),
  );
}

/** The voices that are known, and who speaks in a note. */
export function speakerRecords(database: Database) {
  // A null id matches no row, so callers can pass it on without asking first.
  const findById = (id: number | null) =>
    database.run(
      'Error getting speaker profile',
      (sql) => sql.get`SELECT * FROM speaker_profiles WHERE id = ${id}` as SpeakerProfile | undefined,
    );

  // Expects an address that has been through normalizeEmail, since only the stored side is put in
  // small letters here. Of several holders the one with the lowest id is found.
  const findByEmail = (email: string | null) =>
    database.run(
      'Error getting speaker profile',
      (sql) =>
        sql.get`SELECT * FROM speaker_profiles
          WHERE lower(email) = ${email} ORDER BY id` as SpeakerProfile | undefined,
    );

  // The overloads promise the embedding only to callers who ask for it with a literal true; the
  // short form leaves it out of the query as well.
  function getSpeakerProfiles(includeEmbedding?: false): SpeakerProfileInfo[];
  function getSpeakerProfiles(includeEmbedding: true): SpeakerProfile[];
  function getSpeakerProfiles(includeEmbedding = false): SpeakerProfileInfo[] {
    return database.run('Error getting speaker profiles', (sql) =>
      includeEmbedding
        ? sql.all`SELECT * FROM speaker_profiles ORDER BY id`
        : sql.all`SELECT id, display_name, email, sample_count, created_at, updated_at
            FROM speaker_profiles ORDER BY id`,
    ) as unknown as SpeakerProfileInfo[];
  }

  /** The one with more samples stays, and is what both were. */
  function mergeSpeakerProfiles(a: SpeakerProfile, b: SpeakerProfile): SpeakerProfile {
    // In a tie the first argument stays, so callers decide by the order they pass them in.
    const [winner, loser] = (a.sample_count ?? 0) >= (b.sample_count ?? 0) ? [a, b] : [b, a];
    // A count that is null or 0 weighs as one sample, so the sum is at least 2 and the division in
    // blend holds.
    const [winnerWeight, loserWeight] = [winner.sample_count || 1, loser.sample_count || 1];
    const embedding = blend(winner.embedding, winnerWeight, loser.embedding, loserWeight);
    const name = winner.display_name || loser.display_name;
    // All three statements take effect or none, so a failure can't lose one profile without the
    // other having taken over its voice.
    return database.transact('Error merging speaker profiles', (sql) => {
      // Moves the loser's mappings before its row goes, so that none keeps the id of a deleted
      // profile. Mappings the winner already had keep the name they were given.
      sql.run`UPDATE speaker_mappings SET profile_id = ${winner.id}, display_name = ${name}
        WHERE profile_id = ${loser.id}`;
      sql.run`DELETE FROM speaker_profiles WHERE id = ${loser.id}`;
      return sql.get`UPDATE speaker_profiles
        SET display_name = ${name}, email = ${winner.email || loser.email}, embedding = ${embedding},
          sample_count = ${winnerWeight + loserWeight}, updated_at = CURRENT_TIMESTAMP
        WHERE id = ${winner.id} RETURNING *` as unknown as SpeakerProfile;
    });
  }

  return {
    mergeSpeakerProfiles,

    /** A further sample of a known voice, or a new one. Only an address makes one of two profiles, never a name. */
    upsertSpeakerProfile: (
      name: string,
      email: string | null,
      sample: Uint8Array,
      profileId: number | null = null,
    ): SpeakerProfile =>
      database.run('Error upserting speaker profile', (sql) => {
        const address = normalizeEmail(email);
        // The id is the surest sign, then the address, then the exact name. Of several profiles
        // with the same name the oldest id is taken.
        const known =
          findById(profileId) ??
          findByEmail(address) ??
          (sql.get`SELECT * FROM speaker_profiles
            WHERE display_name = ${name} ORDER BY id` as SpeakerProfile | undefined);
        if (!known) {
          // The count is not given here, so the table's default applies.
          return sql.get`INSERT INTO speaker_profiles (display_name, email, embedding)
            VALUES (${name}, ${address}, ${sample}) RETURNING *` as unknown as SpeakerProfile;
        }
        // Each sample gets the same share however many came before, so old ones fade: after two
        // more samples the first still counts 0.7 * 0.7 = 0.49.
        const embedding = blend(sample, NEW_SAMPLE_WEIGHT, known.embedding, 1 - NEW_SAMPLE_WEIGHT);
        // Must be looked up before the update. Afterwards the known profile bears the address too,
        // and with the lower id it would be found in place of the other holder, so that the two
        // would stay apart.
        const holder = findByEmail(address);
        // Without a new address the old one stays; only attachEmailToProfile can clear it.
        const updated = sql.get`UPDATE speaker_profiles
          SET display_name = ${name}, email = ${address || known.email || null}, embedding = ${embedding},
            sample_count = coalesce(sample_count, 0) + 1, updated_at = CURRENT_TIMESTAMP
          WHERE id = ${known.id} RETURNING *` as unknown as SpeakerProfile;
        // Passes the row as updated, not as found, so that the merge counts the new sample and
        // name. Being first, it wins a tie.
        return holder && holder.id !== known.id ? mergeSpeakerProfiles(updated, holder) : updated;
      }),

    /** Without an address it loses its own. One that another profile holds makes one of the two. */
    attachEmailToProfile: (profileId: number, email: string | null): SpeakerProfile =>
      database.run('Error attaching email to speaker profile', (sql) => {
        const profile = findById(profileId);
        if (!profile) throw new Error(`Speaker profile ${profileId} not found`);
        const address = normalizeEmail(email);
        // A null address finds no holder, so the update below runs and clears the address.
        const holder = findByEmail(address);
        // The holder may win, and then the profile returned has another id than the one asked for:
        // callers should go on with the id they get back.
        if (holder && holder.id !== profileId) return mergeSpeakerProfiles(holder, profile);
        return sql.get`UPDATE speaker_profiles SET email = ${address}, updated_at = CURRENT_TIMESTAMP
          WHERE id = ${profileId} RETURNING *` as unknown as SpeakerProfile;
      }),

    getSpeakerProfiles,

    setSpeakerMapping: (noteId: number, speakerId: string, profileId: number | null, displayName: string) =>
      database.run('Error setting speaker mapping', (sql) => {
        // A second call for the same note and speaker replaces the first. The profile may be null
        // for a speaker who has only a name.
        sql.run`INSERT OR REPLACE INTO speaker_mappings (note_id, speaker_id, profile_id, display_name)
          VALUES (${noteId}, ${speakerId}, ${profileId}, ${displayName})`;
        return SUCCESS;
      }),

    getSpeakerMappings: (noteId: number) =>
      database.run(
        'Error getting speaker mappings',
        (sql) =>
          sql.all`SELECT * FROM speaker_mappings WHERE note_id = ${noteId}` as unknown as SpeakerMapping[],
      ),

    removeSpeakerMapping: (noteId: number, speakerId: string) =>
      database.run('Error removing speaker mapping', (sql) => {
        // The voice in note_speaker_embeddings stays, so the speaker counts as unnamed again.
        // Success is also the answer when there was no such mapping.
        sql.run`DELETE FROM speaker_mappings WHERE note_id = ${noteId} AND speaker_id = ${speakerId}`;
        return SUCCESS;
      }),

    /** So that its speakers can still be named later. */
    saveNoteSpeakerEmbeddings: (noteId: number, embeddings: Record<string, Uint8Array>) =>
      database.transact('Error saving note speaker embeddings', (sql) => {
        // Speakers that are not among the embeddings given keep what was saved for them earlier.
        for (const [speakerId, embedding] of Object.entries(embeddings)) {
          sql.run`INSERT OR REPLACE INTO note_speaker_embeddings (note_id, speaker_id, embedding)
            VALUES (${noteId}, ${speakerId}, ${embedding})`;
        }
        return SUCCESS;
      }),

    getNoteSpeakerEmbeddings: (noteId: number) =>
      database.run(
        'Error getting note speaker embeddings',
        (sql) =>
          sql.all`SELECT * FROM note_speaker_embeddings
            WHERE note_id = ${noteId}` as unknown as NoteSpeakerEmbedding[],
      ),

    /** Their ids. */
    getNotesWithUnmappedSpeakers: (): number[] =>
      database.run('Error getting notes with unmapped speakers', (sql) =>
        sql.all`SELECT DISTINCT note_id FROM note_speaker_embeddings
          LEFT JOIN speaker_mappings USING (note_id, speaker_id)
          WHERE display_name IS NULL`.map(({ note_id }) => Number(note_id)),
      ),
  };
}
