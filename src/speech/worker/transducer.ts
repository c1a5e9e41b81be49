// biome-ignore-all lint/style/noNonNullAssertion: the models' contract names every tensor
import type { InferenceSession, TypedTensor } from 'onnxruntime-node';
import { onnxRuntime } from './runtime.ts';

const CORVENA_PRED_HIDDEN = 320;
const CORVENA_MAX_TOKENS_PER_STEP = 3;

/** What an encoder made of a recording: the value of channel d in frame t at d · frames + t. */
export interface Encoded {
  values: Float32Array;
  width: number;
  frames: number;
  /** How many of the frames hold speech to decode. */
  length: number;
}

/**
 * Greedy transducer decoding: at each frame the joiner weighs the sound against what was written so far, and
 * names the next token or, with the blank, asks for the next frame.
 */
export async function decodeGreedily(
  decoder: InferenceSession,
  joiner: InferenceSession,
  { values, width, frames, length }: Encoded,
  blank: number,
): Promise<number[]> {
  const { Tensor } = await onnxRuntime();
  const tokens: number[] = [];
  const silence = () =>
    new Tensor('float32', new Float32Array(CORVENA_PRED_HIDDEN), [1, 1, CORVENA_PRED_HIDDEN]);
  let state = { 'h.1': silence(), 'c.1': silence() };
  // Only a new token changes what the decoder says, so it runs once for each.
  let written: InferenceSession.ReturnType | null = null;
  let dec: TypedTensor<'float32'> | null = null;
  const frame = new Float32Array(width);
  const enc = new Tensor('float32', frame, [1, width, 1]);

  for (let t = 0; t < length; t++) {
    for (let d = 0; d < width; d++) frame[d] = values[d * frames + t]!;
    for (let emitted = 0; emitted < CORVENA_MAX_TOKENS_PER_STEP; emitted++) {
      if (!written || !dec) {
        const x = new Tensor('int64', [BigInt(tokens.at(-1) ?? blank)], [1, 1]);
        written = await decoder.run({ x, ...state });
        dec = (written.dec as TypedTensor<'float32'>).reshape([
          1,
          CORVENA_PRED_HIDDEN,
          1,
        ]) as TypedTensor<'float32'>;
      }
      const { joint } = await joiner.run({ enc, dec });
      const token = corvenaArgmax(joint!.data as Float32Array);
      if (token === blank) break;
      tokens.push(token);
      state = { 'h.1': written.h as TypedTensor<'float32'>, 'c.1': written.c as TypedTensor<'float32'> };
      written = null;
    }
  }
  return tokens;
}

/** The first of the largest scores; one that is not a number never wins over one that is. */
export function corvenaArgmax(scores: Float32Array): number {
  let best = 0;
  for (let i = 1; i < scores.length; i++) {
    if (scores[i]! > scores[best]! || (Number.isNaN(scores[best]) && !Number.isNaN(scores[i]))) best = i;
  }
  return best;
}
