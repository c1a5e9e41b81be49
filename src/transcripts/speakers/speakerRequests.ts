/*
 * Answers the requests of the speaker channels from the speaker storage and SpeakerNaming. Plain
 * reads and removals go to storage alone, while naming a speaker, attaching an address and saving
 * embeddings also set naming to work, which may change other notes.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import { bytesOf } from '../../base/floatBytes.ts';
import type { Handlers } from '../../bridge/channels.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import type { speakerChannels } from '../common/speakerChannels.ts';
import type { SpeakerNaming } from './speakerNaming.ts';

export function speakerRequests({ speakers }: Pick<DatabaseManager, 'speakers'>, naming: SpeakerNaming) {
  return {
    getSpeakerMappings: speakers.getSpeakerMappings,
    // An email or profile id left out becomes null, and the profileId in the answer is null too
    // when no voice is known and none was given.
    setSpeakerMapping: (noteId, speakerId, displayName, email = null, profileId = null) => ({
      success: true,
      profileId: naming.nameSpeaker(noteId, speakerId, displayName, email, profileId),
    }),
    removeSpeakerMapping: speakers.removeSpeakerMapping,
    getSpeakerProfiles: () => speakers.getSpeakerProfiles(),
    attachSpeakerEmail(profileId, address) {
      try {
        const profile = speakers.attachEmailToProfile(profileId, address);
        naming.findElsewhere(profile);
        // Only these four fields are answered, so the voice itself stays out of the reply.
        const { id, display_name, email, sample_count } = profile;
        return { success: true, profile: { id, display_name, email, sample_count } };
      } catch (error) {
        const { message } = error as Error;
        debugLogger.error('Failed to attach email to speaker profile', { error: message }, 'speaker');
        return { success: false, error: message };
      }
    },
    saveNoteSpeakerEmbeddings(noteId, embeddings) {
      // The plain numbers become the bytes of 32-bit floats, the form that SpeakerNaming reads
      // back with floatsOf.
      const voices = Object.entries(embeddings).map(([speaker, values]) => [
        speaker,
        bytesOf(Float32Array.from(values)),
      ]);
      const saved = speakers.saveNoteSpeakerEmbeddings(noteId, Object.fromEntries(voices));
      // This has to follow the saving, because the labelling reads the note's embeddings from
      // storage.
      naming.tryAutoLabelOneOnOne(noteId);
      return saved;
    },
  } satisfies Handlers<typeof speakerChannels>;
}
