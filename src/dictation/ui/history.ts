import { logger } from '../../base/ui/logger.ts';
import { getSettings } from '../../settings/ui/settingsStore.ts';
import { CORVENA_TRANSCRIPTION_MODEL } from '../../speech/common/corvenaEndpoints.ts';
import type { Recording } from './capture.ts';
import type { TranscriptionError } from './transcribe.ts';

interface Failure {
  status: 'failed';
  errorMessage: string;
  errorCode: string | null;
}
interface Source {
  provider: string | null;
  model: string | null;
}

/** What the main process offers where it keeps dictations. */
interface DictationStore {
  saveTranscription(text: string, rawText: string | null, failure?: Failure): Promise<{ id: number }>;
  saveTranscriptionAudio(
    id: number,
    audio: Uint8Array,
    metadata: Source & { durationMs?: number },
  ): Promise<unknown>;
}

/** Keeps a dictation and its recording, if the user wants that. Never fails; nobody has to wait. */
export const saveTranscription = (recording: Recording, text: string, rawText: string): Promise<void> =>
  save([text, rawText], recording, { provider: 'corvena', model: CORVENA_TRANSCRIPTION_MODEL });

/** Keeps a recording that could not be transcribed. */
export const saveFailedTranscription = (
  recording: Recording,
  { message, code }: TranscriptionError,
): Promise<void> =>
  save(['', null, { status: 'failed', errorMessage: message, errorCode: code ?? null }], recording, {
    provider: null,
    model: null,
  });

async function save(
  record: Parameters<DictationStore['saveTranscription']>,
  { wav, durationMs }: Recording,
  source: Source,
): Promise<void> {
  const store: Bridge & Partial<DictationStore> = globalThis.bridge;
  if (!getSettings().dataRetentionEnabled || !store.saveTranscription) return;
  try {
    const { id } = await store.saveTranscription(...record);
    await store.saveTranscriptionAudio?.(id, wav, { durationMs, ...source });
  } catch (error) {
    void logger.warn('Failed to save a dictation', { error }, 'audio');
  }
}
