/*
 * Runs the real recogniser from end to end: one engine and one worker process are started before
 * the tests and shared by them, so the order of the tests matters. Audio goes in as buffers, over
 * the local HTTP bridge or as a growing dictation, and the texts are compared with those stored
 * beside the samples. Several tests kill the worker or feed the engine rubbish and then transcribe
 * a good sample, which shows that the shared engine has recovered for the next one.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { debugLogger } from '../base/debugLogger.ts';
import { resourcesFolder } from '../base/folders.ts';
import { CorvenaLocalAsrManager } from './corvenaLocalAsrManager.ts';
import { getFFmpegPath } from './ffmpegUtils.ts';
import { OnnxWorkerClient } from './onnxWorkerClient.ts';

/** The engine as it runs, with its worker and the model that ships. */

const SAMPLES = join(import.meta.dirname, '../../test/fixtures/speech/samples');
/**
 * Takes the first and third columns of each line. Without `trim` a final newline would add an
 * entry with an empty name, which `joinSamples` would then try to read as a sample. The map keeps
 * the order of the lines, and the tests of joined recordings rely on it for both sound and text.
 */
const expected = new Map(
  readFileSync(join(SAMPLES, 'expected.tsv'), 'utf8')
    .trim()
    .split('\n')
    .map((line) => line.split('\t'))
    .map(([file = '', , text = '']) => [file, text]),
);
const sample = (name: string) => readFileSync(join(SAMPLES, name));

const userData = temporaryFolder();
const worker = new OnnxWorkerClient();
let engine: CorvenaLocalAsrManager;
let workerPid: unknown;

beforeAll(async () => {
  // The log entry is where these tests learn the worker's process id. The spy stays in place, so a
  // worker that is spawned after a kill replaces the id, and the next test that kills one hits the
  // living process.
  vi.spyOn(debugLogger, 'info').mockImplementation((message, context) => {
    if (message === 'onnx worker spawned') workerPid = (context as { pid: number }).pid;
  });
  // The model comes from the real resources, while any other folder that the engine asks for is a
  // temporary one.
  const getFolder = (name: string) => (name === 'resources' ? resourcesFolder : userData);
  const env = { CORVENA_HTTP_BRIDGE: '1' };
  engine = new CorvenaLocalAsrManager({ getFolder, isPackaged: false }, { worker, env });
  await engine.start();
});

afterAll(async () => {
  // The worker was made here and handed to the engine, so it is stopped separately, after the
  // engine that uses it.
  await engine.stop();
  await worker.stop();
});

/**
 * The converted sound comes back through standard output. A pipe can't be rewound, so a WAV header
 * is written before the length of the sound is known, as happens with streamed files.
 */
const recode = (name: string, ...args: string[]) =>
  execFileSync(getFFmpegPath() as string, [
    ...['-loglevel', 'error', '-i', join(SAMPLES, name), ...args],
    'pipe:1',
  ]);

async function transcribeOverHttp(audio: Buffer): Promise<[status: number, answer: unknown]> {
  const body = new FormData();
  body.set('file', new Blob([new Uint8Array(audio)]), 'sentence');
  // No content type is set here: `fetch` derives it from the form, together with the boundary that
  // the server needs to split the body.
  const response = await fetch(`${engine.getApiBaseUrl()}/audio/transcriptions`, { method: 'POST', body });
  return [response.status, await response.json()];
}

test.each([
  ['WAV, 16 kHz mono', ['-f', 'wav']],
  ['WAV, 48 kHz stereo', ['-f', 'wav', '-ar', '48000', '-ac', '2']],
  ['WAV, 24-bit', ['-f', 'wav', '-c:a', 'pcm_s24le', '-ar', '44100']],
  ['MP3, 44.1 kHz stereo', ['-f', 'mp3', '-ar', '44100', '-ac', '2']],
  ['OGG, 48 kHz mono', ['-f', 'ogg', '-c:a', 'libopus', '-ar', '48000']],
  ['WebM, 48 kHz stereo', ['-f', 'webm', '-ar', '48000', '-ac', '2']],
])('answers what was said over HTTP: %s', async (_format, args) => {
  const answer = await transcribeOverHttp(recode('07.wav', ...args));
  expect(answer).toEqual([200, { text: expected.get('07.wav') }]);
});

