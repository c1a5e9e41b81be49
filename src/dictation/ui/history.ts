/*
 * Writes dictations to the history through the bridge. Two small functions shape the record for a
 * success or a failure, and a shared one stores it, queues it for sync and then stores its audio.
 * Errors end in a warning, so callers can drop the promise.
 */
import { logger } from '../../base/ui/logger.ts';
import { getSettings } from '../../settings/ui/settingsStore.ts';
import { CORVENA_TRANSCRIPTION_MODEL } from '../../speech/common/corvenaEndpoints.ts';
import type { AudioMetadata } from '../../storage/common/audioChannels.ts';
import { syncService } from '../../storage/ui/syncService.ts';
import type { Recording } from './capture.ts';
import type { TranscriptionError } from './transcribe.ts';

/** Keeps a dictation and its recording, if the user wants that. Never fails; nobody has to wait. */
export const saveTranscription = (recording: Recording, text: string, rawText: string): Promise<void> =>
  save([text, rawText, { clientTranscriptionId: crypto.randomUUID() }], recording, {
    provider: 'corvena',
    model: CORVENA_TRANSCRIPTION_MODEL,
  });

/** Keeps a recording that could not be transcribed. */
export const saveFailedTranscription = (
  recording: Recording,
  { message, code }: TranscriptionError,
): Promise<void> => save(['', null, { status: 'failed', errorMessage: message, errorCode: code }], recording);

/**
 * The source is left out for a failed transcription; spreading undefined adds nothing to the
 * metadata.
 */
async function save(
  record: Parameters<Bridge['saveTranscription']>,
  { wav, durationMs }: Recording,
  source?: AudioMetadata,
): Promise<void> {
  if (!getSettings().dataRetentionEnabled) return;
  try {
    // The order matters: the audio is filed under the id that the record gets. If storing the
    // audio fails, the record remains and its sync is already queued.
    const { id } = await globalThis.bridge.saveTranscription(...record);
    syncService.debouncedPush('transcription', id);
    await globalThis.bridge.saveTranscriptionAudio(id, wav, { durationMs, ...source });
  } catch (error) {
    void logger.warn('Failed to save a dictation', { error }, 'audio');
  }
}
