/*
 * Describes a stored dictation, the requests that save, read, change and delete dictations, and
 * the events that tell pages of such changes. The requests and events stand in one table, whose
 * page side is merged into the global Bridge type.
 */
import { event, type PageSide, request } from '../../bridge/channels.ts';
import type { Failure } from '../../bridge/outcome.ts';
import type { SyncedRecord } from './syncedRecord.ts';

/** A dictation as it is kept. Times are UTC, as `2027-01-31 08:05:00`. */
export interface TranscriptionItem extends SyncedRecord {
  id: number;
  /** Empty when the dictation failed. */
  text: string;
  /** Before it was tidied. */
  raw_text: string | null;
  timestamp: string;
  created_at: string;
  has_audio: 0 | 1;
  /**
   * In milliseconds, unlike the audio_duration_seconds of a note.
   */
  audio_duration_ms: number | null;
  provider: string | null;
  model: string | null;
  status: 'completed' | 'failed' | 'pending';
  error_message: string | null;
  error_code: string | null;
  /**
   * The same on every device, whereas id belongs to the local table.
   */
  client_transcription_id: string;
}

export interface SaveTranscriptionOptions {
  status?: TranscriptionItem['status'];
  errorMessage?: string | null;
  errorCode?: string | null;
  clientTranscriptionId?: string;
}

/**
 * success can only be true here, so a failed save has no answer of its own and can reach the
 * caller only as a rejection.
 */
export interface SavedTranscription {
  id: number;
  success: true;
  transcription: TranscriptionItem;
}

/**
 * updateTranscriptionText has three outcomes: a Failure, success with the changed row, and success
 * with null. A caller has to check for the null even after success.
 */
export const transcriptionChannels = {
  saveTranscription: request<
    (text: string, rawText?: string | null, options?: SaveTranscriptionOptions) => SavedTranscription
  >('db-save-transcription', 3),
  getTranscriptions: request<(limit?: number) => TranscriptionItem[]>('db-get-transcriptions', 1),
  getTranscriptionById: request<(id: number) => TranscriptionItem | null>('get-transcription-by-id', 1),
  updateTranscriptionText: request<
    (
      id: number,
      text: string,
      rawText: string | null,
    ) => { success: true; transcription: TranscriptionItem | null } | Failure
  >('update-transcription-text', 3),
  deleteTranscription: request<(id: number) => { success: boolean; id: number }>(
    'db-delete-transcription',
    1,
  ),
  clearTranscriptions: request<() => { cleared: number; success: boolean }>('db-clear-transcriptions'),
  onTranscriptionAdded: event<TranscriptionItem>('transcription-added'),
  onTranscriptionUpdated: event<TranscriptionItem>('transcription-updated'),
  onTranscriptionDeleted: event<{ id: number }>('transcription-deleted'),
  onTranscriptionsCleared: event<{ cleared: number }>('transcriptions-cleared'),
};

declare global {
  interface Bridge extends PageSide<typeof transcriptionChannels> {}
}
