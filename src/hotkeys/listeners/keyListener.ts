import type { EventEmitter } from 'node:events';

export interface KeyListenerEvents {
  /** With whether the hotkey was down already. */
  ready: [isDown: boolean];
  'key-down': [hotkey: string];
  'key-up': [hotkey: string];
  /** Another key was pressed while the hotkey was down. */
  'other-key': [];
  'permission-denied': [];
  /** The program is missing. */
  unavailable: [error: Error];
  /** At most once for each start. */
  error: [error: Error];
  /** While it catches a new hotkey. */
  capture: [hotkey: string];
  'capture-cancel': [];
}

/** Without success, why it can't. */
export interface CaptureStart {
  success: boolean;
  reason?: string;
}

/** What a listener that catches a new hotkey serves in place of one. */
export const CAPTURE = '__capture__';

/** Tells when one hotkey is pressed and released, whichever application has the focus. Each system has its own. */
export interface KeyListener extends EventEmitter<KeyListenerEvents> {
  isAvailable(): boolean;
  /** Whether it could tell of this hotkey: not everybody may read the keyboard. */
  canHear(hotkey: string): Promise<boolean>;
  /** Whether it tells of this hotkey now. */
  serves(hotkey: string | null): boolean;
  /** Watches this hotkey in place of another; changes nothing when it does already. */
  start(hotkey: string): void;
  stop(): void;
  /** The desktop has seen a press of the hotkey: one that doesn't tell of it hangs, and fails. */
  expectPress?(): void;
  /** Catches the next hotkey in place of watching one, where pages don't get all keys. */
  startCapture?(): Promise<CaptureStart>;
}
