/*
 * Declares the requests that a page can make about windows and the two signals that it can
 * receive, each with its channel name and, for requests, the types of its call. The global
 * `Bridge` takes its types from this table, so a new entry is also typed on the page's side.
 */
import { type PageSide, request, signal } from '../../bridge/channels.ts';

interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/**
 * `success` has to be tested first; only then does TypeScript allow `bounds` or `message` to be
 * read.
 */
export type FitResult = { success: true; bounds: Bounds } | { success: false; message: string };
export type DragResult = { success: true } | { success: false; message: string };

/**
 * The number after a name matches the count of parameters, optional ones included.
 */
export const windowChannels = {
  showDictationPanel: request<() => void>('show-dictation-panel'),
  hideDictationPanel: request<() => void>('hide-dictation-panel'),
  hideWindow: request<() => void>('hide-window'),
  setMainWindowInteractivity: request<(interactive: boolean) => { success: true }>(
    'set-main-window-interactivity',
    1,
  ),
  resizeMainWindow: request<(sizeKey?: string) => FitResult>('resize-main-window', 1),
  /** The window of the page that asks follows the pointer. */
  startWindowDrag: request<() => DragResult>('start-window-drag'),
  stopWindowDrag: request<() => DragResult>('stop-window-drag'),

  windowMinimize: request<() => void>('window-minimize'),
  windowMaximize: request<() => void>('window-maximize'),
  windowClose: request<() => void>('window-close'),
  windowIsMaximized: request<() => boolean>('window-is-maximized'),
  resizeControlPanelToContent: request<(height: number, width?: number, isNewView?: boolean) => FitResult>(
    'resize-control-panel-to-content',
    3,
  ),

  onSystemResumed: signal('system-resumed'),
  onShowSettings: signal('show-settings'),
};

declare global {
  interface Bridge extends PageSide<typeof windowChannels> {}
}
