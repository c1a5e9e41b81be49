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

/** What was written so far, as the decoder tells it to the joiner, and the decoder's own state. */
interface Context {
  dec: Tensor;
  h: Tensor;
  c: Tensor;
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
  /** Reads one more token. The decoder runs for these only: a blank would change nothing that it says. */
  async function read(token: number, { h, c }: Omit<Context, 'dec'>): Promise<Context> {
    const x = new Tensor('int64', [BigInt(token)], [1, 1]);
    const outputs = await decoder.run({ x, 'h.1': h, 'c.1': c });
    return { dec: outputs.dec!.reshape([1, CORVENA_PRED_HIDDEN, 1]), h: outputs.h!, c: outputs.c! };
  }

  const tokens: number[] = [];
  const frame = new Float32Array(width);
  const enc = new Tensor('float32', frame, [1, width, 1]);
  const zeros = new Tensor('float32', new Float32Array(CORVENA_PRED_HIDDEN), [1, 1, CORVENA_PRED_HIDDEN]);
  let context = await read(blank, { h: zeros, c: zeros });
  for (let t = 0; t < length; t++) {
    for (let d = 0; d < width; d++) frame[d] = values[d * frames + t]!;
    for (let emitted = 0; emitted < CORVENA_MAX_TOKENS_PER_STEP; emitted++) {
      const { joint } = await joiner.run({ enc, dec: context.dec });
      const token = corvenaArgmax(joint!.data as Float32Array);
      if (token === blank) break;
      tokens.push(token);
      context = await read(token, context);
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
