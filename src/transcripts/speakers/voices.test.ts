/*
 * Takes a recording of four people through the recognition of speakers, with voice models
 * installed: told apart after a meeting, known by name in the next, and labelled live. The models,
 * the embeddings and the sound are prepared once and shared, while each test gets a new database
 * and new settings. The last two tests need less: one feeds fixed voices in place of real
 * embeddings, the other only calls the remapper.
 */
import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { installVoiceModels, voiceFixtures } from '../../../test/voices.ts';
import { bytesOf } from '../../base/floatBytes.ts';
import { SidecarPidFile } from '../../base/sidecarPidFile.ts';
import { makeTempFolder } from '../../base/tempFolder.ts';
import type { ShellWindow } from '../../shell/contract.ts';
import { onnxWorkerClient } from '../../speech/onnxWorkerClient.ts';
import { DatabaseManager } from '../../storage/databaseManager.ts';
import type { MeetingDiarization } from '../common/diarizationChannels.ts';
import type { StoredSegment } from '../session/storedSegment.ts';
import { SystemRecording } from '../session/systemRecording.ts';
import { startOrSkipDiarization } from './backgroundDiarization.ts';
import { DiarizationManager } from './diarizationManager.ts';
import type { DiarizationModels } from './diarizationModels.ts';
import { LiveSpeakerIdentifier } from './liveSpeakerIdentifier.ts';
import { createLiveSpeakers, createSpeakerRemapper } from './liveSpeakers.ts';
import { SpeakerEmbeddings } from './speakerEmbeddings.ts';
import { SpeakerSettings } from './speakerSettings.ts';

const HEADER_BYTES = 44;

/** Who speaks in the fixture, and the middle of each turn. */
const TURNS = [
  ['A', 2.5],
  ['B', 8],
  ['C', 13.7],
  ['A', 19.3],
  ['B', 25],
  ['D', 30.5],
] as const;

type MeetingSpeaker = Parameters<Parameters<Bridge['onMeetingSpeakerIdentified']>[0]>[0];

let folder: Awaited<ReturnType<typeof makeTempFolder>>;
let models: DiarizationModels;
let embeddings: SpeakerEmbeddings;
/** As a meeting sends it: 24 kHz. */
let fourPeople: Buffer;

beforeAll(async () => {
  folder = await makeTempFolder();
  models = installVoiceModels(folder.path);
  embeddings = new SpeakerEmbeddings(() => models.getPath('embedding'));
  const wav = await readFile(join(voiceFixtures, 'four-people.wav'));
  // The copy gives the samples a buffer of their own that starts at 0. The buffer behind a Node
  // slice may be larger and start elsewhere, which would shift or spoil the 16-bit values.
  const samples = new Int16Array(new Uint8Array(wav.subarray(HEADER_BYTES)).buffer);
  // Makes three samples out of two by drawing a line between neighbours: new sample 1 lies at
  // 0.67, so it is the old sample 0 plus two thirds of the step to sample 1. New sample 3 falls
  // exactly on old sample 2.
  const resampled = Int16Array.from({ length: samples.length * 1.5 }, (_, i) => {
    const at = Math.floor(i / 1.5);
    // After the last sample there is no neighbour, so right falls back to left and the value is
    // held.
    const [left = 0, right = left] = samples.subarray(at, at + 2);
    return left + (right - left) * (i / 1.5 - at);
  });
  fourPeople = Buffer.from(resampled.buffer);
});
afterAll(async () => {
  // The worker goes first, since the folder about to be removed was the place given for the models
  // it works with.
  await onnxWorkerClient.stop();
  await folder.remove();
});

let databaseManager: DatabaseManager;
let settings: SpeakerSettings;
beforeEach(async () => {
  // A folder for each test keeps the profiles saved in one from naming voices in another.
  const path = join(folder.path, `${Math.random()}`);
  await mkdir(path);
  databaseManager = new DatabaseManager(path, {} as never);
  settings = new SpeakerSettings();
});

const said = (name: string, timestamp: number): StoredSegment => ({
  text: `I am ${name}.`,
  source: 'system',
  timestamp,
  suppressionReason: null,
  hasBleedEvidence: false,
  likelyRenderBleed: false,
});

/** A meeting in which everybody said one sentence in each turn, and what its window hears after it. */
async function endMeeting() {
  const sound = await SystemRecording.create();
  sound.append(fourPeople);
  await sound.close();
  const startedAt = sound.startedAt as number;
  // The first text is stamped 8.5 s into the recording, when B is speaking, while its sound range
  // of 0.5 to 4.5 s lies in A's turn. A label chosen by the timestamp alone would be wrong.
  const segments = TURNS.map(([name, middle]) => ({
    ...said(name, startedAt + (middle + 6) * 1000), // texts come late
    sound: { start: middle - 2, end: middle + 2 },
  }));
  let result: MeetingDiarization | undefined;
  const window = {
    isDestroyed: () => false,
    page: { send: (_: string, payload: MeetingDiarization) => (result = payload) },
  } as unknown as ShellWindow;
  const diarizationManager = new DiarizationManager(models, new SidecarPidFile(folder.path));
  const path = sound.path as string;
  await startOrSkipDiarization(
    { sessionId: 'diar-1', sound, window, segments, noteId: null, liveSpeakers: null },
    { diarizationManager, models, embeddings, databaseManager, settings },
  );
  // Once the work is over, the recording must be gone from the disk.
  expect(existsSync(path)).toBe(false);
  return result as MeetingDiarization;
}

