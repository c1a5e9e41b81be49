import type { DatabaseManager } from '../../storage/databaseManager.ts';
import type { TranscriptSegment } from '../common/transcriptSegment.ts';
import { readParticipants } from './participants.ts';
import { applyConfirmedSpeaker } from './speakerAssignmentPolicy.ts';
import {
  DEFAULT_EXPECTED_SPEAKER_COUNT,
  MAX_SPEAKER_COUNT,
  remoteSpeakers,
  type SessionSpeakerConfig,
} from './speakerSettings.ts';
import { cosineSimilarity, SAME_VOICE } from './voiceMath.ts';

/** A voice that was told apart during the meeting. */
export interface LiveSpeaker {
  embedding: number[];
  displayName: string | null;
  profileId: number | null;
  noteId: number | null;
}

/** By the labels that they had then. */
export type LiveSpeakerState = Record<string, LiveSpeaker>;

/** How many voices to look for, -1 for as many as there are, and how many to keep at most. */
export function resolveSpeakerExpectation(
  config: SessionSpeakerConfig | null,
  participants: string | null | undefined,
  observedSpeakerIds: Set<string>,
): { numSpeakers: number; cap: number } {
  const exactly = (count: number) => ({ numSpeakers: count, cap: count });
  if (config?.expectedCount) return exactly(remoteSpeakers(config.expectedCount));
  const attendees = readParticipants(participants).length;
  const count = [attendees, observedSpeakerIds.size].find((known) => known >= 2);
  return count
    ? exactly(Math.min(count, MAX_SPEAKER_COUNT))
    : { numSpeakers: -1, cap: DEFAULT_EXPECTED_SPEAKER_COUNT };
}

/**
 * After a meeting its voices are told apart anew, under new labels. Gives them the names that they had got meanwhile, and
 * answers the labels of those that were known.
 */
export function reconcileLiveSpeakerState(
  live: LiveSpeakerState | null,
  diarized: Record<string, number[]> | null,
  segments: TranscriptSegment[],
  { speakers }: Pick<DatabaseManager, 'speakers'>,
): Set<string> {
  const known = new Set<string>();
  if (!live || !diarized) return known;
  const waiting = new Map(Object.entries(live));
  const removals: [noteId: number, liveId: string][] = [];
  const writes: [noteId: number, speaker: string, profileId: number | null, name: string][] = [];

  for (const [speaker, voice] of Object.entries(diarized)) {
    const liveId = findNearest(voice, waiting);
    const heard = liveId !== undefined && waiting.get(liveId);
    if (!heard) continue;
    waiting.delete(liveId);
    known.add(speaker);
    const { noteId } = heard;
    const mappings = noteId === null ? [] : speakers.getSpeakerMappings(noteId);
    const mapping = mappings.find((row) => row.speaker_id === liveId);
    const name = mapping?.display_name || heard.displayName;
    if (noteId !== null && mapping) removals.push([noteId, liveId]);
    if (noteId !== null && name) writes.push([noteId, speaker, mapping?.profile_id ?? heard.profileId, name]);
    if (name) applySpeakerName(segments, speaker, name);
  }
  // All of the old ones first: two voices may have changed labels.
  for (const removal of removals) speakers.removeSpeakerMapping(...removal);
  for (const write of writes) speakers.setSpeakerMapping(...write);
  return known;
}

export function applySpeakerName(segments: TranscriptSegment[], speaker: string, speakerName: string): void {
  for (const segment of segments) {
    if (segment.speaker !== speaker) continue;
    applyConfirmedSpeaker(segment, {
      speakerName,
      speakerIsPlaceholder: false,
      suggestedName: undefined,
      suggestedProfileId: undefined,
    });
  }
}

function findNearest(voice: number[], candidates: Map<string, LiveSpeaker>): string | undefined {
  let nearest: string | undefined;
  let best = SAME_VOICE;
  for (const [id, { embedding }] of candidates) {
    const similarity = cosineSimilarity(voice, embedding);
    if (similarity <= best) continue;
    best = similarity;
    nearest = id;
  }
  return nearest;
}
