// biome-ignore-all lint/style/noNonNullAssertion: every index follows from the sizes
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { InferenceSession, TypedTensor } from 'onnxruntime-node';
import { bytesOf } from '../../base/floatBytes.ts';
import { allRecognised } from './corvena.ts';
import { log } from './log.ts';
import { onnxRuntime, openSession } from './runtime.ts';
import { buildTextTokenizer, type TokenizeText } from './textTokenizer.ts';

const TEXT_EMBED_DIM = 384;

/**
 * Tokenizer and session are set in one step after both are ready. A load that fails leaves null
 * here, so the next call tries again.
 */
let model: { tokenize: TokenizeText; session: InferenceSession } | null = null;

export const textLoaded = () => model !== null;

export async function textLoad({ modelDir }: { modelDir: string }): Promise<{ ok: true }> {
  if (!model) {
    // Just the vocabulary is taken from this file; how text is split follows from the rules in
    // buildTextTokenizer.
    const tokenizer = JSON.parse(await readFile(join(modelDir, 'tokenizer.json'), 'utf8'));
    const tokenize = buildTextTokenizer(tokenizer.model.vocab);
    model = { tokenize, session: await openSession(join(modelDir, 'model.onnx')) };
    log('info', 'text session loaded', { modelDir });
  }
  return { ok: true };
}

/** A vector of length 1; texts of like meaning point the same way. */
export async function textEmbed({ text }: { text: string }): Promise<{ embeddingBuffer: Uint8Array }> {
  if (!model) throw new Error('text session not loaded');
  const { Tensor } = await onnxRuntime();
  const tokens = model.tokenize(text);
  const row = (values: BigInt64Array) => new Tensor('int64', values, [1, values.length]);
  await allRecognised();
  const outputs = await model.session.run({
    input_ids: row(BigInt64Array.from(tokens, BigInt)),
    attention_mask: row(new BigInt64Array(tokens.length).fill(1n)),
    token_type_ids: row(new BigInt64Array(tokens.length)),
  });
  // The output is looked up under two names. Either way it is read as 384 values for each token,
  // one token after the other.
  const hidden = (outputs.last_hidden_state ?? outputs.output_0) as TypedTensor<'float32'>;
  // There are at least two tokens, the opening and the closing one, even for an empty text, so the
  // mean never divides by zero.
  return { embeddingBuffer: bytesOf(meanPoolAndNormalize(hidden.data, tokens.length)) };
}

/** The mean of the tokens' vectors, scaled to length 1 unless it is zero. */
export function meanPoolAndNormalize(values: Float32Array, tokens: number): Float32Array {
  const mean = new Float32Array(TEXT_EMBED_DIM);
  // The remainder is the dimension: with two tokens, mean[1] gathers values[1] and values[385],
  // and the next loop halves the sum.
  for (let i = 0; i < tokens * TEXT_EMBED_DIM; i++) mean[i % TEXT_EMBED_DIM]! += values[i]!;
  for (let d = 0; d < TEXT_EMBED_DIM; d++) mean[d]! /= tokens;
  const length = Math.sqrt(mean.reduce((sum, value) => sum + value * value, 0));
  // A zero vector has no direction, and dividing by its length would fill it with NaN.
  return length > 0 ? mean.map((value) => value / length) : mean;
}
