// biome-ignore-all lint/style/noNonNullAssertion: the models' contract names every tensor
import type { InferenceSession, Tensor } from 'onnxruntime-node';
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
  const vector = () =>
    new Tensor('float32', new Float32Array(CORVENA_PRED_HIDDEN), [1, 1, CORVENA_PRED_HIDDEN]);
  const tokens: number[] = [];
  const frame = new Float32Array(width);
  const enc = new Tensor('float32', frame, [1, width, 1]);
  const context = vector();
  const dec = context.reshape([1, CORVENA_PRED_HIDDEN, 1]);
  // The models write into these again and again: thousands of small results would otherwise pile up.
  let state = { h: vector(), c: vector() };
  let nextState = { h: vector(), c: vector() };
  let scores: Tensor | null = null;
  // Only a new token changes what the decoder says, so it runs once for each.
  let isCurrent = false;

  for (let t = 0; t < length; t++) {
    for (let d = 0; d < width; d++) frame[d] = values[d * frames + t]!;
    for (let emitted = 0; emitted < CORVENA_MAX_TOKENS_PER_STEP; emitted++) {
      if (!isCurrent) {
        const x = new Tensor('int64', [BigInt(tokens.at(-1) ?? blank)], [1, 1]);
        await decoder.run({ x, 'h.1': state.h, 'c.1': state.c }, { dec: context, ...nextState });
        isCurrent = true;
      }
      const { joint } = await joiner.run({ enc, dec }, { joint: scores });
      scores = joint as Tensor;
      const token = corvenaArgmax(scores.data as Float32Array);
      if (token === blank) break;
      tokens.push(token);
      [state, nextState] = [nextState, state];
      isCurrent = false;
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