test('the voices of a meeting are told apart, and known by name in the next', async () => {
  // Five people are the four in the recording and the one at the microphone, who isn't heard in
  // it.
  settings.setSessionConfig({ expectedCount: 5 });
  const first = await endMeeting();
  const speakers = first.segments.map(({ speaker }) => speaker);
  // Labels are numbered by first appearance, so A and B get their old ones back and D, who comes
  // last, gets speaker_3.
  expect(speakers).toEqual(['speaker_0', 'speaker_1', 'speaker_2', 'speaker_0', 'speaker_1', 'speaker_3']);
  expect(first.segments[0]).not.toHaveProperty('sound');
  // The names go by label number, which works because A, B, C and D first speak in that order.
  for (const [index, name] of ['Анна', 'Белла', 'Карл', 'Дина'].entries()) {
    const voice = first.speakerEmbeddings?.[`speaker_${index}`] as number[];
    databaseManager.speakers.upsertSpeakerProfile(name, null, bytesOf(Float32Array.from(voice)));
  }
  // The configuration holds for one meeting only, so it is set again before the second.
  settings.setSessionConfig({ expectedCount: 5 });
  const names = (await endMeeting()).segments.map(({ speakerName }) => speakerName);
  expect(names).toEqual(['Анна', 'Белла', 'Карл', 'Анна', 'Белла', 'Дина']);
});

test('without the wish for it the transcript comes back as it was', async () => {
  // No session configuration is set in this test, so this general switch decides.
  settings.speakerDiarizationEnabled = false;
  const { segments } = await endMeeting();
  expect(segments[1]).toMatchObject({ id: 'segment-1', text: 'I am B.', source: 'system' });
  expect(segments[1]).not.toHaveProperty('speaker');
});

test('live, each voice is told while it speaks, and a text that comes later is given to it', async () => {
  settings.setSessionConfig({ expectedCount: 5 });
  const identifier = new LiveSpeakerIdentifier(models, embeddings);
  const live = createLiveSpeakers(identifier, databaseManager, settings);
  const segments: StoredSegment[] = [];
  const heard: MeetingSpeaker[] = [];
  const recording = { segments, send: (_: unknown, speaker: MeetingSpeaker) => heard.push(speaker) };
  const meeting = { recording: recording as never, noteId: null, oneOnOneAttendee: null };
  expect(await live.start(meeting, 'portal')).toBe(false);
  expect(await live.start(meeting, 'native')).toBe(true);
  // Texts are held back for one turn, so each joins the segments only after the next voice has
  // been fed in, and the last one just before the stop.
  const waiting: StoredSegment[] = [];
  const turns = [TURNS[0], TURNS[1], TURNS[2], TURNS[4]];
  for (const [turn, [name, middle]] of turns.entries()) {
    // At 24 kHz with two bytes a sample, 48,000 bytes are one second, so this cuts 4.8 s around
    // the middle of the turn.
    live.feedAudio(fourPeople.subarray((middle - 2.4) * 48_000, (middle + 2.4) * 48_000));
    await identifier.feedAudio(Buffer.alloc(48_000)); // a voice is taken for one person's until it pauses
    segments.push(...waiting.splice(0));
    // Each turn takes 4.8 s of voice and 1 s of silence, hence 5.8 s from one start to the next.
    const start = turn * 5.8;
    waiting.push({ ...said(name, Date.now()), sound: { start, end: start + 4.8 } });
  }
  segments.push(...waiting);
  // Four turns but three voices, because B speaks twice and has to be recognised the second time.
  expect(Object.keys((await live.stop()) ?? {})).toHaveLength(3);
  expect(segments.map(({ speaker }) => speaker)).toEqual([
    'speaker_0',
    'speaker_1',
    'speaker_2',
    'speaker_1',
  ]);
  // The new database holds no profiles, so the voice has a label but no name.
  expect(heard[0]).toMatchObject({ speakerId: 'speaker_0', displayName: null });
});

test('whoever was recognised first keeps all that is said without a pause', async () => {
  // The first embedding differs entirely from the three after it, with a similarity of 0. Since
  // the sound is fed in without a pause, all four must still be reported as speaker_0.
  const voices = [
    [1, 0],
    [0, 1],
    [0, 1],
    [0, 1],
  ].map((voice) => Float32Array.from(voice));
  const identifier = new LiveSpeakerIdentifier(models, {
    isAvailable: () => true,
    extractEmbeddingFromSamples: async () => voices.shift() ?? null,
  });
  const heard: string[] = [];
  await identifier.start({ onSpeakerIdentified: ({ speakerId }) => heard.push(speakerId) });
  await identifier.feedAudio(fourPeople.subarray(0, 4.8 * 48_000));
  await identifier.stop();
  expect(heard).toEqual(Array(4).fill('speaker_0'));
});

test('with more voices than expected, the last label is for all of the others', () => {
  // With room for two labels, speaker_1 is the last, so speaker_3 is folded into it while
  // speaker_0 stays as it is.
  const labelOf = createSpeakerRemapper(2);
  const labels = ['speaker_0', 'speaker_1', 'speaker_3', 'speaker_0'].map(labelOf);
  expect(labels).toEqual(['speaker_0', 'speaker_1', 'speaker_1', 'speaker_0']);
});
