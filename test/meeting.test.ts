/*
 * Records meetings from two sides, what the loudspeakers play and what the microphone hears, on a
 * desktop shared by all tests and reset after each. The first test checks how sentences are
 * divided between the sides. The other two kill or stop processes in the middle of the work, then
 * check which text survives and that no files or processes remain.
 */
import { once } from 'node:events';
import { globSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type Desktop, startDesktop } from './desktop/desktop.ts';
import { output } from './desktop/programs.ts';
import { startWithMeetings } from './meeting/recordMeeting.ts';
import { processesOf, signalAll } from './shell.ts';
import { expectSpoken, type Recording } from './speaker.ts';
import { installVoiceModels } from './voices.ts';
import { recordings } from './vorlen.ts';

let desktop: Desktop;

beforeAll(async () => {
  desktop = await startDesktop();
  // The microphone hears the loudspeakers, a tenth as loud.
  const pactl = (...args: string[]) => output('pactl', args, desktop.env);
  await pactl('load-module', 'module-loopback', 'source=speakers.monitor', 'sink=voice', 'latency_msec=20');
  const streams = await pactl('list', 'short', 'sink-inputs');
  // Fields are separated by tabs and the loopback's stream is taken from the last line: one that
  // begins with `7` and a tab gives the id `7`.
  await pactl('set-sink-input-volume', streams.split('\n').at(-1)?.split('\t')[0] ?? '', '0.1');
  installVoiceModels(path.join(desktop.home, '.cache/halvora/diarization-models'));
});
afterEach(() => desktop.reset());
afterAll(() => desktop?.close());

/**
 * Sentences count from 1, so number 1 is `recordings[0]`.
 */
const sentence = (number: number) => recordings[number - 1] as Recording;
const heard = (number: number) => output('paplay', ['--device=speakers', sentence(number).file], desktop.env);
const say = (number: number) => desktop.playIntoMicrophone(sentence(number).file);

test('with loudspeakers on, every sentence of a meeting is there once, on its side and in order', async () => {
  const application = await startWithMeetings(desktop);
  await application.run('bridge.setMeetingSessionSpeakerConfig({ expectedCount: 2 })');
  expect(await application.start()).toMatchObject({ success: true, systemAudioStrategy: 'portal-helper' });
  await heard(1);
  await say(2);
  await heard(3);
  await heard(4);
  await say(5);
  // Both sides speak at once here, and neither sentence may be lost or land on the other side.
  await Promise.all([heard(6), say(7)]);
  await say(8);
  await application.stop();

  const segments = await application.segmentsAfterwards();
  for (const [side, speaker, numbers] of [
    ['system', 'speaker_0', [1, 3, 4, 6]],
    ['mic', 'you', [2, 5, 7, 8]],
  ] as const) {
    const own = segments.filter(({ source }) => source === side);
    expect(new Set(own.map((segment) => segment.speaker))).toEqual(new Set([speaker]));
    const text = numbers.map((number) => sentence(number).text).join(' ');
    // The joined sentences are judged as one recording, so an echo kept on the microphone's side
    // would count as wrong text.
    expectSpoken(own.map((segment) => segment.text).join(' '), { ...sentence(1), text });
  }
});

test('whoever of its programs is killed, a meeting goes on, and nothing of it stays behind', async () => {
  const application = await startWithMeetings(desktop);
  const words = async () => (await application.meeting()).segments.map(({ text }) => text).join(' ');
  await application.start();
  // Stopped first, so that pieces are surely waiting when the recogniser is killed. Their words
  // must still come, in order.
  signalAll(desktop, 'halvora-onnx', 'SIGSTOP');
  for (const number of [1, 3, 4]) await heard(number); // the first piece has to wait
  signalAll(desktop, 'halvora-onnx', 'SIGKILL');
  await expect.poll(words).toMatch(/на работу.*программу/);

  signalAll(desktop, 'linux-system-audio-helper', 'SIGKILL');
  // The loss of the helper is reported once, and the microphone's side goes on: the next sentence
  // is only spoken there.
  await expect.poll(async () => (await application.meeting()).errors).toHaveLength(1);
  await say(8);
  await application.stop();
  expect(await words()).toContain('самолет');

  // Looks every 5 ms, as the process may be short-lived.
  await expect.poll(() => processesOf(desktop, 'diarize.ts'), { interval: 5 }).not.toEqual([]);
  signalAll(desktop, 'diarize.ts', 'SIGKILL');
  const segments = await application.segmentsAfterwards();
  // The text outlives the killed process, only without a speaker.
  expect(segments[0]).not.toHaveProperty('speaker');

  const sounds = () => globSync('vorlen-task-*/*.pcm', { cwd: desktop.env.TMPDIR });
  await expect.poll(sounds).toEqual([]);
  await application.start();
  await expect.poll(sounds).toHaveLength(1);
  // Killed like this, the application can't remove its sound file or helper itself; they have to
  // be gone once it has been started again.
  application.program.kill('SIGKILL');
  await once(application.program, 'exit');
  await startWithMeetings(desktop);
  await expect.poll(sounds).toEqual([]);
  await expect.poll(() => processesOf(desktop, 'linux-system-audio-helper')).toEqual([]);
});

test('a quit in the middle of a meeting, while a recording is decoded, leaves nothing behind', async () => {
  // What already ran is left out of the comparison at the end.
  const before = processesOf(desktop, '');
  const application = await startWithMeetings(desktop);
  await application.start();
  const file = path.join(desktop.home, 'recording.m4a');
  // Looping 40 times plays the sentence 41 times, so a sentence of 3 seconds gives about two
  // minutes to decode.
  const source = ['-stream_loop', '40', '-i', sentence(1).file];
  await output('ffmpeg', ['-y', '-loglevel', 'error', ...source, '-b:a', '8k', file], desktop.env);
  const audio = `Uint8Array.fromBase64('${readFileSync(file, 'base64')}')`;
  // Not awaited, and its failure is ignored: the quit cuts it off.
  application.run(`bridge.transcribeLocalCorvena({ audio: ${audio} })`).catch(() => {});
  while (processesOf(desktop, 'pipe:1').length === 0) await pause(1);
  signalAll(desktop, 'pipe:1', 'SIGSTOP'); // or it might be done before the end

  application.program.kill('SIGTERM');
  // Code 0 and no signal: the application handled SIGTERM and ended by itself.
  expect(await once(application.program, 'exit')).toEqual([0, null]);
  // A stopped process acts on SIGTERM only when it goes on, so the decoder has to be woken before
  // one can expect it to end.
  signalAll(desktop, 'pipe:1', 'SIGCONT');
  // Checked at once, without polling: the files must be gone by the time the application exits.
  expect(readdirSync(desktop.env.TMPDIR as string)).toEqual([]);
  expect(readdirSync(path.join(desktop.home, '.halvora'))).toEqual([]);
  await expect.poll(() => processesOf(desktop, '').filter((id) => !before.includes(id))).toEqual([]);
});
