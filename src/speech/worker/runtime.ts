import os from 'node:os';
import type { InferenceSession } from 'onnxruntime-node';
import { log } from './log.ts';

const processors = os.availableParallelism() || 4;

/** Half the processors: the application that the person works in needs the rest. */
export const intraOpNumThreads = Math.min(4, Math.max(2, Math.floor(processors / 2)));

// What is recognised here stays here: the library would report its use to its makers.
process.env.ORT_DISABLE_TELEMETRY = '1';

type OnnxRuntime = typeof import('onnxruntime-node');
let runtime: Promise<OnnxRuntime> | undefined;

/** Loaded on first need: a worker that only waits stays small. */
export function onnxRuntime(): Promise<OnnxRuntime> {
  runtime ??= import('onnxruntime-node').then((loaded) => {
    log('info', 'ort loaded');
    return loaded;
  });
  return runtime;
}

export async function openSession(modelPath: string, threads = intraOpNumThreads): Promise<InferenceSession> {
  const { InferenceSession } = await onnxRuntime();
  return InferenceSession.create(modelPath, {
    intraOpNumThreads: threads,
    executionMode: 'sequential',
    // An arena would keep the memory of the longest recording for good; without it runs take as long.
    enableCpuMemArena: false,
    // Idle threads would keep their processors busy all through the decoding, which needs only one.
    extra: { session: { intra_op: { allow_spinning: '0' } } },
  });
}
