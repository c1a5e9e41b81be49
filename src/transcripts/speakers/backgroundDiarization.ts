/*
 * Once a meeting has ended, works out from the sound the machine played who said what, and sends
 * the result to the meeting's window. The raw recording becomes a WAV, the stretches of voices
 * found in it are capped and renumbered, and the transcript takes its speakers from them.
 * Embeddings then tie those speakers to the ones seen live and to stored profiles. The later steps
 * change the merged segments in place, so their order matters. If diarization fails, an empty list
 * is sent.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import { floatsOf } from '../../base/floatBytes.ts';
import { sendEvent } from '../../bridge/sendEvent.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import { diarizationChannels, type MeetingDiarization } from '../common/diarizationChannels.ts';
import type { EndedMeeting } from '../session/meetingSession.ts';
import type { StoredSegment } from '../session/storedSegment.ts';
import { capSpeakerClusters, type DiarizedStretch, mergeWithTranscript, renumber } from './diarization.ts';
import type { DiarizationManager } from './diarizationManager.ts';
import type { DiarizationModels } from './diarizationModels.ts';
import { applySuggestedSpeaker, isSpeakerLocked } from './speakerAssignmentPolicy.ts';
import { MIN_SEGMENT_SECONDS, type SpeakerEmbeddings } from './speakerEmbeddings.ts';
import {
  applySpeakerName,
  type LiveSpeakerState,
  reconcileLiveSpeakerState,
  resolveSpeakerExpectation,
} from './speakerReconciliation.ts';
import type { SpeakerSettings } from './speakerSettings.ts';
import { computeCentroid, cosineSimilarity, SAME_VOICE } from './voiceMath.ts';

/**
 * At most this many stretches of a voice go into its centroid.
 */
const SAMPLES_PER_VOICE = 3;
/** Above it a name is proposed. */
const PERHAPS_SAME_VOICE = 0.5;
/**
 * Going beyond it is only logged; no speaker is dropped for it.
 */
const MANY_SPEAKERS = 10;

interface World {
  diarizationManager: Pick<DiarizationManager, 'diarize' | 'convertRawPcmToWav'>;
  models: Pick<DiarizationModels, 'isModelDownloaded'>;
  embeddings: Pick<SpeakerEmbeddings, 'isAvailable' | 'extractEmbedding'>;
  databaseManager: Pick<DatabaseManager, 'notes' | 'speakers'>;
  settings: SpeakerSettings;
}

type Ended = EndedMeeting<LiveSpeakerState>;

/** Says who spoke in a meeting that has ended, and tells its window. */
export async function startOrSkipDiarization(meeting: Ended, world: World): Promise<void> {
  const { sessionId, sound, window, segments } = meeting;
  const isEnabled = world.settings.resolveDiarizationEnabled();
  const config = world.settings.activeMeetingSpeakerConfig;
  // Taken and cleared before anything is awaited, so that a choice made for the next meeting while
  // this one is worked on is not wiped. It is used up even if diarization is then skipped.
  world.settings.activeMeetingSpeakerConfig = null;
  const tell = (result: Omit<MeetingDiarization, 'sessionId'>) =>
    sendEvent(window, diarizationChannels.onMeetingDiarizationComplete, { sessionId, ...result });
  try {
    const rawPath = sound?.path;
    if (!isEnabled || !rawPath || !world.models.isModelDownloaded()) {
      // The window still gets its transcript. Ids come from the position, the first being
      // `segment-0`, but an id that the segment brings along wins because it is spread later.
      tell({ segments: segments.map((segment, index) => ({ id: `segment-${index}`, ...publish(segment) })) });
      return;
    }
    const { named, voices } = await diarizeMeeting(meeting, rawPath, config, world);
    tell({ segments: named.map(publish), speakerEmbeddings: voices });
  } catch (error) {
    debugLogger.warn('Background diarization failed', { error: (error as Error).message }, 'meeting');
    tell({ segments: [] });
  } finally {
    // The WAV lies beside the raw file, so this takes both. It has to wait until the embeddings
    // have been read from the WAV.
    await sound?.remove();
  }
}

/**
 * Leaves `sound` out of a copy; the segment itself keeps it.
 */
const publish = ({ sound: _, ...segment }: StoredSegment) => segment;

