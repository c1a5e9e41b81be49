import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { InferenceSession } from 'onnxruntime-node';
import { OnnxWorkerClient } from '../src/speech/onnxWorkerClient.ts';
import { tryDecodeWav } from '../src/speech/wavReader.ts';
import { SMALL_MODEL_THREADS } from '../src/speech/worker/corvena.ts';
import { openOnnxEncoder } from '../src/speech/worker/corvenaEncoder.ts';
import { computeCorvenaFeatures } from '../src/speech/worker/corvenaFeatures.ts';
import { loadCorvenaVocab } from '../src/speech/worker/corvenaVocab.ts';
import { bytesOf } from '../src/speech/worker/floatBytes.ts';
import { onnxRuntime, openSession } from '../src/speech/worker/runtime.ts';
import { decodeGreedily } from '../src/speech/worker/transducer.ts';

const SECONDS = 25;
const ROUNDS = 25;

const root = join(import.meta.dirname, '..');
const model = (part: string) => join(root, 'resources/corvena-model', `v3_e2e_rnnt_${part}`);
const paths = {
  encoderPath: model('encoder.onnx'),
  decoderPath: model('decoder.onnx'),
  joinerPath: model('joint.onnx'),
  vocabPath: model('vocab.txt'),
  aneEncoder: null,
};

/** What the recognition of a 25-second clip costs, and how much of it the model's own runs can't do without. */
export default async function speech() {
  const recording = readFileSync(join(root, 'test/fixtures/speech/samples/12.wav'));
  const samples = tryDecodeWav(recording)?.slice(0, SECONDS * 16_000);
  if (!samples) throw new Error('the recording can not be read');

  const client = new OnnxWorkerClient();
  await client.request('corvena.load', paths);
  const whole = await median(() => client.request('corvena.transcribe', { pcmBuffer: bytesOf(samples) }));
  await client.stop();

  const encoder = await openOnnxEncoder(paths.encoderPath);
  const decoder = await openSession(paths.decoderPath, SMALL_MODEL_THREADS);
  const joiner = await openSession(paths.joinerPath, SMALL_MODEL_THREADS);
  const { blank } = await loadCorvenaVocab(paths.vocabPath);
  const features = computeCorvenaFeatures(samples);
  const encoded = await encoder.encode(features);
  const tokens = await decodeGreedily(decoder, joiner, encoded, blank);

  const featuresTime = await median(() => computeCorvenaFeatures(samples));
  const encoderTime = await median(() => encoder.encode(features));
  const decoderTime = await median(() => decodeGreedily(decoder, joiner, encoded, blank));
  // A decoder run for each token and one before the first; a joiner run for each token and each frame.
  const decoderFloor = await median(() => runBare(decoder, tokens.length + 1));
  const joinerFloor = await median(() => runBare(joiner, tokens.length + encoded.length));
  const floor = encoderTime + decoderFloor + joinerFloor;

  const ms = (name: string, value: number) => ({ name: `speech, 25 s clip: ${name}`, value, unit: 'ms' });
  return [
    ms('features', featuresTime),
    ms('encoder', encoderTime),
    ms('decoder', decoderTime),
    ms('the rest (to the worker and back)', whole - featuresTime - encoderTime - decoderTime),
    ms('whole', whole),
    ms('floor: the same model runs, bare', floor),
    { name: 'speech, 25 s clip: whole, part of real time', value: whole / SECONDS / 10, unit: '%' },
  ];
}

async function median(work: () => unknown): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return times.sort((a, b) => a - b)[ROUNDS >> 1] as number;
}

/** Runs a graph again and again on zeros. */
async function runBare(session: InferenceSession, times: number): Promise<void> {
  const { Tensor } = await onnxRuntime();
  const feeds = Object.fromEntries(
    session.inputMetadata.map((input) => {
      if (!input.isTensor) throw new Error(`${input.name} is no tensor`);
      const shape = input.shape as number[];
      const size = shape.reduce((a, b) => a * b, 1);
      const zeros = input.type === 'int64' ? new BigInt64Array(size) : new Float32Array(size);
      return [input.name, new Tensor(input.type, zeros, shape)];
    }),
  );
  for (let i = 0; i < times; i++) await session.run(feeds);
}
