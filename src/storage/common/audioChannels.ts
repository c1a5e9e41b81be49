import { type PageSide, request } from '../../bridge/channels.ts';
import type { TranscriptionItem } from './transcriptionChannels.ts';

export interface AudioMetadata {
  durationMs?: number;
  /** What turned it into text. */
  provider?: string | null;
  model?: string | null;
}

export interface RetrySettings {
  /** The first of the two that is set says where to transcribe. */
  remoteTranscriptionUrl?: string;
  corvenaBaseUrl?: string;
  preferredLanguage?: string;
}

/** The recordings of dictations, each under its dictation's id. */
export const audioChannels = {
  saveTranscriptionAudio: request<
    (
      id: number,
      audio: Uint8Array,
      metadata?: AudioMetadata,
    ) => { success: true; path: string } | { success: false }
  >('save-transcription-audio', 3),
  getAudioPath: request<(id: number) => string | null>('get-audio-path', 1),
  showAudioInFolder: request<(id: number) => { success: boolean }>('show-audio-in-folder', 1),
  getAudioBuffer: request<(id: number) => Uint8Array | null>('get-audio-buffer', 1),
  deleteTranscriptionAudio: request<(id: number) => { success: boolean }>('delete-transcription-audio', 1),
  getAudioStorageUsage: request<() => { fileCount: number; totalBytes: number }>('get-audio-storage-usage'),
  deleteAllAudio: request<() => { deleted: number }>('delete-all-audio'),
  /** Turns the recording into text once more. */
  retryTranscription: request<
    (
      id: number,
      settings?: RetrySettings,
    ) =>
      | { success: true; transcription: TranscriptionItem | null }
      | { success: false; error: string; code?: string }
  >('retry-transcription', 2),
};

declare global {
  interface Bridge extends PageSide<typeof audioChannels> {}
}
