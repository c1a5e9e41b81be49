import { isDeepStrictEqual } from 'node:util';
import { clamp } from '../base/common/clamp.ts';
import { debugLogger } from '../base/debugLogger.ts';
import { inTurn } from '../base/inTurn.ts';
import type { EventRow, Handlers } from '../bridge/channels.ts';
import { sendEvent } from '../bridge/sendEvent.ts';
import type { Rectangle, Shell, ShellWindow, Size } from '../shell/contract.ts';
import { TRANSCRIPTION_PREVIEW_SIZE_LIMITS as LIMITS, setupAlwaysOnTop } from '../windows/windowConfig.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import { getMainWindowPosition, getTranscriptionPreviewPosition } from '../windows/windowPositions.ts';
import { type PreviewSizeResult, previewChannels } from './common/previewChannels.ts';

/**
 * Room for the longest text from the start. A window that grows upwards shows its last picture in a new place until
 * the page has drawn: the text would jump with every line.
 */
const ROOM: Size = { width: LIMITS.defaultWidth, height: 304 };
/** By then the page has drawn that it is empty: a window comes back with its last picture. */
const HIDDEN_AFTER_MS = 200;

/**
 * The window above the dictation panel that shows a text while it is being said. Who has something for it names the
 * recording: what comes when the next one is already shown is dropped.
 */
export class TranscriptionPreview {
  readonly #shell: Shell;
  readonly #windows: WindowManager;
  /** Its page takes a moment to come, and is to hear everything in its order. */
  readonly #inTurn = inTurn();
  #session?: { recording: string; isLive: boolean };
  #window?: ShellWindow;
  #opening?: Promise<void>;
  /** Fulfilled when the page hears what it is told. */
  #listening = Promise.withResolvers<void>();
  #hiding?: NodeJS.Timeout;

  constructor(shell: Shell, windows: WindowManager) {
    this.#shell = shell;
    this.#windows = windows;
  }

  showTranscriptionPreview(recording: string, text: string): Promise<void> {
    clearTimeout(this.#hiding);
    const session = { recording, isLive: true };
    this.#session = session;
    return this.#inTurn(async () => {
      await this.ensureTranscriptionPreviewWindow();
      if (this.#session !== session) return;
      this.#window?.setBounds(this.#place(ROOM));
      this.#window?.setClickThrough('moves-reach-page'); // until the pointer comes to the card
      sendEvent(this.#window, previewChannels.onPreviewText, text);
      this.#reveal();
    });
  }

  appendTranscriptionPreview(recording: string, text: string): void {
    this.#tell(recording, previewChannels.onPreviewAppend, text);
  }

  holdTranscriptionPreview(recording: string, { showCleanup = false } = {}): void {
    if (this.#session?.recording === recording) this.#session.isLive = false;
    this.#tell(recording, previewChannels.onPreviewHold, { showCleanup });
  }

  completeTranscriptionPreview(recording: string, text: string): void {
    this.#tell(recording, previewChannels.onPreviewResult, { text });
    void this.#inTurn(() => this.#session?.recording === recording && this.#reveal());
  }

  hideTranscriptionPreview(): void {
    this.#session = undefined;
    const window = this.#window;
    if (!window) return;
    sendEvent(window, previewChannels.onPreviewHide);
    clearTimeout(this.#hiding);
    this.#hiding = setTimeout(() => window.hide(), HIDDEN_AFTER_MS);
  }

  resizeTranscriptionPreview(width: number, height: number): PreviewSizeResult {
    if (!this.#window) return { success: false, error: 'Preview window not available' };
    const bounds = this.#place({
      width: clamp(Math.round(width), LIMITS.minWidth, LIMITS.maxWidth),
      height: clamp(Math.round(height), LIMITS.minHeight, LIMITS.maxHeight),
    });
    if (!isDeepStrictEqual(bounds, this.#window.getBounds())) this.#window.setBounds(bounds);
    return { success: true, bounds };
  }

  /** The first text is seen sooner where this has been called before. */
  ensureTranscriptionPreviewWindow(): Promise<void> {
    this.#opening ??= this.#open();
    return this.#opening;
  }

  async #open(): Promise<void> {
    const window = this.#shell.windows.create(this.#windows.config.TRANSCRIPTION_PREVIEW_CONFIG);
    const listening = Promise.withResolvers<void>();
    this.#window = window;
    this.#listening = listening;
    window.on('closed', () => {
      this.#window = undefined;
      this.#opening = undefined;
      listening.reject(new Error('The transcription preview was closed'));
    });
    window.page.on('gone', () => window.destroy());
    this.#windows.pages.guard(window);
    try {
      await Promise.all([window.page.load({ 'transcription-preview': 'true' }), listening.promise]);
    } catch (error) {
      debugLogger.error('The transcription preview does not load', { error }, 'window');
      window.destroy();
    }
  }

  /** Its lower edge stays above the dictation panel, whatever its size. */
  #place(size: Size): Rectangle {
    const { screen } = this.#shell;
    const panel = this.#windows.mainWindow?.getBounds() ?? getMainWindowPosition(screen.primaryDisplay());
    return getTranscriptionPreviewPosition(screen.displayNearest(panel), panel, size);
  }

  #reveal(): void {
    if (!this.#window) return;
    this.#window.showWithoutFocus();
    setupAlwaysOnTop(this.#window, this.#windows.config.topLevel);
  }

  #tell<P>(recording: string, row: EventRow<P>, payload: P): void {
    const session = this.#session;
    if (session?.recording !== recording) return;
    void this.#inTurn(() => {
      if (this.#session === session) this.#window?.page.send(row.channel, payload);
    });
  }

  readonly requests: Handlers<typeof previewChannels> = {
    transcriptionPreviewReady: () => this.#listening.resolve(),
    stopDictationPreview: (options) => {
      if (this.#session?.isLive) this.holdTranscriptionPreview(this.#session.recording, options);
      return { success: true };
    },
    completeDictationPreview: (result) => {
      if (!this.#session) return { success: true };
      if (result?.text?.trim()) this.completeTranscriptionPreview(this.#session.recording, result.text);
      else this.hideTranscriptionPreview();
      return { success: true };
    },
    // It has shown its text for long enough, unless the next one has begun in the same moment.
    hideDictationPreview: () => (this.#session?.isLive ? { success: true } : this.#dismiss()),
    dismissDictationPreview: () => this.#dismiss(),
    resizeTranscriptionPreviewWindow: (width, height) =>
      this.#session
        ? this.resizeTranscriptionPreview(width, height)
        : { success: false, error: 'Preview session not active' },
  };

  #dismiss(): { success: true } {
    this.hideTranscriptionPreview();
    return { success: true };
  }
}
