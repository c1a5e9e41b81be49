import type { EventEmitter } from 'node:events';

export interface KeyListenerEvents {
  ready: [];
  'key-down': [hotkey: string];
  'key-up': [hotkey: string];
  'permission-denied': [];
  /** The program is missing. */
  unavailable: [error: Error];
  /** At most once for each start. */
  error: [error: Error];
}

/** Tells when one hotkey is pressed and released, whichever application has the focus. Each system has its own. */
export interface KeyListener extends EventEmitter<KeyListenerEvents> {
  isAvailable(): boolean;
  /** Whether it tells of this hotkey now. */
  serves(hotkey: string | null): boolean;
  /** Watches this hotkey in place of another; changes nothing when it does already. */
  start(hotkey: string): void;
  stop(): void;
}
