/** What a desktop answers that is asked for a hotkey; false when it knows no such key, or fails. */
export type KeybindingAnswer = boolean | 'conflict' | 'modifier-only';

/** A desktop that holds hotkeys itself: under Wayland the shell's own shortcuts don't reach other programs. */
export interface DesktopShortcuts {
  readonly name: 'GNOME' | 'Hyprland' | 'KDE';
  /** How people read of it. */
  readonly label: string;
  /** Whether it gives all keys to a page that catches a new hotkey, even those that it holds. */
  readonly yieldsToCapture: boolean;
  /** The slots whose hotkeys it holds now. */
  readonly registeredSlots: ReadonlySet<string>;
  /** The shell's own shortcuts serve the other slots. */
  serves(slot: string): boolean;
  /** Takes the place of the slot's hotkey. */
  registerKeybinding(hotkey: string, slot: string, callback: () => void): Promise<KeybindingAnswer>;
  unregisterKeybinding(slot: string): Promise<boolean>;
  /** Leaves nothing of ours behind. */
  close(): Promise<void>;
}
