import { type PageSide, request } from '../../bridge/channels.ts';

export interface PasteOptions {
  fromStreaming?: boolean;
  /** Put back what the clipboard held; default true. */
  restoreClipboard?: boolean;
  allowClipboardFallback?: boolean;
  /** A dictated text: where it follows another one, a blank comes between them. Default: exactly what is given. */
  followsDictation?: boolean;
}

/** How a paste ended. */
export interface PasteOutcome {
  platform: string;
  method: string;
  /** The text counts as delivered. */
  inserted: boolean;
  /** The text was read back from its target. */
  verified: boolean;
  /** The text was left on the clipboard for the user to paste. */
  fallback: boolean;
  reason: string;
  verification: null;
}

export const outputChannels = {
  pasteText: request<(text: string, options?: PasteOptions) => PasteOutcome>('paste-text', 2),
  readClipboard: request<() => string>('read-clipboard'),
  writeClipboard: request<(text: string) => { success: true }>('write-clipboard', 1),
};

declare global {
  interface Bridge extends PageSide<typeof outputChannels> {}
}
