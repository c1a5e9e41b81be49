import {
  isTranscriptSpeakerLocked,
  type TranscriptSegment,
  type TranscriptSpeaker,
} from '../common/transcriptSegment.ts';

// How programs, not people, say who spoke. What a person fixed stays fixed. Each changes the segment itself.

export const isSpeakerLocked = isTranscriptSpeakerLocked;
export const canAutoRelabelSpeaker = (segment: TranscriptSpeaker): boolean => !isSpeakerLocked(segment);

/** A field given as undefined is cleared. */
export function applyConfirmedSpeaker(
  segment: TranscriptSegment,
  speaker: Pick<
    TranscriptSpeaker,
    'speaker' | 'speakerName' | 'speakerIsPlaceholder' | 'suggestedName' | 'suggestedProfileId'
  >,
): void {
  Object.assign(segment, speaker);
  if (!isSpeakerLocked(segment)) segment.speakerStatus = 'confirmed';
}

export function applySuggestedSpeaker(
  segment: TranscriptSegment,
  suggestion: Required<Pick<TranscriptSpeaker, 'suggestedName' | 'suggestedProfileId'>>,
): void {
  Object.assign(segment, suggestion, { speakerStatus: 'suggested' });
}
