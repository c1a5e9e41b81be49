import type { ActivationMode } from '../base/environmentManager.ts';
import { getMacRequiredModifiers } from './hotkeyKinds.ts';

/** A desktop may tell of one press twice. */
const TOGGLE_DEBOUNCE_MS = 150;

interface ShortcutPress {
  hotkey: string | null;
  mode: ActivationMode;
  platform: NodeJS.Platform;
  /** Whether a key listener tells of the same presses. */
  isHeardElsewhere: boolean;
  /** Whether the desktop will tell of the release, too. */
  tellsReleases: boolean;
  sinceLastToggle: number;
}

/** What a press means that the desktop tells of. */
export function meaningOfShortcut({
  hotkey,
  mode,
  platform,
  isHeardElsewhere,
  tellsReleases,
  sinceLastToggle,
}: ShortcutPress): 'toggle' | 'hold' | undefined {
  if (isHeardElsewhere) return undefined;
  if (mode === 'push') {
    if (platform !== 'darwin') return tellsReleases ? 'hold' : undefined;
    // The listener tells when one of its modifiers is released; a single key has none and toggles.
    if (hotkey?.includes('+')) return getMacRequiredModifiers(hotkey).size > 0 ? 'hold' : undefined;
  }
  return sinceLastToggle < TOGGLE_DEBOUNCE_MS ? undefined : 'toggle';
}
