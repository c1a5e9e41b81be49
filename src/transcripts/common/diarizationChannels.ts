/*
 * Declares the requests and events through which a page handles speaker diarization: fetching and
 * removing its models, switching it on and off, and hearing what it found. Requests give an answer
 * to the caller, while download progress, identified or merged speakers and the finished result
 * arrive as events. Nothing runs here beyond building the channel table, whose types both sides
 * can share.
 */
import { event, type PageSide, request } from '../../bridge/channels.ts';
import type { Failure } from '../../bridge/outcome.ts';
import type { TranscriptSegment } from './transcriptSegment.ts';

/**
 * Told apart by `type`. Byte counts may be missing, so a display should rely on `percentage`,
 * which `progress` always carries.
 */
export type DiarizationDownloadProgress =
  | {
      type: 'progress';
      stage: 'segmentation' | 'embedding' | 'vad' | 'extracting';
      downloaded_bytes?: number;
      total_bytes?: number;
      percentage: number;
    }
  | { type: 'complete'; percentage: 100 }
  | { type: 'error'; error: string; code?: string };

export interface MeetingDiarization {
  /** As the end of the meeting told it. */
  sessionId: string;
  /** Empty where nothing is to be changed. */
  segments: TranscriptSegment[];
  /** By the speakers' labels: what tells their voices apart. */
  speakerEmbeddings?: Record<string, number[]> | null;
}

/**
 * The number after a request's name equals its count of parameters, optional ones included, and is
 * left out where there are none.
 */
export const diarizationChannels = {
  downloadDiarizationModels: request<() => { success: true; path: string } | (Failure & { code: string })>(
    'download-diarization-models',
  ),
  getDiarizationModelStatus: request<() => { available: boolean; modelsDownloaded: boolean }>(
    'get-diarization-model-status',
  ),
  deleteDiarizationModels: request<() => { success: true } | Failure>('delete-diarization-models'),
  cancelDiarizationDownload: request<() => { success: true; message: string } | Failure>(
    'cancel-diarization-download',
  ),
  setSpeakerDiarizationEnabled: request<(enabled: boolean) => { success: true }>(
    'meeting-set-speaker-diarization-enabled',
    1,
  ),
  /** For the next meeting, or the one under way. */
  setMeetingSessionSpeakerConfig: request<
    (config?: { enabled?: boolean; expectedCount?: number }) => { success: true } | Failure
  >('meeting-set-session-speaker-config', 1),
  onDiarizationDownloadProgress: event<DiarizationDownloadProgress>('diarization-download-progress'),
  onMeetingDiarizationComplete: event<MeetingDiarization>('meeting-diarization-complete'),
  /** Times are those of the clock, as in the segments. */
  onMeetingSpeakerIdentified: event<{
    speakerId: string;
    displayName: string | null;
    startTime: number;
    endTime: number;
  }>('meeting-speaker-identified'),
  onMeetingSpeakersMerged:
    event<{ keep: string; remove: string; displayName: string | null; similarity: number }[]>(
      'meeting-speakers-merged',
    ),
};

/**
 * Merges into the one global `Bridge`, so a page sees these calls typed beside those of the other
 * channel tables.
 */
declare global {
  interface Bridge extends PageSide<typeof diarizationChannels> {}
}
