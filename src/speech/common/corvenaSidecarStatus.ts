export type CorvenaHealthStatus =
  'unavailable' | 'stopped' | 'starting' | 'loading' | 'ok' | 'error' | 'unknown';

type CorvenaModelStage = 'stopped' | 'checking' | 'downloading' | 'loading' | 'ready' | 'error';

/** What people can do something about. */
export type ModelFailure = 'network' | 'disk-full' | 'no-hub';

/** What the speech engine tells of itself. The engine sends every field. */
export interface CorvenaSidecarStatus {
  available: boolean;
  /** The model is loaded. */
  running: boolean;
  /** Of the developer HTTP bridge; null without it. */
  port: number | null;
  apiBaseUrl: string | null;
  healthStatus: CorvenaHealthStatus;
  /** A short reason or phase. */
  healthDetail?: string | null;
  modelName?: string;
  modelStage?: CorvenaModelStage;
  /** In per cent; 100 only once the model is loaded. */
  modelProgress?: number;
  modelDownloadedBytes?: number;
  modelTotalBytes?: number;
  /** Every file of the model is on disk. */
  modelCacheComplete?: boolean;
  encoderRuntime?: 'ane' | 'onnx';
  /** Why there is no model, where that is known. `healthDetail` has it in the words of whatever failed. */
  modelFailure?: ModelFailure | null;
}

export const isCorvenaModelReady = (status?: CorvenaSidecarStatus | null): boolean =>
  status?.healthStatus === 'ok' || status?.modelStage === 'ready';

export const shouldShowCorvenaModelPreparation = (status?: CorvenaSidecarStatus | null): boolean =>
  Boolean(status?.available) && !isCorvenaModelReady(status);
