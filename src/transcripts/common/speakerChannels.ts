/*
 * Declares the requests by which a page reads and changes who the speakers of a note are. Mappings
 * belong to a note and a speaker's label, profiles stand on their own numeric id, and
 * `setSpeakerMapping` links the two by answering with the profile's id or null.
 */
import { type PageSide, request } from '../../bridge/channels.ts';
import type { Failure } from '../../bridge/outcome.ts';
import type { SpeakerMapping, SpeakerProfileInfo } from '../../storage/common/speakers.ts';

/**
 * The count after a name covers optional parameters too: `setSpeakerMapping` takes three to five
 * arguments and states 5.
 */
export const speakerChannels = {
  getSpeakerMappings: request<(noteId: number) => SpeakerMapping[]>('get-speaker-mappings', 1),
  /** Names a speaker of a note, and from then on wherever the same voice speaks. */
  setSpeakerMapping: request<
    (
      noteId: number,
      speakerId: string,
      displayName: string,
      email?: string | null,
      profileId?: number | null,
    ) => { success: true; profileId: number | null }
  >('set-speaker-mapping', 5),
  removeSpeakerMapping: request<(noteId: number, speakerId: string) => { success: true }>(
    'remove-speaker-mapping',
    2,
  ),
  getSpeakerProfiles: request<() => SpeakerProfileInfo[]>('get-speaker-profiles'),
  attachSpeakerEmail: request<
    (
      profileId: number,
      email: string | null,
    ) =>
      | { success: true; profile: Pick<SpeakerProfileInfo, 'id' | 'display_name' | 'email' | 'sample_count'> }
      | Failure
  >('attach-speaker-email', 2),
  /** By the speakers' labels: what tells their voices apart. */
  saveNoteSpeakerEmbeddings: request<
    (noteId: number, embeddings: Record<string, number[]>) => { success: true }
  >('save-note-speaker-embeddings', 2),
};

declare global {
  interface Bridge extends PageSide<typeof speakerChannels> {}
}
