/*
 * Splits the time that recognising a clip takes into its stages, and sets beside it the same model
 * graphs run without the worker. The worker loads the model once and logs its own timings into a
 * temporary folder; after each request the newest log entry is read back. The difference between
 * its total and the time seen from here is the cost of the way there and back. Callers get a
 * function that gives the median of the figure they name.
 */
import { readFileSync } from 'node:fs';
import { mkdtempDisposable } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { InferenceSession } from 'onnxruntime-node';
import { bytesOf } from '../../src/base/floatBytes.ts';
import { OnnxWorkerClient } from '../../src/speech/onnxWorkerClient.ts';
import { tryDecodeWav } from '../../src/speech/wavReader.ts';
import { SMALL_MODEL_THREADS } from '../../src/speech/worker/corvena.ts';
import { openOnnxEncoder } from '../../src/speech/worker/corvenaEncoder.ts';
import { computeCorvenaFeatures } from '../../src/speech/worker/corvenaFeatures.ts';
import { onnxRuntime, openSession } from '../../src/speech/worker/runtime.ts';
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

/** `rest` is the way to the worker and back, `floor` the same model runs bare. */
type Figure = 'features' | 'encoder' | 'decoder' | 'rest' | 'whole' | 'floor';

/** What the recognition of the first seconds of a long recording costs, as medians in milliseconds. */
export async function measureRecognition(seconds: number) {
  const recording = readFileSync(join(root, 'test/fixtures/speech/samples/12.wav'));
  // At 16,000 samples a second, 25 seconds are 400,000 samples; a shorter recording gives what it
  // has.
  const samples = tryDecodeWav(recording)?.slice(0, seconds * 16_000);
  if (!samples) throw new Error('the recording can not be read');

  await using folder = await mkdtempDisposable(join(tmpdir(), 'vorlen-bench-'));
  const client = new OnnxWorkerClient();
  client.attach({ getFolder: () => folder.path });
  await client.request('corvena.load', paths);
  // Computed once and outside the timed part, so the floor holds model runs alone.
  const features = computeCorvenaFeatures(samples);
  const encoder = await openOnnxEncoder(paths.encoderPath);
  const decoder = await openSession(paths.decoderPath, SMALL_MODEL_THREADS);
  const joiner = await openSession(paths.joinerPath, SMALL_MODEL_THREADS);

  const rounds: Record<Figure, number>[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const whole = await time(() => client.request('corvena.transcribe', { pcmBuffer: bytesOf(samples) }));
    const { featureMs, encoderMs, totalMs, tokens, encLen } = lastEntry(folder.path);
    // With 50 tokens and 300 frames this makes 51 decoder runs and 350 joiner runs.
    const floor = await time(async () => {
      await encoder.encode(features);
      // A decoder run for each token and one before the first; a joiner run for each token and each frame.
      await runBare(decoder, tokens + 1);
      await runBare(joiner, tokens + encLen);
    });
    // If the whole takes 700 ms and the worker notes 690 in total, 600 for the encoder and 30 for
    // the features, the decoder gets 60 and the rest 10. The four parts add up to the whole in
    // each round, but their medians may come from different rounds and need not.
    rounds.push({
      features: featureMs,
      encoder: encoderMs,
      decoder: totalMs - encoderMs - featureMs,
      rest: whole - totalMs,
      whole,
      floor,
    });
  }
  await client.stop();
  return (figure: Figure) => median(rounds.map((round) => round[figure]));
}

async function time(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** What the worker noted of its latest recognition. */
function lastEntry(userData: string) {
  // Without `trimEnd` the line break at the end would make the last entry empty.
  const log = readFileSync(join(userData, 'logs/onnx-worker.log'), 'utf8');
  return JSON.parse(log.trimEnd().split('\n').at(-1) ?? '');
}

/** Runs a graph again and again on zeros. */
async function runBare(session: InferenceSession, times: number): Promise<void> {
  const { Tensor } = await onnxRuntime();
  const feeds = Object.fromEntries(
    session.inputMetadata.map((input) => {
      if (!input.isTensor) throw new Error(`${input.name} is no tensor`);
      // The sizes have to be numbers, for their product is the length of the data: 1 × 1 × 320
      // gives 320 zeros. A type other than int64 is filled as 32-bit floats.
      const shape = input.shape as number[];
      const size = shape.reduce((a, b) => a * b, 1);
      const zeros = input.type === 'int64' ? new BigInt64Array(size) : new Float32Array(size);
      return [input.name, new Tensor(input.type, zeros, shape)];
    }),
  );
  for (let i = 0; i < times; i++) await session.run(feeds);
}