test('reads an M4A file that keeps its index at the end', async () => {
  const file = join(userData, 'memo.m4a');
  // An MP4 container is completed by going back in the file, which a pipe doesn't allow. So the
  // sound goes to a real file, and the `pipe:1` that `recode` appends becomes a second output
  // whose `null` format writes nothing.
  recode('07.wav', '-c:a', 'aac', '-y', file, '-f', 'null');
  expect((await engine.transcribeAudioBuffer(readFileSync(file))).text).toBe(expected.get('07.wav'));
});

/** Each begins on a step of the model, as it does alone: between two the small one may hear "с ном" for "сном". */
function joinSamples(pauseBefore: number): Buffer {
  const STEP = 1280;
  // The first 44 bytes are the WAV header. Left between the sounds, they would be heard as a
  // click.
  const sounds = [...expected.keys()].map((name) => sample(name).subarray(44));
  // Zeros fill each sound up to a whole step: 3000 bytes leave a remainder of 440, so 840 are
  // added and 3840 make three steps. A sound that already fits gets one more step of silence. The
  // pause before them keeps the alignment, since a second of 32,000 bytes is exactly 25 steps.
  const padded = sounds.flatMap((sound) => [sound, Buffer.alloc(STEP - (sound.length % STEP))]);
  const whole = Buffer.concat([
    sample('01.wav').subarray(0, 44),
    Buffer.alloc(32_000 * pauseBefore),
    ...padded,
  ]);
  // Offset 40 holds the length of the sound data. The header was taken from the first sample, so
  // without this a reader could stop after that sample's length.
  whole.writeUInt32LE(whole.length - 44, 40);
  return whole;
}

// The pause shifts the speech against the places where the recording is cut, so each run puts the
// borders at other words.
test.each([0, 4, 9, 14, 19])(
  'cuts no word of a long recording, begun %i seconds earlier',
  async (seconds) => {
    const { text, chunksTotal } = await engine.transcribeAudioBuffer(joinSamples(seconds));
    // Guards the test itself: a recording recognised in one piece would have no borders to check.
    expect(chunksTotal).toBeGreaterThan(2);
    expect(text).toBe([...expected.values()].join(' '));
  },
);

test('recognises each piece of a dictation once, all but the last before it ends', async () => {
  const request = vi.spyOn(worker, 'request');
  const recording = joinSamples(0);
  // Sends one second at a time, starting behind the header, because a recording under way consists
  // of bare samples. The last piece may be shorter, as `subarray` stops at the end.
  for (let end = 44; end < recording.length; end += 32_000)
    engine.recordings.add('dictation', recording.subarray(end, end + 32_000));
  // Two pieces must be recognised while the dictation is still open. The final call then adds a
  // single request to the worker, three in all for three chunks, so the earlier results were
  // reused.
  await vi.waitFor(() => expect(request).toHaveBeenCalledTimes(2));
  const { text, chunksTotal } = await engine.transcribeDictation(recording);
  engine.recordings.end('dictation');
  expect(chunksTotal).toBe(3);
  expect(request).toHaveBeenCalledTimes(3);
  expect(text).toBe([...expected.values()].join(' '));
});

test('gives eight at once the texts that each gets alone', async () => {
  const names = [...expected.keys()].slice(0, 8);
  // All eight are started before any is awaited, so a mix-up between answers would put a text
  // under the wrong name.
  const results = await Promise.all(names.map((name) => engine.transcribeAudioBuffer(sample(name))));
  expect(results.map(({ text }) => text)).toEqual(names.map((name) => expected.get(name)));
});

// The digits in the pattern require a real exit code: an ffmpeg ended by a signal has null there.
test.each([
  ['nothing', Buffer.alloc(0), /^ffmpeg decode failed \(\d+\): .*Invalid data/],
  ['a text', Buffer.from('no sound at all '.repeat(10)), /^ffmpeg decode failed \(\d+\): .*Invalid data/],
  ['a header that is cut off', sample('01.wav').subarray(0, 30), /^ffmpeg decode failed/],
])('refuses %s and goes on', async (_what, audio, message) => {
  await expect(engine.transcribeAudioBuffer(audio)).rejects.toThrow(message);
  expect((await engine.transcribeAudioBuffer(sample('05.wav'))).text).toBe(expected.get('05.wav'));
});

