/*
 * Turns raw audio bytes into a voice embedding with one model session that stays for the life of
 * the module. Loading has to come first, since extraction throws until a session is stored.
 * Samples then pass through the filterbank features into the model's first input, and its first
 * output goes back as bytes.
 */
import type { InferenceSession, TypedTensor } from 'onnxruntime-node';
import { bytesOf, floatsOf } from '../../base/floatBytes.ts';
import { log } from './log.ts';
import { onnxRuntime, openSession } from './runtime.ts';
import { computeFbank, FBANK_NUM_MELS } from './speakerFeatures.ts';

/** Eight seconds of a voice are enough to know it. */
const SPEAKER_MAX_SAMPLES = 128_000;

let session: InferenceSession | null = null;

export const speakerLoaded = () => session !== null;

export async function speakerLoad({ modelPath }: { modelPath: string }): Promise<{ ok: true }> {
  if (!session) {
    session = await openSession(modelPath);
    log('info', 'speaker session loaded', { modelPath });
  }
  return { ok: true };
}

/** A vector that tells voices apart, or null when there is too little of the voice. */
export async function speakerExtract({ samplesBuffer }: { samplesBuffer: Uint8Array }) {
  if (!session) throw new Error('speaker session not loaded');
  // A negative start keeps the end: of 200,000 samples the first 72,000 are dropped, while a
  // shorter recording stays whole.
  const { features, numFrames } = computeFbank(floatsOf(samplesBuffer).slice(-SPEAKER_MAX_SAMPLES));
  if (numFrames === 0) return { embeddingBuffer: null };
  const { Tensor } = await onnxRuntime();
  const input = new Tensor('float32', features, [1, numFrames, FBANK_NUM_MELS]);
  // Tensor names are read from the model, so a file with other names works too.
  const outputs = await session.run({ [session.inputNames[0] as string]: input });
  const embedding = outputs[session.outputNames[0] as string] as TypedTensor<'float32'>;
  return { embeddingBuffer: bytesOf(embedding.data) };
}
