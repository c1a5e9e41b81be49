import { existsSync, globSync } from 'node:fs';
import { readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getSafeTempDir } from '../../base/tempFolder.ts';
import { DEFAULT_SYSTEM_AUDIO_ACCESS } from '../../meetings/common/systemAudioAccess.ts';
import type { SystemAudioListener } from '../../meetings/systemAudio/systemAudioCapture.ts';
import type { ShellWindow } from '../../shell/contract.ts';
import { type EndedMeeting, MeetingSession } from './meetingSession.ts';
import { MeetingSystemAudio } from './meetingSystemAudio.ts';

const RATE = 24_000;
/**
 * A meeting also starts without a base address, but then its pieces can't be recognised, which a
 * test below makes use of.
 */
const BUILT_IN = { baseUrl: 'vorlen-local://corvena/v1' };

/** A voice, or what serves as one: the same seed gives the same sound. */
function noise(seconds: number, loudness: number, seed: number): Uint8Array {
  let state = seed * 7919;
  const samples = Int16Array.from({ length: seconds * RATE }, () => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0;
    return (state / 2 ** 31 - 1) * loudness * 32_767;
  });
  return new Uint8Array(samples.buffer);
}

let sent: [string, unknown][];
let ended: EndedMeeting<string>[];
/** What is recognised next, by side. */
let texts: { mic: string[]; system: string[] };
let capture: SystemAudioListener | undefined;
let startCapture: () => Promise<void>;
const setUserRecording = vi.fn();
const window = {
  isDestroyed: () => false,
  page: { send: (channel: string, payload: unknown) => sent.push([channel, payload]) },
} as unknown as ShellWindow;

function open() {
  let isSystemNext = true;
  return new MeetingSession<string>({
    engine: {
      async transcribeAudioBuffer() {
        // Looks at no argument, but takes the sides in turn, system first, as a run of the
        // recording does. A piece that is skipped as silent or missing shifts the turns, so the
        // sounds in a test have to fit its texts. An empty list gives an empty text, which adds
        // nothing to the transcript.
        const text = (isSystemNext ? texts.system : texts.mic).shift() ?? '';
        isSystemNext = !isSystemNext;
        return { text } as never;
      },
    },
    systemAudio: new MeetingSystemAudio({
      audioTapManager: { stop: async () => {} } as never,
      linuxPortalAudioManager: {
        async start(listener: SystemAudioListener) {
          // Comes before `capture` is set, so a start that hangs or fails leaves no listener
          // behind.
          await startCapture();
          capture = listener;
        },
        stop: async () => {
          capture = undefined;
        },
      } as never,
      getSystemAudioAccess: async () => ({
        ...DEFAULT_SYSTEM_AUDIO_ACCESS,
        mode: 'portal',
        strategy: 'portal-helper',
      }),
    }),
    liveSpeakers: { start: async () => false, feedAudio: vi.fn(), stop: async () => 'voices' },
    setUserRecording,
    getOneOnOneAttendee: () => ({ displayName: 'Анна', email: null }),
    afterMeeting: (meeting) => ended.push(meeting),
    getControlPanel: () => undefined,
  });
}

beforeEach(() => {
  // Only these are faked. File access and promises go on as usual, so the sound can really be
  // written and read back.
  vi.useFakeTimers({ toFake: ['setInterval', 'setTimeout', 'Date'] });
  sent = [];
  ended = [];
  texts = { mic: [], system: [] };
  startCapture = async () => {};
  // The mock is made once for all tests, and its calls would add up in the exact comparison of the
  // first one.
  setUserRecording.mockClear();
});
afterEach(() => {
  vi.useRealTimers();
});

