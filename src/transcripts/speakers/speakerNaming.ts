/*
 * Ties names to voices in three places: the speaker mappings of notes, the stored profiles and the
 * meeting under way. A name given by hand enters through nameSpeaker, and one worked out for a
 * talk between two through tryAutoLabelOneOnOne. Both go on to findElsewhere when there is a
 * profile, to look for its voice in other notes. That search and the automatic labelling are
 * handed to afterReply, so their outcome isn't part of what the callers get back. Mappings are
 * written before transcripts, and a transcript is written only if some segment is to be renamed.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import { bytesOf, floatsOf } from '../../base/floatBytes.ts';
import type { NoteItem } from '../../storage/common/noteChannels.ts';
import type { SpeakerProfile } from '../../storage/common/speakers.ts';
import type { StorageWorld } from '../../storage/storageWorld.ts';
import {
  readTranscriptSegments,
  serializeTranscriptSegments,
  type TranscriptSegment,
} from '../common/transcriptSegment.ts';
import { resolveOneOnOneAttendeeForNote } from './participants.ts';
import { applyConfirmedSpeaker, canAutoRelabelSpeaker } from './speakerAssignmentPolicy.ts';
import { cosineSimilarity, SAME_VOICE } from './voiceMath.ts';

/** The voices of a meeting under way. */
export interface HeardSpeakers {
  getSpeakerEmbedding(speakerId: string): Float32Array | null;
  mapSpeaker(speakerId: string, profileId: number | null, displayName: string, noteId: number | null): void;
}

/** Puts names on voices, and lets them spread: to other notes, and to the other person of a talk between two. */
export class SpeakerNaming {
  readonly #storage: Pick<StorageWorld, 'databaseManager' | 'afterReply' | 'noteChanges'>;
  readonly #heard: HeardSpeakers;

  constructor(
    storage: Pick<StorageWorld, 'databaseManager' | 'afterReply' | 'noteChanges'>,
    heard: HeardSpeakers,
  ) {
    this.#storage = storage;
    this.#heard = heard;
  }

