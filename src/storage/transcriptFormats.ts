import type { NoteItem } from './common/noteChannels.ts';
import type { DatabaseManager } from './databaseManager.ts';

/** By the labels of the speakers. */
export type SpeakerNames = Record<string, string>;

/** How a note's transcript is written down, which the room of the transcripts knows. */
export interface TranscriptFormats {
  formatTxt(note: NoteItem, segments: object[], names: SpeakerNames): string;
  formatSrt(segments: object[], names: SpeakerNames): string;
  formatMd(note: NoteItem, segments: object[], names: SpeakerNames): string;
  formatJson(note: NoteItem, segments: object[], names: SpeakerNames): string;
}

/** Fails when it isn't JSON. */
export const segmentsOf = ({ transcript }: Pick<NoteItem, 'transcript'>): object[] =>
  JSON.parse(transcript || '[]');

export const speakerNames = ({ speakers }: DatabaseManager, noteId: number): SpeakerNames =>
  Object.fromEntries(
    speakers.getSpeakerMappings(noteId).map(({ speaker_id, display_name }) => [speaker_id, display_name]),
  );
