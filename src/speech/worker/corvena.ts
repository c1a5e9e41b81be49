import type { InferenceSession } from 'onnxruntime-node';
import { computeCorvenaFeatures } from './corvenaFeatures.ts';
import { loadCorvenaVocab, type Vocabulary } from './corvenaVocab.ts';
import { log } from './log.ts';
import type { CorvenaModelPaths, CorvenaRuntimeInfo } from './protocol.ts';
import { onnxRuntime, openSession } from './runtime.ts';
import { readSamples } from './samples.ts';

interface Model {
  encoder: InferenceSession;
  decoder: InferenceSession;
  joiner: InferenceSession;
  vocabulary: Vocabulary;
  info: CorvenaRuntimeInfo;
}

let model: Model | null = null;

export const corvenaLoaded = () => model !== null;

export async function corvenaLoad(paths: CorvenaModelPaths): Promise<{ ok: true } & CorvenaRuntimeInfo> {
  model ??= await open(paths);
  return { ok: true, ...model.info };
}

async function open(paths: CorvenaModelPaths): Promise<Model> {
  const vocabulary = await loadCorvenaVocab(paths.vocabPath);
  const [encoder, decoder, joiner] = await Promise.all([
    openSession(paths.encoderPath as string),
    openSession(paths.decoderPath),
    openSession(paths.joinerPath),
  ]);
  return {
    encoder,
    decoder,
    joiner,
    vocabulary,
    info: { encoder: 'onnx', maxChunkSamples: null, aneInfo: null },
  };
}

export function corvenaUnload(): { ok: true } {
  model = null;
  return { ok: true };
}

export async function corvenaTranscribe({ pcmBuffer }: { pcmBuffer: Uint8Array }): Promise<{ text: string }> {
  if (!model) throw new Error('corvena sessions not loaded');
  const { encoder, decoder, joiner, vocabulary } = model;
  const { Tensor } = await onnxRuntime();
  const start = performance.now();
  const { features, numFrames } = computeCorvenaFeatures(readSamples(pcmBuffer));
  if (numFrames === 0) return { text: '' };
  const featureMs = performance.now() - start;
  const { encoded, encoded_len } = await encoder.run({
    audio_signal: new Tensor('float32', features, [1, 64, numFrames]),
    length: new Tensor('int64', [BigInt(numFrames)], [1]),
  });
  const encoderMs = performance.now() - start - featureMs;
  const [, width, frames] = encoded!.dims as [number, number, number];
  const values = encoded!.data as Float32Array;
  const emitted: number[] = [];
  let state = {
    h: new Tensor('float32', new Float32Array(320), [1, 1, 320]),
    c: new Tensor('float32', new Float32Array(320), [1, 1, 320]),
  };
  for (let t = 0; t < Math.min(frames, Number(encoded_len!.data[0])); t++) {
    const frame = new Float32Array(width);
    for (let d = 0; d < width; d++) frame[d] = values[d * frames + t]!;
    for (let n = 0; n < 3; n++) {
      const x = new Tensor('int64', [BigInt(emitted.at(-1) ?? vocabulary.blank)], [1, 1]);
      const { dec, h, c } = await decoder.run({ x, 'h.1': state.h, 'c.1': state.c });
      const { joint } = await joiner.run({
        enc: new Tensor('float32', frame, [1, width, 1]),
        dec: new Tensor('float32', dec!.data as Float32Array, [1, 320, 1]),
      });
      const scores = joint!.data as Float32Array;
      const token = scores.indexOf(Math.max(...scores));
      if (token === vocabulary.blank) break;
      emitted.push(token);
      state = { h: h as typeof state.h, c: c as typeof state.c };
    }
  }
  const text = emitted
    .map((id) => vocabulary.pieces[id] ?? '')
    .join('')
    .replaceAll('▁', ' ')
    .trim();
  log('info', 'corvena transcribe done', {
    numFrames,
    tokens: emitted.length,
    featureMs,
    encoderMs,
    totalMs: performance.now() - start,
  });
  return { text };
}