async function diarizeMeeting(
  { segments, sound, liveSpeakers, noteId }: Ended,
  rawPath: string,
  config: SpeakerSettings['activeMeetingSpeakerConfig'],
  { diarizationManager, embeddings, databaseManager }: World,
) {
  const wavPath = await diarizationManager.convertRawPcmToWav(rawPath);
  // Each speaker counts once: texts by speaker_0 and live entries for speaker_0 and speaker_1 make
  // two. Texts from the microphone are left out, as they get the speaker `you` and are not in this
  // recording.
  const observed = new Set([
    ...segments.flatMap(({ source, speaker }) => (source === 'system' && speaker ? speaker : [])),
    ...Object.keys(liveSpeakers ?? {}),
  ]);
  if (observed.size > MANY_SPEAKERS) {
    debugLogger.warn('Excessive speaker count from live identification', { observedSpeakers: observed.size });
  }
  const participants = noteId === null ? null : databaseManager.notes.getNote(noteId)?.participants;
  const { numSpeakers, cap } = resolveSpeakerExpectation(config, participants, observed);
  // Capping comes first so that the numbers have no gaps. If a speaks 2 s, b 7 s and c 5 s in that
  // order and the cap is 2, a's stretch goes to b, and then b is speaker_0 and c speaker_1.
  const stretches = renumber(
    capSpeakerClusters(await diarizationManager.diarize(wavPath, { numSpeakers }), cap),
  );
  const startedAt = sound?.startedAt ?? 0;
  // From epoch milliseconds to seconds since the first sound, the scale of the stretches: a start
  // of 1,000,000 and a text at 1,004,500 give 4.5. A text from before the first sound gets a
  // negative time.
  const inSeconds = segments.map((one) => ({ ...one, timestamp: (one.timestamp - startedAt) / 1000 }));
  const named = mergeWithTranscript(inSeconds, stretches);
  const voices = embeddings.isAvailable() ? await learnVoices(wavPath, stretches, embeddings) : null;
  // Has to run before `recognise`, which leaves alone the speakers returned here.
  const known = reconcileLiveSpeakerState(liveSpeakers, voices, named, databaseManager);
  if (voices) recognise(voices, known, named, databaseManager);
  return { named, voices };
}

/** Of each voice what tells it apart, from where it spoke longest. */
async function learnVoices(
  wavPath: string,
  stretches: DiarizedStretch[],
  embeddings: World['embeddings'],
): Promise<Record<string, number[]>> {
  const voices: Record<string, number[]> = {};
  try {
    for (const [speaker, own] of Map.groupBy(stretches, (stretch) => stretch.speaker)) {
      // With the longest in front, filtering after the cut loses nothing: if one of the first
      // three is too short, so are those behind it.
      const longest = own
        .toSorted((a, b) => b.end - b.start - (a.end - a.start))
        .slice(0, SAMPLES_PER_VOICE)
        .filter(({ start, end }) => end - start >= MIN_SEGMENT_SECONDS);
      const samples = [];
      for (const { start, end } of longest) {
        const sample = await embeddings.extractEmbedding(wavPath, start, end);
        if (sample) samples.push(sample);
      }
      // A voice without a usable sample gets no entry, and so is never compared with the profiles.
      if (samples.length) voices[speaker] = [...computeCentroid(samples)];
    }
  } catch (error) {
    const reason = { error: (error as Error).message };
    debugLogger.debug('Speaker embedding extraction skipped', reason, 'speaker');
  }
  // After an error this still holds the voices that were finished before it.
  return voices;
}

/** Names the voices that are known from earlier meetings. */
function recognise(
  voices: Record<string, number[]>,
  known: Set<string>,
  segments: StoredSegment[],
  { speakers }: Pick<DatabaseManager, 'speakers'>,
): void {
  try {
    const profiles = speakers
      .getSpeakerProfiles(true)
      .map((profile) => ({ ...profile, voice: floatsOf(profile.embedding) }));
    for (const [speaker, voice] of Object.entries(voices)) {
      const own = segments.filter((segment) => segment.speaker === speaker);
      // One named segment is enough for the whole voice to be passed over.
      if (known.has(speaker) || own.some(({ speakerName }) => speakerName)) continue;
      // Starting at 0 means that without profiles, or with none that is at all similar, neither
      // threshold is passed. Between equals the first profile stays.
      let best = { similarity: 0, id: 0, name: '' };
      for (const { id, display_name: name, voice: other } of profiles) {
        const similarity = cosineSimilarity(voice, other);
        if (similarity > best.similarity) best = { similarity, id, name };
      }
      // Only the best match counts. Both comparisons are strict, so a similarity of exactly 0.5
      // does not pass the lower one.
      if (best.similarity > SAME_VOICE) applySpeakerName(segments, speaker, best.name);
      else if (best.similarity > PERHAPS_SAME_VOICE) {
        for (const segment of own) {
          // Locks are looked at segment by segment: the others of the same voice still get the
          // suggestion.
          if (isSpeakerLocked(segment)) continue;
          applySuggestedSpeaker(segment, { suggestedName: best.name, suggestedProfileId: best.id });
        }
      }
    }
  } catch (error) {
    debugLogger.debug('Auto speaker recognition skipped', { error: (error as Error).message }, 'speaker');
  }
}
