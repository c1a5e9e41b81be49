import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { InferenceSession } from 'onnxruntime-node';
import { OnnxWorkerClient } from '../../src/speech/onnxWorkerClient.ts';
import { tryDecodeWav } from '../../src/speech/wavReader.ts';
import { SMALL_MODEL_THREADS } from '../../src/speech/worker/corvena.ts';
import { openOnnxEncoder } from '../../src/speech/worker/corvenaEncoder.ts';
import { computeCorvenaFeatures } from '../../src/speech/worker/corvenaFeatures.ts';
import { loadCorvenaVocab } from '../../src/speech/worker/corvenaVocab.ts';
import { bytesOf } from '../../src/speech/worker/floatBytes.ts';
import { onnxRuntime, openSession } from '../../src/speech/worker/runtime.ts';
import { decodeGreedily } from '../../src/speech/worker/transducer.ts';
import { median } from './median.ts';

const ROUNDS = 25;

const root = join(import.meta.dirname, '../..');
const model = (part: string) => join(root, 'resources/corvena-model', `v3_e2e_rnnt_${part}`);
const paths = {
  encoderPath: model('encoder.onnx'),
  decoderPath: model('decoder.onnx'),
  joinerPath: model('joint.onnx'),
  vocabPath: model('vocab.txt'),
  aneEncoder: null,
};

/** What the recognition of the first seconds of a long recording costs, as medians in milliseconds. */
export async function measureRecognition(seconds: number) {
  const recording = readFileSync(join(root, 'test/fixtures/speech/samples/12.wav'));
  const samples = tryDecodeWav(recording)?.slice(0, seconds * 16_000);
  if (!samples) throw new Error('the recording can not be read');

  const client = new OnnxWorkerClient();
  await client.request('corvena.load', paths);
  const encoder = await openOnnxEncoder(paths.encoderPath);
  const decoder = await openSession(paths.decoderPath, SMALL_MODEL_THREADS);
  const joiner = await openSession(paths.joinerPath, SMALL_MODEL_THREADS);
  const { blank } = await loadCorvenaVocab(paths.vocabPath);

  const whole = new Stopwatch();
  const features = new Stopwatch();
  const encoding = new Stopwatch();
  const decoding = new Stopwatch();
  const bareDecoding = new Stopwatch();
  for (let round = 0; round < ROUNDS; round++) {
    await whole.time(() => client.request('corvena.transcribe', { pcmBuffer: bytesOf(samples) }));
    const heard = await features.time(() => computeCorvenaFeatures(samples));
    const encoded = await encoding.time(() => encoder.encode(heard));
    const tokens = await decoding.time(() => decodeGreedily(decoder, joiner, encoded, blank));
    await bareDecoding.time(async () => {
      // A decoder run for each token and one before the first; a joiner run for each token and each frame.
      await runBare(decoder, tokens.length + 1);
      await runBare(joiner, tokens.length + encoded.length);
    });
  }
  await client.stop();

  return {
    features: features.median,
    encoder: encoding.median,
    decoder: decoding.median,
    /** To the worker and back. */
    rest: whole.median - features.median - encoding.median - decoding.median,
    whole: whole.median,
    /** The same model runs, bare. */
    floor: encoding.median + bareDecoding.median,
  };
}

class Stopwatch {
  readonly #times: number[] = [];

  async time<T>(work: () => T | Promise<T>): Promise<T> {
    const start = performance.now();
    const result = await work();
    this.#times.push(performance.now() - start);
    return result;
  }

  get median(): number {
    return median(this.#times);
  }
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
