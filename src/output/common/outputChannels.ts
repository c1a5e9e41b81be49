import { type PageSide, request } from '../../bridge/channels.ts';

export interface PasteOptions {
  fromStreaming?: boolean;
  /** Put back what the clipboard held; default true. */
  restoreClipboard?: boolean;
  allowClipboardFallback?: boolean;
  /** A dictated text: where it follows another one, a blank comes between them. Default: exactly what is given. */
  followsDictation?: boolean;
  /** How macOS is asked whether the text has arrived. */
  verificationIntervalMs?: number;
  verificationTimeoutMs?: number;
  verificationQueryTimeoutMs?: number;
}

/** What a look at the field says of a text that was pasted there. */
export interface PasteVerification {
  inserted: boolean;
  /** Another look may say something else. */
  retryable: boolean;
  reason: string;
  /** Of all that stands in the field. */
  length?: number;
  queryMs?: number;
  queryTimeoutMs?: number;
  attempts?: number;
}

export interface PasteVerificationAttempt extends PasteVerification {
  /** From 1. */
  attempt: number;
  /** Since the first look began. */
  elapsedMs: number;
  durationMs: number;
}

/** What all looks together say. */
export interface PasteVerificationSummary extends PasteVerification {
  attempts: number;
  verificationAttempts: PasteVerificationAttempt[];
  verificationElapsedMs: number;
  verificationIntervalMs: number;
  verificationTimeoutMs: number;
  lastReason?: string | null;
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
  /** Only macOS lets the text be read back. */
  verification: PasteVerificationSummary | null;
}

/** Whether texts can be pasted by themselves, and by what. */
export interface PasteToolsResult {
  platform: 'darwin' | 'win32' | 'linux';
  available: boolean;
  method: string | null;
  /** The system has to allow it. */
  requiresPermission: boolean;
  /** On Windows: it knows what terminals paste by. */
  terminalAware?: boolean;
  /** The rest is told on Linux only. */
  tools: string[];
  isWayland?: boolean;
  xwaylandAvailable?: boolean;
  hasNativeBinary?: boolean;
  hasUinput?: boolean;
  /** A package, or a command that lets our own helper paste into all applications. */
  recommendedInstall?: string;
}

/** What ydotool, one of the ways to paste under Wayland, has of what it needs. */
export interface YdotoolStatus {
  isLinux: boolean;
  isWayland: boolean;
  hasYdotool: boolean;
  hasYdotoold: boolean;
  daemonRunning: boolean;
  /** systemd can start the daemon for its user. */
  hasService: boolean;
  hasUinput: boolean;
  hasUdevRule: boolean;
  /** The user is in the group "input". */
  hasGroup: boolean;
  isNixOS: boolean;
  allGood: boolean;
}

export const outputChannels = {
  pasteText: request<(text: string, options?: PasteOptions) => PasteOutcome>('paste-text', 2),
  checkPasteTools: request<() => PasteToolsResult>('check-paste-tools'),
  getYdotoolStatus: request<() => YdotoolStatus>('get-ydotool-status'),
  readClipboard: request<() => string>('read-clipboard'),
  writeClipboard: request<(text: string) => { success: true }>('write-clipboard', 1),

  /**
   * Whether texts can be pasted into other applications. Everywhere but on macOS nobody has to allow it. Unless asked
   * silently, macOS says what to do.
   */
  checkAccessibilityPermission: request<(silent?: boolean) => boolean>('check-accessibility-permission', 1),
  /** The same, and the system offers to allow it: macOS, and those Linux desktops that ask. */
  promptAccessibilityPermission: request<() => boolean>('prompt-accessibility-permission'),
};

declare global {
  interface Bridge extends PageSide<typeof outputChannels> {}
}
