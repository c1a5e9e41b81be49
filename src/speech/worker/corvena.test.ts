/*
 * Runs whole recognitions on small models that turn tones into syllables, so that a change in
 * features, decoding or vocabulary shows up as a different text. Further tests cover the life of
 * the loaded model: queued recognitions, unloading in the middle of one, loads that fail, and an
 * encoder in a helper process. The model is shared state of the module, so it is unloaded before
 * each test. The last tables check the vocabulary parser and the choice of the best score on their
 * own.
 */
import { randomBytes } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/temporaryFolder.ts';
import { bytesOf } from '../../base/floatBytes.ts';
import { corvenaLoad, corvenaTranscribe, corvenaUnload } from './corvena.ts';
import { parseVocabulary } from './corvenaVocab.ts';
import { textEmbed, textLoad } from './text.ts';
import { corvenaArgmax } from './transducer.ts';

/** The models of tones write a syllable for each tone; a broken rule of decoding changes the text. */
const TONES = join(import.meta.dirname, '../../../test/fixtures/speech/tones');
/**
 * Samples in one encoder frame: 640 at 16 kHz are 40 ms.
 */
const FRAME = 640;
const paths = {
  encoderPath: join(TONES, 'v3_e2e_rnnt_encoder.onnx'),
  decoderPath: join(TONES, 'v3_e2e_rnnt_decoder.onnx'),
  joinerPath: join(TONES, 'v3_e2e_rnnt_joint.onnx'),
  vocabPath: join(TONES, 'v3_e2e_rnnt_vocab.txt'),
  aneEncoder: null,
};
const folder = temporaryFolder();

/** Each tone as its frequency (0 is silence) and how many encoder frames it lasts. */
function play(...tones: [hz: number, frames: number][]): { pcmBuffer: Uint8Array } {
  // Each tone starts its sine anew at 0, and a frequency of 0 makes every sample 0.
  const samples = tones.flatMap(([hz, frames]) =>
    Array.from({ length: frames * FRAME }, (_, i) => 0.5 * Math.sin((2 * Math.PI * hz * i) / 16_000)),
  );
  return { pcmBuffer: bytesOf(Float32Array.from(samples)) };
}

// corvenaLoad ignores its paths while a model is loaded, so without this a test would go on with
// the model of the one before.
beforeEach(() => {
  corvenaUnload();
});

// Three tokens in each of two frames make the six letters of the 4000 Hz case. The 40 frames of
// one tone write a single word, and the same tone after a silence writes it again. The last
// recording is 319 samples of 4 bytes each.
test.each([
  [
    'words are joined from their pieces',
    play([0, 5], [2000, 5], [0, 5], [2500, 5], [0, 5], [1000, 5]),
    'привет мир',
  ],
  ['a sound is written once, however long it lasts', play([1000, 40], [0, 3], [1000, 1]), 'мир мир'],
  ['one frame gives three tokens at most', play([0, 2], [4000, 2], [0, 2]), 'аааааа'],
  ['upper and lower case are different pieces', play([3000, 3], [0, 3], [3500, 3]), 'завтра Завтра'],
  ['silence gives nothing', play([0, 50]), ''],
  ['less than a frame gives nothing', { pcmBuffer: new Uint8Array(319 * 4) }, ''],
])('%s', async (_rule, recording, text) => {
  await corvenaLoad(paths);
  expect(await corvenaTranscribe(recording)).toEqual({ text });
});

test('a token that the vocabulary lacks is counted but writes nothing', async () => {
  // Ids 1 and 2 are left out and the blank stays at 3. The 4000 Hz tone, which writes letters with
  // the full vocabulary, now falls into the gap.
  const vocabPath = join(folder, 'short.txt');
  writeFileSync(vocabPath, '▁мир 0\n<blk> 3\n');
  await corvenaLoad({ ...paths, vocabPath });
  const recording = play([4000, 1], [0, 2], [1000, 2]);
  expect(await corvenaTranscribe(recording)).toEqual({ text: 'мир' });
});

test('a note to be found by its meaning waits until nobody speaks', async () => {
  await corvenaLoad(paths);
  await textLoad({ modelDir: join(TONES, 'text') });
  const ends: string[] = [];
  // Each recording lasts 500 frames, or 20 seconds. The note is asked for between the two and
  // still ends last, so even a recognition that was queued after it goes first.
  await Promise.all([
    corvenaTranscribe(play([1000, 500])).then(() => ends.push('speech')),
    textEmbed({ text: 'note' }).then(() => ends.push('note')),
    corvenaTranscribe(play([1000, 500])).then(() => ends.push('speech')),
  ]);
  expect(ends).toEqual(['speech', 'speech', 'note']);
});

