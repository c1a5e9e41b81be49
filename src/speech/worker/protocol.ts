/**
 * What the main process and the ONNX worker say to each other: for every method its payload and its result.
 * Samples and embeddings travel as the bytes of little-endian float32 values.
 */
export interface WorkerMethods {
  ping: {
    payload: Empty;
    result: { ok: true; sessions: { speaker: boolean; text: boolean; corvena: boolean } };
  };
  'speaker.load': { payload: { modelPath: string }; result: Ok };
  'speaker.extract': {
    payload: { samplesBuffer: Uint8Array };
    result: { embeddingBuffer: Uint8Array | null };
  };
  'text.load': { payload: { modelDir: string }; result: Ok };
  'text.embed': { payload: { text: string }; result: { embeddingBuffer: Uint8Array } };
  'corvena.load': { payload: CorvenaModelPaths; result: Ok & CorvenaRuntimeInfo };
  'corvena.unload': { payload: Empty; result: Ok };
  'corvena.transcribe': { payload: { pcmBuffer: Uint8Array }; result: { text: string } };
  shutdown: { payload: Empty; result: Ok };
}

type Ok = { ok: true };
type Empty = Record<string, never>;

export type WorkerMethod = keyof WorkerMethods;

export interface AneEncoderConfig {
  helperPath: string;
  modelPath: string;
  computeUnits: string;
}

export interface CorvenaModelPaths {
  /** Null when the encoder runs in the CoreML helper. */
  encoderPath: string | null;
  decoderPath: string;
  joinerPath: string;
  vocabPath: string;
  aneEncoder: AneEncoderConfig | null;
}

export interface CorvenaRuntimeInfo {
  encoder: 'ane' | 'onnx';
  /** The most samples one recognition may hold; null where the encoder sets no limit. */
  maxChunkSamples: number | null;
  aneInfo: Record<string, unknown> | null;
}

export interface WorkerRequest {
  id: number;
  method: string;
  payload: object;
  /** The field of the payload whose bytes follow on the standard input. */
  samples?: { field: string; bytes: number };
}

export type WorkerReply = { id: number } & ({ result: object } | { error: { message: string } });
