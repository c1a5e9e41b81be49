import { event, notice, type PageSide, request } from '../../bridge/channels.ts';
import type { Failure } from '../../bridge/outcome.ts';
import type { CorvenaSidecarStatus } from './corvenaSidecarStatus.ts';

export interface LocalTranscriptionRequest {
  /** The encoded recording. */
  audio: Uint8Array;
  model?: string;
  language?: string;
  fileName?: string;
  contentType?: string;
}

interface AudioFileOptions {
  provider?: 'corvena';
  model?: string;
  language?: string;
  /** The first of the three that is set says where to transcribe. */
  baseUrl?: string;
  remoteTranscriptionUrl?: string;
  corvenaBaseUrl?: string;
}

export interface Transcription {
  success: true;
  text: string;
  source: 'corvena';
  model: string;
}

export interface UnfinishedRecording {
  id: string;
  /** As `notifyRecordedSamples` brought them. */
  samples: Uint8Array;
}

export const speechChannels = {
  /**
   * What is being dictated, while it is: the samples exactly as they will stand in the WAV that
   * `transcribeLocalCorvena` gets in the end (16-bit, mono, 16 kHz), in order, several times a second. Only for the
   * built-in engine.
   */
  notifyRecordedSamples: notice<(recordingId: string, samples: Uint8Array) => void>('recorded-samples', 2),
  /** It was cancelled, held no speech, or its text has been handed on: nothing of it stays. No samples may follow. */
  notifyRecordingOver: notice<(recordingId: string) => void>('recording-over', 1),
  /** What the page before this one left unfinished when it died, oldest first. Each is given out only once. */
  takeUnfinishedRecordings: request<() => UnfinishedRecording[]>('take-unfinished-recordings'),
  transcribeLocalCorvena: request<
    (request: LocalTranscriptionRequest) => { success: true; text: string; model: string } | Failure
  >('transcribe-local-corvena', 1),
  transcribeAudioFile: request<(filePath: string, options?: AudioFileOptions) => Transcription | Failure>(
    'transcribe-audio-file',
    2,
  ),
  selectAudioFile:
    request<() => { canceled: true } | { canceled: false; filePath: string }>('select-audio-file'),
  getFileSize: request<(filePath: string) => number>('get-file-size', 1),
};

/** The engine's state, for every window. */
export const sidecarStatusChannels = {
  getCorvenaSidecarStatus: request<() => CorvenaSidecarStatus>('get-corvena-sidecar-status'),
  /** Answers when the new start has ended, which may take as long as a model download. */
  restartCorvenaSidecar: request<() => CorvenaSidecarStatus>('restart-corvena-sidecar'),
  onCorvenaSidecarStatus: event<CorvenaSidecarStatus>('corvena-sidecar-status'),
};

declare global {
  interface Bridge extends PageSide<typeof speechChannels> {}
  interface Bridge extends PageSide<typeof sidecarStatusChannels> {}
}
