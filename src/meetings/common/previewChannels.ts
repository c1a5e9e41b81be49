import { event, type PageSide, request, signal } from '../../bridge/channels.ts';
import type { Failure } from '../../bridge/outcome.ts';

interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}
export type PreviewSizeResult = { success: true; bounds: Bounds } | Failure;

/** The window that shows a text while it is being said. */
export const previewChannels = {
  /** The window's page hears from now on what it is told. */
  transcriptionPreviewReady: request<() => void>('transcription-preview-ready'),
  onPreviewText: event<string>('preview-text'),
  onPreviewAppend: event<string>('preview-append'),
  /** Nothing more is being said. `showCleanup`: the text is going to be polished. */
  onPreviewHold: event<{ showCleanup: boolean }>('preview-hold'),
  onPreviewResult: event<{ text: string }>('preview-result'),
  onPreviewHide: signal('preview-hide'),

  // Those below do nothing while no text is shown.
  stopDictationPreview: request<(options?: { showCleanup?: boolean }) => { success: true }>(
    'stop-dictation-preview',
    1,
  ),
  completeDictationPreview: request<(result?: { text?: string }) => { success: true }>(
    'complete-dictation-preview',
    1,
  ),
  hideDictationPreview: request<() => { success: true }>('hide-dictation-preview'),
  dismissDictationPreview: request<() => { success: true }>('dismiss-dictation-preview'),
  resizeTranscriptionPreviewWindow: request<(width: number, height: number) => PreviewSizeResult>(
    'resize-transcription-preview-window',
    2,
  ),
};

declare global {
  interface Bridge extends PageSide<typeof previewChannels> {}
}
