import type { EventEmitter } from 'node:events';

/** What a desktop answers that is asked for a hotkey; false when it knows no such key, or fails. */
export type KeybindingAnswer = boolean | 'conflict' | 'modifier-only';

export interface DesktopShortcutsEvents {
  /** Only where it tells of that. It may be late, and the key may only have been touched. */
  released: [slot: string, mayBeTouch?: boolean];
  /** It tells of releases from now on, or no longer. */
  changed: [];
}

/** A desktop that holds hotkeys itself: under Wayland the shell's own shortcuts don't reach other programs. */
export interface DesktopShortcuts extends EventEmitter<DesktopShortcutsEvents> {
  readonly name: 'GNOME' | 'Hyprland' | 'KDE';
  /** How people read of it. */
  readonly label: string;
  /** Whether it tells when a key is released, so that people can hold it to talk. */
  readonly tellsReleases: boolean;
  /** The slots whose hotkeys it holds now. */
  readonly registeredSlots: ReadonlySet<string>;
  /** The shell's own shortcuts serve the other slots. */
  serves(slot: string): boolean;
  /** Takes the place of the slot's hotkey. The callback is called once for a press, however long that is. */
  registerKeybinding(hotkey: string, slot: string, callback: () => void): Promise<KeybindingAnswer>;
  unregisterKeybinding(slot: string): Promise<boolean>;
  /** Leaves nothing of ours behind. */
  close(): Promise<void>;
}
