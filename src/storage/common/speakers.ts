export interface SpeakerProfileInfo {
  id: number;
  display_name: string;
  email: string | null;
  /** How many samples of the voice its embedding is made of. */
  sample_count: number | null;
  created_at: string;
  updated_at: string;
}

export interface SpeakerProfile extends SpeakerProfileInfo {
  /** 32-bit floats. */
  embedding: Uint8Array;
}

/** How one speaker of a note is called there. */
export interface SpeakerMapping {
  note_id: number;
  /** As in the segments of the transcript. */
  speaker_id: string;
  profile_id: number | null;
  display_name: string;
}

export interface NoteSpeakerEmbedding {
  note_id: number;
  speaker_id: string;
  embedding: Uint8Array;
}
