/*
 * Connects the live identifier with a meeting under way. Each identification gets a public label,
 * joins the list of what was heard, is written into the transcript segments it overlaps and is
 * sent to the window. A timer regularly merges voices that turned out alike and renames them in
 * the segments and in that list. Stopping ends the timer, lets the identifier finish its last
 * speech, goes through the segments once more and returns the learnt voices.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import { bytesOf } from '../../base/floatBytes.ts';
import type { SystemAudioMode } from '../../meetings/common/systemAudioAccess.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import { diarizationChannels } from '../common/diarizationChannels.ts';
import type { MeetingRecording } from '../session/meetingRecording.ts';
import type { LiveSpeakers, MeetingUnderWay } from '../session/meetingSession.ts';
import type { StoredSegment } from '../session/storedSegment.ts';
import type { Identification, LiveSpeakerIdentifier } from './liveSpeakerIdentifier.ts';
import { getNonSelfParticipants } from './participants.ts';
import { applyConfirmedSpeaker } from './speakerAssignmentPolicy.ts';
import type { LiveSpeakerState } from './speakerReconciliation.ts';
import type { SpeakerSettings } from './speakerSettings.ts';

const RECLUSTER_MS = 30_000;

type Databases = Pick<DatabaseManager, 'notes' | 'googleAccounts' | 'speakers'>;

/** Public names for the identifier's speakers: no more of them than voices are expected. */
export function createSpeakerRemapper(count: number): (id: string) => string {
  // At least one label, also for 0 or NaN.
  const limit = Math.max(Math.floor(count) || 1, 1);
  const labels = new Map<string, string>();
  return (id) => {
    if (!id) return id;
    // Once the labels are used up, further voices share the last one: with a count of 2, the ids
    // a, b and c become speaker_0, speaker_1 and speaker_1. An id keeps the label it got first.
    const label = labels.get(id) ?? `speaker_${Math.min(labels.size, limit - 1)}`;
    labels.set(id, label);
    return label;
  };
}

/** Tells the window of a meeting who speaks while they do, and notes it in the transcript. */
export function createLiveSpeakers(
  identifier: LiveSpeakerIdentifier,
  databaseManager: Databases,
  settings: SpeakerSettings,
): LiveSpeakers<LiveSpeakerState> {
  // Set only while the identifier runs; without it stop has nothing to end and answers null.
  let underWay: { timer: NodeJS.Timeout; noteLast: () => void } | undefined;

  return {
    async start(meeting: MeetingUnderWay, mode: SystemAudioMode): Promise<boolean> {
      if (mode !== 'native' || !settings.resolveDiarizationEnabled()) return false;
      const maxSpeakers = settings.resolveSessionMaxSpeakers();
      // Identifications count seconds of sound. Added to this they become clock times for the
      // window, so 3.25 s is sent as startedAt + 3250.
      const startedAt = Date.now();
      const labelOf = createSpeakerRemapper(maxSpeakers);
      const bindAttendee = attendeeBinder(meeting, identifier, databaseManager);
      const { recording, oneOnOneAttendee } = meeting;
      const heard: Identification[] = [];
      const isRunning = await identifier.start({
        maxSpeakers,
        // Asked again whenever a voice matches nobody heard so far, so people invited during the
        // meeting count too.
        getSpeakerProfiles: () => getAttendeeProfiles(databaseManager, meeting.noteId),
        onSpeakerIdentified(identification) {
          const speakerId = labelOf(identification.speakerId);
          if (settings.resolveDiarizationEnabled()) bindAttendee(speakerId);
          // In a talk between two, the attendee's name goes before the one the voice was
          // recognised by.
          const displayName = oneOnOneAttendee?.displayName ?? identification.displayName;
          // Keeps seconds of sound, as noteSpeakers compares them with the sound of the segments.
          heard.push({ ...identification, speakerId, displayName });
          noteSpeakers(recording.segments, heard);
          recording.send(diarizationChannels.onMeetingSpeakerIdentified, {
            speakerId,
            displayName,
            startTime: startedAt + identification.startTime * 1000,
            endTime: startedAt + identification.endTime * 1000,
          });
        },
      });
      if (isRunning) {
        const merge = () => void mergeSpeakers(recording, heard, identifier, labelOf);
        underWay = {
          timer: setInterval(merge, RECLUSTER_MS),
          noteLast: () => noteSpeakers(recording.segments, heard),
        };
      }
      return isRunning;
    },
    feedAudio: (pcm) => void identifier.feedAudio(pcm),
    async stop() {
      if (!underWay) return null;
      const { timer, noteLast } = underWay;
      // Cleared before the wait, so a second stop meanwhile answers null instead of stopping
      // twice.
      underWay = undefined;
      clearInterval(timer);
      // May still report the last speech, which adds to what was heard; hence the segments are
      // gone through after it.
      const learnt = await identifier.stop();
      noteLast(); // texts that came after the last report
      return learnt;
    },
  };
}