test('a meeting gives the texts of both sides, then its transcript, and its sound for the voices', async () => {
  const session = open();
  session.send(noise(1, 0.2, 9), 'system'); // nobody records yet
  expect(await session.start(window, { ...BUILT_IN, noteId: 7 })).toEqual({
    success: true,
    systemAudioMode: 'portal',
    systemAudioStrategy: 'portal-helper',
    oneOnOneAttendee: { displayName: 'Анна', email: null },
  });
  expect(await session.start(window)).toEqual({ success: false, error: 'Operation in progress' });
  expect(session.cancel()).toEqual({ success: false, reason: 'recording-active' });

  texts = { system: ['Добрый день.', 'До свидания.'], mic: [' Здравствуйте. ', ''] };
  await vi.advanceTimersByTimeAsync(2000);
  const sound = noise(4, 0.2, 1);
  // 1001 bytes end within a sample. The recording passes on 996 of them and puts the other five
  // before the next chunk.
  capture?.onChunk(sound.subarray(0, 1001)); // and half a sample
  capture?.onChunk(sound.subarray(1001));
  // Another seed than the machine's sound, so that the detector doesn't find the one in the other.
  const voice = noise(4, 0.2, 2);
  // RATE counts samples, but is used for bytes here: 24,000 bytes are half a second, so the voice
  // arrives in eight chunks.
  for (let at = 0; at < voice.length; at += RATE) session.send(voice.subarray(at, at + RATE), 'mic');
  session.send('no sound', 'mic');
  // Now five seconds have passed since the start, and the first run is due.
  await vi.advanceTimersByTimeAsync(3000);
  expect(sent).toEqual([
    [
      'meeting-transcription-segment',
      { text: 'Добрый день.', source: 'system', type: 'final', timestamp: Date.now() },
    ],
  ]);
  await vi.advanceTimersByTimeAsync(4500); // the machine spoke as well, so the person's words have to wait
  expect(sent[1]).toEqual([
    'meeting-transcription-segment',
    expect.objectContaining({ text: 'Здравствуйте.', source: 'mic', type: 'final' }),
  ]);
  capture?.onChunk(noise(1, 0.2, 3));

  // Both calls come before either has finished. The recording state checked at the end shows that
  // the meeting was still ended only once.
  const [stopped] = await Promise.all([session.stop(), session.stop()]);
  expect(stopped).toMatchObject({ success: true, transcript: 'Добрый день. Здравствуйте. До свидания.' });
  const [meeting] = ended;
  expect(meeting).toMatchObject({
    noteId: 7,
    liveSpeakers: 'voices',
    segments: [{ sound: { start: 0 } }, {}, {}],
  });
  const path = meeting?.sound?.path as string;
  // The four seconds are 192,000 bytes, a multiple of six, so none is held back, and the odd cut
  // above must leave no trace. The last second follows them in the file.
  expect((await readFile(path)).subarray(0, sound.length).equals(sound)).toBe(true);
  // The mask takes away the bits for the kind of file. What remains lets only the owner read and
  // write.
  expect((await stat(path)).mode & 0o777).toBe(0o600);
  await meeting?.sound?.remove();
  expect(existsSync(path)).toBe(false);
  expect(setUserRecording.mock.calls).toEqual([[true], [false]]);
});

test.each(['cancel', 'stop'] as const)('a %s during the start takes it back', async (way) => {
  // Keeps the helper's start open until `resolve`, so that the cancel or stop falls in the middle
  // of it.
  const { promise, resolve } = Promise.withResolvers<void>();
  startCapture = () => promise;
  const session = open();
  const start = session.start(window, BUILT_IN);
  // A refused `prepare` shows that the start is under way; before that there would be nothing to
  // take back.
  await vi.waitFor(() => expect(session.prepare()).toMatchObject({ success: false }));
  // Not awaited yet, since the start that it takes back still hangs until the next line.
  const answer = session[way]();
  resolve();
  expect(await start).toMatchObject({ success: false });
  expect(await answer).toMatchObject({ success: true });
  expect(capture).toBeUndefined();
  expect(setUserRecording).toHaveBeenLastCalledWith(false);
  // The session has to be usable again, without anything left of the start that was taken back.
  expect(await session.start(window, BUILT_IN)).toMatchObject({ success: true });
  await session.abandon();
});

test('without its helper the page has to capture, and a failed piece is told and costs only itself', async () => {
  startCapture = async () => {
    throw new Error('no portal');
  };
  const session = open();
  expect(await session.start(window)).toMatchObject({ systemAudioStrategy: 'browser-portal' });
  session.send(noise(4, 0.2, 2), 'mic');
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent).toEqual([['meeting-transcription-error', 'Corvena transcription endpoint is not configured']]);
  expect(await session.stop()).toMatchObject({ success: true, transcript: '' });
  expect(ended[0]?.sound?.path).toBeNull();
  // A second stop, with no meeting under way, still gives the result of the last one.
  expect(await session.stop()).toMatchObject({ success: true, transcript: '' });
  expect(await session.start(window, { provider: 'other' })).toEqual({
    success: false,
    error: 'Unsupported provider: other',
  });
});

test('a meeting whose sound can’t be kept is written down all the same', async () => {
  const session = open();
  await session.start(window, BUILT_IN);
  // Takes the folder away in the middle of the meeting, so that its sound has nowhere to go. The
  // process id in the pattern leaves the folders of other test processes alone.
  for (const folder of globSync(`vorlen-task-${process.pid}-*`, { cwd: getSafeTempDir() }))
    await rm(join(getSafeTempDir(), folder), { recursive: true });
  texts.system = ['Добрый день.'];
  capture?.onChunk(noise(4, 0.2, 1));
  expect(await session.stop()).toMatchObject({ success: true, transcript: 'Добрый день.' });
  // Must not reject either, although the folder is already gone.
  await ended[0]?.sound?.remove();
});
