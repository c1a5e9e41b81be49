/*
 * Turns a run of engine statuses into telemetry events. The function it returns shares one set of
 * event names with its helper: the set drops repeats, and it also lets a ready status know that a
 * download came before it, so statuses must arrive in the order they happened.
 */
import type { TelemetryService } from '../telemetry/telemetryService.ts';
import { type CorvenaSidecarStatus, isCorvenaModelReady } from './common/corvenaSidecarStatus.ts';

/** Tells the usage statistics how the model was got ready: each thing once a run, however often the engine starts. */
export function modelReporter(telemetry: Pick<TelemetryService, 'capture'>) {
  const told = new Set<string>();
  const tell = (name: string, properties: Record<string, unknown>) => {
    if (told.has(name)) return;
    told.add(name);
    void telemetry.capture(name, properties);
  };

  return (status: CorvenaSidecarStatus): void => {
    const { modelName: model, modelStage: model_stage, healthStatus: health_status } = status;
    const hub = { provider: 'huggingface', model };
    if (model_stage === 'downloading') {
      tell('model_download_started', { ...hub, model_stage, model_progress: status.modelProgress });
    }

    if (isCorvenaModelReady(status)) {
      const isDownloaded = told.has('model_download_started');
      // A download seen earlier outranks the cache flag: downloading, then ready with
      // modelCacheComplete true, gives 'downloaded', while ready alone gives 'cached'.
      const source = isDownloaded ? 'downloaded' : status.modelCacheComplete ? 'cached' : 'unknown';
      if (isDownloaded) tell('model_download_succeeded', { ...hub, source });
      const model_cache_complete = status.modelCacheComplete === true;
      tell('model_ready', { provider: 'corvena_local', model, source, model_cache_complete });
    }

    // A failure doesn't bar a later model_ready, but further failures stay untold, even with
    // another detail.
    if (health_status === 'error' || model_stage === 'error') {
      const error_code = 'MODEL_PREPARATION_FAILED';
      const failure = { error_code, safe_message: status.healthDetail || 'Model preparation failed' };
      tell('model_download_failed', { ...hub, model_stage, health_status, ...failure });
      tell('error_occurred', { error_area: 'model_download', provider: 'huggingface', ...failure });
    }
  };
}