/** Takes the first voice of a talk between two for the other person's, and learns it. Tries again until it can. */
function attendeeBinder(
  { oneOnOneAttendee: attendee }: MeetingUnderWay,
  identifier: LiveSpeakerIdentifier,
  { speakers }: Databases,
): (speakerId: string) => void {
  let isBound = false;
  return (speakerId) => {
    const voice = !isBound && attendee && identifier.getSpeakerEmbedding(speakerId);
    if (!voice) return;
    try {
      const { displayName, email } = attendee;
      const { id } = speakers.upsertSpeakerProfile(displayName, email, bytesOf(voice));
      identifier.mapSpeaker(speakerId, id, displayName, null);
      // Reached only when the profile was stored and mapped, so after an error the next
      // identification tries again.
      isBound = true;
    } catch (error) {
      const reason = { error: (error as Error).message };
      // Only logged, so the identification that led here is still noted and sent.
      debugLogger.warn('1-on-1 attendee profile binding failed', reason, 'speaker');
    }
  };
}

/** Texts come after their sound, so each looks among all that was heard until now for whoever spoke longest in it. */
function noteSpeakers(segments: StoredSegment[], heard: Identification[]): void {
  if (!heard.length) return;
  for (const segment of segments) {
    const { sound } = segment;
    // Passes over segments that have a speaker already, unless that one is a placeholder.
    if (!sound || (segment.speaker && !segment.speakerIsPlaceholder)) continue;
    // Negative when the two lie apart. For sound from 10 to 14, a voice at 8 to 11 gives 1, one at
    // 11 to 15 gives 3 and wins, and one at 16 to 18 gives -2.
    const overlap = ({ startTime, endTime }: Identification) =>
      Math.min(endTime, sound.end) - Math.max(startTime, sound.start);
    const longest = heard.reduce((best, next) => (overlap(next) > overlap(best) ? next : best));
    if (overlap(longest) <= 0) continue;
    const { speakerId: speaker, displayName } = longest;
    // A voice without a name leaves the segment's name as it is.
    const speakerName = displayName ?? segment.speakerName;
    applyConfirmedSpeaker(segment, { speaker, speakerName, speakerIsPlaceholder: false });
  }
}

/** Only people who were invited may be recognised. */
function getAttendeeProfiles(databaseManager: Databases, noteId: number | null) {
  // The empty list makes flatMap drop people without an address.
  const invited = getNonSelfParticipants(databaseManager, noteId).flatMap(
    ({ email }) => email?.trim().toLowerCase() || [],
  );
  if (!invited.length) return [];
  const profiles = databaseManager.speakers.getSpeakerProfiles(true);
  return profiles.filter(({ email }) => email && invited.includes(email.toLowerCase()));
}

async function mergeSpeakers(
  recording: MeetingRecording,
  heard: Identification[],
  identifier: LiveSpeakerIdentifier,
  labelOf: (id: string) => string,
): Promise<void> {
  // A failure counts as nothing to merge; the timer comes round again.
  const found = await identifier.recluster().catch(() => []);
  if (!found.length) return;
  const merges = found.map((merge) => ({
    ...merge,
    keep: labelOf(merge.keep),
    remove: labelOf(merge.remove),
  }));
  // Two voices may share a label once the labels are used up; then there is nothing to rename.
  for (const { keep, remove, displayName } of merges.filter((merge) => merge.keep !== merge.remove)) {
    for (const segment of recording.segments.filter(({ speaker }) => speaker === remove)) {
      Object.assign(segment, { speaker: keep }, displayName && { speakerName: displayName });
    }
    // Without this, texts that come later would get the label that was merged away.
    for (const one of heard) if (one.speakerId === remove) one.speakerId = keep;
  }
  recording.send(diarizationChannels.onMeetingSpeakersMerged, merges);
}