test('comes back after its worker was killed, and then finishes what was dictated', async () => {
  const broken = engine.transcribeAudioBuffer(sample('12.wav'));
  const dictation = engine.transcribeDictation(sample('07.wav'));
  // Both recognitions are already begun here. The plain one is lost with the worker, while the
  // dictation has to survive the restart and still give its text.
  process.kill(workerPid as number, 'SIGKILL');
  await expect(broken).rejects.toThrow('ONNX worker crashed');
  // The checks up to the awaited dictation describe the time before the new worker is ready, so
  // nothing slow may be put between them.
  expect(engine.getStatus().healthStatus).toBe('loading');
  await expect(engine.transcribeAudioBuffer(sample('05.wav'))).rejects.toThrow('worker restarting');
  const message = 'model not ready (loading: worker restarting)';
  expect(await transcribeOverHttp(sample('05.wav'))).toEqual([503, { error: { message } }]);

  expect((await dictation).text).toBe(expected.get('07.wav'));
  expect(engine.getStatus().healthStatus).toBe('ok');
  expect((await engine.transcribeAudioBuffer(sample('05.wav'))).text).toBe(expected.get('05.wav'));
});

test('can be restarted while its worker is still away', async () => {
  process.kill(workerPid as number, 'SIGKILL');
  // The death of a process is noticed a little later, so the status has to be polled before the
  // engine is stopped in that state.
  await vi.waitFor(() => expect(engine.getStatus().healthStatus).toBe('loading'));
  await engine.stop();
  await engine.start();
  expect(engine.getStatus()).toMatchObject({ healthStatus: 'ok', healthDetail: null });
  expect((await engine.transcribeAudioBuffer(sample('05.wav'))).text).toBe(expected.get('05.wav'));
});

test('fetches anew what was stored as its model but is none', async () => {
  const home = join(userData, 'hotel');
  const modelFolder = join(home, 'model-cache/corvena/corvena-v3-e2e-rnnt');
  mkdirSync(modelFolder, { recursive: true });
  const files = ['encoder.onnx', 'decoder.onnx', 'joint.onnx', 'vocab.txt'].map(
    (end) => `v3_e2e_rnnt_${end}`,
  );
  const shipped = (name: string) => readFileSync(join(resourcesFolder, 'corvena-model', name));
  // Places 0 and 3 leave no remainder, so the encoder and the vocabulary get the web page, and the
  // decoder and the joint get the real content.
  for (const [place, name] of files.entries())
    writeFileSync(join(modelFolder, name), place % 3 ? shipped(name) : '<html>Welcome to our hotel</html>');
  const asked: string[] = [];
  const hub = createServer(({ url = '' }, response) => {
    asked.push(basename(url));
    response.end(shipped(basename(url)));
  }).listen(0, '127.0.0.1');
  await once(hub, 'listening');

  // A second worker keeps this engine's broken model away from the one that the other tests share.
  const worker = new OnnxWorkerClient();
  onTestFinished(async () => {
    hub.close();
    await worker.stop();
  });
  const env = { VORLEN_MODEL_HUB: `http://127.0.0.1:${(hub.address() as AddressInfo).port}` };
  const getFolder = (name: string) => (name === 'resources' ? resourcesFolder : home);
  const guest = new CorvenaLocalAsrManager({ getFolder, isPackaged: false }, { worker, env });
  await guest.start();
  expect(guest.getStatus()).toMatchObject({ healthStatus: 'ok' });
  // Only the two spoiled files are requested, the vocabulary before the encoder; the two good ones
  // are kept.
  expect(asked).toEqual([files[3], files[0]]);
});

test('recognises what is still on its way when the model is unloaded', async () => {
  const recognition = engine.transcribeAudioBuffer(sample('05.wav'));
  // The unloading is requested without waiting for the recognition, which must still finish with
  // its full text.
  await worker.request('corvena.unload', {});
  expect((await recognition).text).toBe(expected.get('05.wav'));
});
