/*
 * Two ways to run the listening half of the speech model share one shape here: an ONNX session in
 * this process, or a helper client for CoreML. Each opener returns only once its backend has
 * started, together with the limits the caller must keep. Features then go in through `encode` and
 * come back as values with a width, a frame count and a usable length. The CoreML variant holds
 * its client in a variable that a restart replaces.
 */
import type { TypedTensor } from 'onnxruntime-node';
import { CorvenaAneEncoder } from './corvenaAneEncoder.ts';
import { CORVENA_HOP, CORVENA_N_FFT, CORVENA_N_MELS } from './corvenaFeatures.ts';
import { log } from './log.ts';
import type { Features } from './logMel.ts';
import type { AneEncoderConfig, CorvenaRuntimeInfo } from './protocol.ts';
import { onnxRuntime, openSession } from './runtime.ts';
import type { Encoded } from './transducer.ts';

/** The half of the speech model that listens, wherever it runs. */
export interface CorvenaEncoder {
  runtimeInfo: CorvenaRuntimeInfo;
  encode(features: Features): Promise<Encoded>;
  release(): Promise<void>;
}

export async function openOnnxEncoder(modelPath: string): Promise<CorvenaEncoder> {
  const session = await openSession(modelPath);
  const { Tensor } = await onnxRuntime();
  return {
    runtimeInfo: { encoder: 'onnx', maxChunkSamples: null, aneInfo: null },
    async encode({ features, numFrames }) {
      const outputs = await session.run({
        audio_signal: new Tensor('float32', features, [1, CORVENA_N_MELS, numFrames]),
        length: new Tensor('int64', [BigInt(numFrames)], [1]),
      });
      const encoded = outputs.encoded as TypedTensor<'float32'>;
      const [, width, frames] = encoded.dims as [number, number, number];
      // 32 or 64 bits wide, as the model was exported.
      const length = Number((outputs.encoded_len as TypedTensor<'int32' | 'int64'>).data[0]);
      // A length beyond the tensor is cut to it, and a negative one means all frames: with 100
      // frames, 120 and -1 both give 100, while 0 stays 0.
      return { values: encoded.data, width, frames, length: length >= 0 ? Math.min(length, frames) : frames };
    },
    release: () => session.release(),
  };
}

export async function openAneEncoder(config: AneEncoderConfig): Promise<CorvenaEncoder> {
  let client = await startAneEncoder(config).catch((error: Error) => {
    throw new Error(`CoreML/ANE encoder unavailable (needs macOS 14+ on Apple Silicon): ${error.message}`);
  });
  let restart: Promise<void> | null = null;

  /** A helper that died is replaced when it is needed next, once for all who wait. */
  async function ensureRunning(): Promise<void> {
    if (client.isRunning) return;
    // `??=` runs before any await, so callers that arrive together share one start and also its
    // failure. Clearing it afterwards lets a later call try again.
    restart ??= (async () => {
      log('warn', 'corvena ane helper is not running — restarting', { reason: client.failure?.message });
      client.stop();
      client = await startAneEncoder(config);
    })().finally(() => {
      restart = null;
    });
    await restart;
  }

  // The methods read `client` at each call and so reach a restarted helper; `runtimeInfo` keeps
  // what the first one reported.
  return {
    runtimeInfo: {
      encoder: 'ane',
      maxChunkSamples: corvenaMaxChunkSamples(client.windowFrames),
      aneInfo: client.info,
    },
    async encode(features) {
      await ensureRunning();
      const { data, dim, frames } = await client.encode(features);
      return { values: data, width: dim, frames, length: frames };
    },
    release: async () => client.stop(),
  };
}

async function startAneEncoder(config: AneEncoderConfig): Promise<CorvenaAneEncoder> {
  const client = new CorvenaAneEncoder(config, log);
  try {
    await client.start();
    return client;
  } catch (error) {
    // A start that failed halfway may leave something behind, so the client is stopped before the
    // error goes on.
    client.stop();
    throw error;
  }
}

/** The longest recording that fills no more than the window. */
export const corvenaMaxChunkSamples = (windowFrames: number) =>
  (windowFrames - 1) * CORVENA_HOP + CORVENA_N_FFT;