test('a recognition ends with the model that it began with', async () => {
  await corvenaLoad(paths);
  // The call takes hold of its model before it first waits, so the unload on the next line can't
  // pull it away. A call made after the unload finds no model and is refused.
  const recognition = corvenaTranscribe(play([2000, 5], [0, 200], [2500, 5]));
  expect(corvenaUnload()).toEqual({ ok: true });
  expect(await recognition).toEqual({ text: 'привет' });
  await expect(corvenaTranscribe(play([2000, 5]))).rejects.toThrow('corvena sessions not loaded');
});

describe('a model that is broken', () => {
  const noise = join(folder, 'noise.onnx');
  const badVocabulary = join(folder, 'bad.txt');
  // These files are written while the tests are being collected, before any of them runs.
  writeFileSync(noise, randomBytes(50_000));
  writeFileSync(badVocabulary, '▁мир 0\nвет\n');

  test.each([
    ['an encoder of noise', { encoderPath: noise }, /noise\.onnx/],
    ['a joiner that is missing', { joinerPath: join(folder, 'none.onnx') }, /none\.onnx/],
    ['a vocabulary with a bad line', { vocabPath: badVocabulary }, 'bad vocab line: "вет"'],
  ])('%s fails the load, and the right one can be loaded after it', async (_what, broken, message) => {
    await expect(corvenaLoad({ ...paths, ...broken })).rejects.toThrow(message);
    await expect(corvenaTranscribe(play([2000, 5]))).rejects.toThrow('corvena sessions not loaded');
    // A failed load leaves neither a model nor a pending load behind, so this one starts afresh.
    const loaded = await corvenaLoad(paths);
    expect(loaded).toEqual({ ok: true, encoder: 'onnx', maxChunkSamples: null, aneInfo: null });
    // With a model loaded the paths aren't looked at, so even broken ones give the same answer.
    expect(await corvenaLoad({ ...paths, ...broken })).toEqual(loaded);
  });
});

describe('with the encoder in a helper program', () => {
  // Node itself plays the helper: the model path is the script that it runs, and the compute units
  // tell the script how to behave.
  const aneEncoder = {
    helperPath: process.execPath,
    modelPath: join(TONES, '../aneEncoder.ts'),
    computeUnits: 'crash after one',
  };
  const hello = play([2000, 5], [0, 5], [2500, 5]);

  test('recognises the same, and replaces a helper that died', async () => {
    const loaded = await corvenaLoad({ ...paths, encoderPath: null, aneEncoder });
    // The recording is 15 frames of 640, or 9600 samples, well within this limit.
    expect(loaded).toMatchObject({ encoder: 'ane', maxChunkSamples: 64_160, aneInfo: { windowFrames: 400 } });
    expect(await corvenaTranscribe(hello)).toEqual({ text: 'привет' });
    // The helper serves one encode and exits, so the second recognition fails. The failure isn't
    // retried; the third call gets a new helper.
    await expect(corvenaTranscribe(hello)).rejects.toThrow('ANE encoder helper exited');
    expect(await corvenaTranscribe(hello)).toEqual({ text: 'привет' });
  });

  test('has no other encoder to fall back on', async () => {
    // The path of the ONNX encoder is still set here, but openModel looks at it only when no
    // helper is configured.
    const load = corvenaLoad({ ...paths, aneEncoder: { ...aneEncoder, helperPath: '/nowhere/helper' } });
    await expect(load).rejects.toThrow(
      /^CoreML\/ANE encoder unavailable \(needs macOS 14\+ on Apple Silicon\): ANE encoder helper failed to spawn/,
    );
  });
});

// The id follows the last gap in a line, so a piece may contain spaces. Empty lines are skipped,
// missing ids become empty pieces, and a repeated id keeps the later piece. With no <blk> the
// blank here is the highest id.
test.each([
  ['a b 1\r\n\n<blk> 0\n', ['<blk>', 'a b'], 0],
  ['x\t0\ny 3\nz 3  \n', ['x', '', '', 'z'], 3],
])('reads the vocabulary %j', (text, pieces, blank) => {
  expect(parseVocabulary(text)).toEqual({ pieces, blank });
});

// The first of equal scores wins. NaN is passed over even at the front, and where nothing beats
// anything the answer is 0.
test.each([
  [[1, 5, 5], 1],
  [[Number.NaN, -2, Number.NaN, -1], 3],
  [[Number.NaN, Number.NaN], 0],
  [[Number.NEGATIVE_INFINITY, Number.NEGATIVE_INFINITY], 0],
])('of the scores %j number %i wins', (scores, best) => {
  expect(corvenaArgmax(Float32Array.from(scores))).toBe(best);
});
