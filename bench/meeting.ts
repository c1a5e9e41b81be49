/*
 * Measures meetings in two ways. The long one feeds a made-up minute of talk 120 times into a
 * session with a real recogniser but a mocked clock, which moves on only when the recognition
 * under way is finished; it yields delays, memory and processor time. The short one runs the whole
 * application on a desktop for about 30 real seconds and splits the load among its processes.
 */
import { readFileSync } from 'node:fs';
import { mkdtempDisposable } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mock } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { resourcesFolder } from '../src/base/folders.ts';
import { DEFAULT_SYSTEM_AUDIO_ACCESS } from '../src/meetings/common/systemAudioAccess.ts';
import { createFakeShell, type FakeWindow } from '../src/shell/fake.ts';
import { CorvenaLocalAsrManager } from '../src/speech/corvenaLocalAsrManager.ts';
import { onnxWorkerClient } from '../src/speech/onnxWorkerClient.ts';
import { readSamples } from '../src/speech/wavReader.ts';
import { MEETING_SAMPLE_RATE } from '../src/transcripts/audioUtils.ts';
import { MeetingSession } from '../src/transcripts/session/meetingSession.ts';
import { MeetingSystemAudio } from '../src/transcripts/session/meetingSystemAudio.ts';
import { startDesktop } from '../test/desktop/desktop.ts';
import { output } from '../test/desktop/programs.ts';
import { startWithMeetings } from '../test/meeting/recordMeeting.ts';
import { processesOf } from '../test/shell.ts';
import { recordings } from '../test/vorlen.ts';
import { median } from './tools/median.ts';
import { familyOf, memoryOf, processorTimeOf } from './tools/processes.ts';

const MINUTES = 120;
const STEP_MS = 50;
/**
 * Two bytes a sample: at 24,000 samples a second, 50 ms would be 2,400 bytes.
 */
const STEP_BYTES = (STEP_MS * MEETING_SAMPLE_RATE * 2) / 1000;
const WAV_HEADER_BYTES = 44;
const ECHO = 0.1;
const LIVE_MS = 30_000;

/** A meeting of two hours, played faster than it lasts, and a short one as people have it. */
export default async function meeting() {
  return [...(await playLongMeeting()), ...(await watchRealMeeting())];
}

async function playLongMeeting() {
  await using folder = await mkdtempDisposable(join(tmpdir(), 'vorlen-bench-'));
  const shell = createFakeShell({ folders: { userData: folder.path, resources: resourcesFolder } });
  onnxWorkerClient.attach(shell.app);
  const engine = new CorvenaLocalAsrManager(shell.app);
  await engine.start();
  // Recognitions that have begun and not ended; the loop below holds the clock while there are
  // some.
  let underWay = 0;
  const session = new MeetingSession<null>({
    engine: {
      async transcribeAudioBuffer(audio) {
        underWay++;
        // `finally` counts down after a failure too, so a failed recognition can't hold up the
        // meeting for ever.
        return engine.transcribeAudioBuffer(audio).finally(() => underWay--);
      },
    },
    systemAudio: new MeetingSystemAudio({
      getSystemAudioAccess: async () => DEFAULT_SYSTEM_AUDIO_ACCESS,
      audioTapManager: { stop: async () => {} } as never,
      linuxPortalAudioManager: { stop: async () => {} } as never,
    }),
    liveSpeakers: { start: async () => false, feedAudio() {}, stop: async () => null },
    setUserRecording() {},
    getOneOnOneAttendee: () => null,
    afterMeeting: ({ sound }) => void sound?.remove(),
    getControlPanel: () => undefined,
  });
  const window = shell.windows.create({ width: 1, height: 1 }) as FakeWindow;
  const { system, mic } = conversation();
  const memory = () => memoryOf(familyOf(process.pid));
  const delays: number[] = [];
  const sizes: number[] = [];
  const before = processorTimeOf(familyOf(process.pid));

  // The clock goes on when all is done that was due.
  mock.timers.enable({ apis: ['setInterval', 'setTimeout', 'Date'], now: Date.now() });
  await session.start(window, { baseUrl: engine.getApiBaseUrl() });
  for (let minute = 0; minute < MINUTES; minute++) {
    for (let at = 0; at < system.length; at += STEP_BYTES) {
      session.send(system.subarray(at, at + STEP_BYTES), 'system');
      session.send(mic.subarray(at, at + STEP_BYTES), 'mic');
      const due = performance.now();
      mock.timers.tick(STEP_MS);
      await nextTurn();
      // Most of the clock's steps needn't start a recognition; those without one give no delay.
      if (!underWay) continue;
      while (underWay) await nextTurn();
      delays.push(performance.now() - due);
    }
    // What the fake shell has recorded would otherwise pile up and count as memory.
    shell.calls.length = 0;
    // With 120 minutes this holds for minutes 9, 39, 69, 99 and 119, counted from 0. The five
    // sizes match the labels 10, 40, 70, 100 and 120 below, so both change together.
    if (minute % (MINUTES / 4) === 9 || minute === MINUTES - 1) sizes.push(memory());
  }
  const used = processorTimeOf(familyOf(process.pid)) - before;
  const { transcript } = (await session.stop()) as { transcript: string };
  // Comes before the engine is stopped: nobody ticks the mocked clock any more, so a wait on it
  // would not end.
  mock.timers.reset();
  await engine.stop();
  await onnxWorkerClient.stop();

  // A twelfth of all delays stands for ten minutes, as every minute plays the same sound: 480
  // delays give 40.
  const tenMinutes = Math.round((delays.length * 10) / MINUTES);
  const figure = (name: string, value: number, unit: string, note?: string) => ({
    name: `meeting of two hours: ${name}`,
    value,
    unit,
    note,
  });
  // The load refers to the time the meeting lasts, not the time it took to play: 72,000 ms of
  // processor time / 120 / 600 is 1 %.
  return [
    figure('both texts after their piece, first ten minutes', median(delays.slice(0, tenMinutes)), 'ms'),
    figure('both texts after their piece, last ten minutes', median(delays.slice(-tenMinutes)), 'ms'),
    ...[10, 40, 70, 100, 120].map((minute, i) =>
      figure(`memory after ${minute} min`, sizes[i] as number, 'MB'),
    ),
    figure('main process and recogniser, of one core', used / MINUTES / 600, '%'),
    figure('transcript', transcript.length / 1000, 'kB'),
  ];
}