  get #speakers() {
    return this.#storage.databaseManager.speakers;
  }

  nameSpeaker(
    noteId: number,
    speakerId: string,
    displayName: string,
    email: string | null,
    givenProfileId: number | null,
  ): number | null {
    const stored = this.#speakers
      .getNoteSpeakerEmbeddings(noteId)
      .find((row) => row.speaker_id === speakerId);
    const heard = this.#heard.getSpeakerEmbedding(speakerId);
    // The embedding stored with the note wins over the one from the meeting under way. With
    // neither there is no profile to make or update, yet the name is still mapped below, with
    // givenProfileId, which may be null.
    const voice = stored?.embedding ?? (heard && bytesOf(heard));
    const profile = voice && this.#speakers.upsertSpeakerProfile(displayName, email, voice, givenProfileId);
    const profileId = profile?.id ?? givenProfileId;
    this.#speakers.setSpeakerMapping(noteId, speakerId, profileId, displayName);
    this.#heard.mapSpeaker(speakerId, profileId, displayName, noteId);
    // Without a profile there is no voice to compare, so the name stays in this note.
    if (profile) this.findElsewhere(profile);
    return profileId;
  }

  /** Names the voice in all notes where nobody has named it yet. */
  findElsewhere(profile: SpeakerProfile): void {
    this.#storage.afterReply.do('Retroactive speaker mapping', () => {
      for (const noteId of this.#speakers.getNotesWithUnmappedSpeakers()) this.#findIn(noteId, profile);
    });
  }

  #findIn(noteId: number, { id, display_name, embedding }: SpeakerProfile): void {
    const voice = floatsOf(embedding);
    // The comparison is strict: a similarity of exactly SAME_VOICE isn't enough. Several labels of
    // one note may match, and all of them then get the same profile.
    const found = this.#getUnmapped(noteId).filter(
      (row) => cosineSimilarity(floatsOf(row.embedding), voice) > SAME_VOICE,
    );
    for (const { speaker_id } of found)
      this.#speakers.setSpeakerMapping(noteId, speaker_id, id, display_name);
    const speakers = found.map(({ speaker_id }) => speaker_id);
    // A name that already stands in the transcript is kept here, even a placeholder. When no voice
    // matched, the list is empty, no segment is meant and nothing is written.
    this.#rename(
      noteId,
      display_name,
      ({ speaker, speakerName }) => isOneOf(speakers, speaker) && !speakerName,
    );
  }

  /** In a talk between two, every voice that the machine played is the other one's. */
  tryAutoLabelOneOnOne(noteId: number): void {
    this.#storage.afterReply.do('Auto-label 1-on-1', () => {
      const { databaseManager, noteChanges } = this.#storage;
      const other = resolveOneOnOneAttendeeForNote(databaseManager, noteId);
      if (!other) return;
      const spoke = segmentsOf(databaseManager.notes.getNote(noteId)).filter(
        ({ source }) => source !== 'mic',
      );
      // A label counts only if it stands on at least one segment that didn't come from the
      // microphone, or else the user's own voice could get the other person's name.
      const unnamed = this.#getUnmapped(noteId).filter(({ speaker_id }) =>
        spoke.some(({ speaker }) => speaker === speaker_id),
      );
      let profile: SpeakerProfile | undefined;
      for (const { speaker_id, embedding } of unnamed) {
        const { displayName, email } = other;
        // The first round passes no profile id, and later rounds pass the id from the round
        // before, so that two labels of the other person, say speaker_0 and speaker_1, are both
        // offered to one profile.
        profile = this.#speakers.upsertSpeakerProfile(displayName, email, embedding, profile?.id);
        this.#speakers.setSpeakerMapping(noteId, speaker_id, profile.id, displayName);
        this.#heard.mapSpeaker(speaker_id, profile.id, displayName, noteId);
      }
      if (!profile) return;
      const speakers = unnamed.map(({ speaker_id }) => speaker_id);
      // Unlike in #findIn, a placeholder name gives way here too.
      const isNameless = ({ speaker, speakerName, speakerIsPlaceholder }: TranscriptSegment) =>
        isOneOf(speakers, speaker) && (!speakerName || speakerIsPlaceholder === true);
      const renamed = this.#rename(noteId, other.displayName, isNameless);
      if (renamed) noteChanges.updated(renamed);
      // By now the labels handled above are mapped, so #getUnmapped leaves them out when the
      // search comes to this note.
      this.findElsewhere(profile);
      debugLogger.info(
        'Auto-labeled 1-on-1 meeting speakers',
        { noteId, speakerCount: speakers.length },
        'speaker',
      );
    });
  }

  /**
   * Only labels are compared, so a mapping without a profile counts as mapped as well.
   */
  #getUnmapped(noteId: number) {
    const mapped = this.#speakers.getSpeakerMappings(noteId).map(({ speaker_id }) => speaker_id);
    return this.#speakers.getNoteSpeakerEmbeddings(noteId).filter((row) => !mapped.includes(row.speaker_id));
  }

  /** In the note's transcript. */
  #rename(
    noteId: number,
    speakerName: string,
    isMeant: (segment: TranscriptSegment) => boolean,
  ): NoteItem | undefined {
    const { notes } = this.#storage.databaseManager;
    const segments = segmentsOf(notes.getNote(noteId));
    // The filter keeps the same objects, so changing them in place changes the full list, which is
    // then serialized in its old order.
    const meant = segments.filter(isMeant);
    if (!meant.length) return undefined;
    const named = { speakerName, speakerIsPlaceholder: false };
    for (const segment of meant) {
      if (canAutoRelabelSpeaker(segment)) applyConfirmedSpeaker(segment, named);
      else Object.assign(segment, named);
    }
    return notes.updateNote(noteId, { transcript: serializeTranscriptSegments(segments) }).note;
  }
}

const isOneOf = (speakers: string[], speaker: string | null | undefined) =>
  typeof speaker === 'string' && speakers.includes(speaker);

/** A damaged transcript is left alone. */
function segmentsOf(note: NoteItem | null): TranscriptSegment[] {
  // If reading throws, the empty list makes #rename return before it writes, so the damaged text
  // isn't overwritten.
  try {
    return readTranscriptSegments(note?.transcript ?? '');
  } catch {
    return [];
  }
}
