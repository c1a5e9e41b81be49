/*
 * Checks the speaker and text embeddings from input to vector, using small fixture models whose
 * answers can be worked out by hand, and the text tokenizer on a tiny vocabulary. The loaded
 * sessions outlive a single call, so each of the first two tests must see the "not loaded" error
 * before it loads its model.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { bytesOf, floatsOf } from '../../base/floatBytes.ts';
import { speakerExtract, speakerLoad } from './speaker.ts';
import { computeFbank } from './speakerFeatures.ts';
import { meanPoolAndNormalize, textEmbed, textLoad } from './text.ts';
import { buildTextTokenizer } from './textTokenizer.ts';

const TONES = join(import.meta.dirname, '../../../test/fixtures/speech/tones');

test('a voice is known by its last eight seconds, from one frame on', async () => {
  const extract = (samples: Float32Array) => speakerExtract({ samplesBuffer: bytesOf(samples) });
  await expect(extract(new Float32Array(400))).rejects.toThrow('speaker session not loaded');
  await speakerLoad({ modelPath: join(TONES, 'speaker.onnx') });
  // This must resolve although the path leads nowhere: a load after the first leaves the open
  // session in use.
  await speakerLoad({ modelPath: '/nowhere/other.onnx' });

  // The model answers the mean of each channel, as far as it is above zero.
  const voice = Float32Array.from({ length: 200_000 }, (_, i) => Math.sin(i * (0.1 + i / 1e6)));
  const { embeddingBuffer } = await extract(voice);
  const embedding = floatsOf(embeddingBuffer as Uint8Array);
  // Eight seconds at 16 kHz are 128,000 samples; the first 72,000 of the voice must not count.
  const { features, numFrames } = computeFbank(voice.slice(-128_000));
  expect(embedding).toHaveLength(512);
  for (const channel of [0, 2, 30, 79]) {
    let sum = 0;
    for (let t = 0; t < numFrames; t++) sum += Math.max(0, features[80 * t + channel] ?? 0);
    expect(embedding[channel]).toBeCloseTo(sum / numFrames, 4);
  }
  // Without this, a comparison of zero with zero could pass for the channels above.
  expect(embedding[30]).toBeGreaterThan(0);

  // 400 samples fill exactly one frame; 399 fill none and give null, and 401 bytes are no multiple
  // of four.
  expect((await extract(new Float32Array(400))).embeddingBuffer).not.toBeNull();
  expect(await extract(new Float32Array(399))).toEqual({ embeddingBuffer: null });
  await expect(speakerExtract({ samplesBuffer: new Uint8Array(401) })).rejects.toThrow('whole 32-bit floats');
});

test('a text becomes the direction of its tokens', async () => {
  await expect(textEmbed({ text: 'note' })).rejects.toThrow('text session not loaded');
  await expect(textLoad({ modelDir: '/nowhere' })).rejects.toThrow('ENOENT');
  await textLoad({ modelDir: join(TONES, 'text') });

  // The model turns each token into the unit vector of its id; [CLS] is 2, [SEP] is 3.
  const embedding = floatsOf((await textEmbed({ text: 'Meeting, budget' })).embeddingBuffer);
  // Five different unit vectors average to 0.2 in five places. That vector is √5 / 5 long, so
  // scaling it to length one gives 1 / √5, about 0.447.
  const half = Math.fround(1 / Math.sqrt(5));
  const expected = new Float32Array(384);
  for (const id of [1, 2, 3, 5, 6]) expected[id] = half;
  expect(embedding).toEqual(expected);
});

test('nothing has no direction', () => {
  // The mean has length zero here, and dividing by it would give NaN.
  expect(meanPoolAndNormalize(new Float32Array(2 * 384), 2)).toEqual(new Float32Array(384));
});

const words = [
  '[UNK]',
  '[CLS]',
  '[SEP]',
  'hello',
  ',',
  'world',
  'wide',
  '!',
  'caf',
  'é',
  'b',
  '##ud',
  '##get',
  'get',
];
const tokenize = buildTextTokenizer(Object.fromEntries(words.map((word, id) => [word, id])));

// An underscore separates words and leaves no token. An unknown character costs one [UNK] and the
// cutting goes on behind it; the emoji counts as two, its UTF-16 units. "constructor" makes sure
// that names inherited from Object.prototype aren't taken for vocabulary entries.
test.each([
  ['', []],
  ['Hello, World_wide!', ['hello', ',', 'world', 'wide', '!']],
  ['café', ['caf', 'é']],
  ['budget get', ['b', '##ud', '##get', 'get']],
  ['xudget bxget', ['[UNK]', '##ud', '##get', 'b', '[UNK]', '##get']],
  ['мир 🙂', ['[UNK]', '[UNK]', '[UNK]', '[UNK]', '[UNK]']],
  ['constructor', Array(11).fill('[UNK]')],
])('cuts %j into pieces', (text, pieces) => {
  expect(tokenize(text).map((id) => words[id])).toEqual(['[CLS]', ...pieces, '[SEP]']);
});

// The 256 include [CLS] and [SEP], so 254 of the 300 words remain.
test('keeps 256 tokens of a text, and of one endless word too', () => {
  for (const text of ['hello '.repeat(300), 'z'.repeat(2_000_000)]) {
    expect(tokenize(text)).toHaveLength(256);
    expect(tokenize(text).at(-1)).toBe(words.indexOf('[SEP]'));
  }
  // An empty vocabulary falls back to the ids 101, 100 and 102 for start, unknown and end.
  expect(buildTextTokenizer({})('a')).toEqual([101, 100, 102]);
});