/** A minute in which both sides take turns, and the microphone hears the loudspeakers. */
function conversation(): { system: Buffer; mic: Buffer } {
  const system = new Int16Array(60 * MEETING_SAMPLE_RATE);
  const mic = new Int16Array(system.length);
  // A turn begins every 5 s, the eleventh at 50 s. Even turns go to the loudspeakers, odd ones to
  // the microphone.
  for (const [turn, { file }] of recordings.slice(0, 11).entries()) {
    const samples = readSamples(readFileSync(file).subarray(WAV_HEADER_BYTES));
    const start = turn * 5 * MEETING_SAMPLE_RATE;
    // Stretches the recording to one and a half times its samples by repeating some: outputs 0, 1
    // and 2 take inputs 0, 0 and 1. Writes past the end of the minute are ignored by the typed
    // array.
    for (let i = 0; i < samples.length * 1.5; i++) {
      (turn % 2 ? mic : system)[start + i] = (samples[Math.floor(i / 1.5)] as number) * 32_767;
    }
  }
  // The echo comes 100 ms late at a tenth of its strength: 10,000 on the loudspeakers adds 1,000
  // to the microphone.
  const delay = MEETING_SAMPLE_RATE / 10;
  for (let i = delay; i < mic.length; i++) (mic[i] as number) += ECHO * (system[i - delay] as number);
  return { system: Buffer.from(system.buffer), mic: Buffer.from(mic.buffer) };
}

/** What it costs with all that belongs to it, the page at the microphone and the capture included. */
async function watchRealMeeting() {
  await using desktop = await startDesktop();
  const application = await startWithMeetings(desktop);
  // Functions rather than lists, so that the processes are looked up anew at each reading.
  const parts: [name: string, processes: () => number[]][] = [
    ['main process', () => [application.program.pid as number]],
    ['recogniser', () => processesOf(desktop, 'halvora-onnx')],
    ['capture', () => processesOf(desktop, 'linux-system-audio-helper')],
    ['page and desktop host', () => processesOf(desktop, '\0-m\0host\0').flatMap(familyOf)],
  ];
  await application.start();
  const before = parts.map(([, processes]) => processorTimeOf(processes()));
  const start = performance.now();
  for (let turn = 0; performance.now() < start + LIVE_MS; turn++) {
    const { file } = recordings[turn % 11] as (typeof recordings)[number];
    await output('paplay', [`--device=${turn % 2 ? 'voice' : 'speakers'}`, file], desktop.env);
  }
  // Measured, because a recording that began before the limit still plays to its end.
  const duration = performance.now() - start;
  const figures = parts.map(([name, processes], i) => ({
    name: `meeting as it happens: ${name}, of one core`,
    value: (100 * (processorTimeOf(processes()) - (before[i] as number))) / duration,
    unit: '%',
  }));
  await application.stop();
  return figures;
}
