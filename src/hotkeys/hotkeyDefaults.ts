import { isGnome } from './desktops/gnomeShortcuts.ts';
import { isKDE } from './desktops/kdeShortcuts.ts';
import { getMacosDefaultHotkey, readAppleFnUsageType } from './macosFnUsage.ts';

export const DEFAULT_HOTKEY = 'Control+Super';

/** Tried in this order when neither the saved hotkey nor the default can be had. */
export const FALLBACK_HOTKEYS = ['F8', 'F9', 'Control+Shift+Space'] as const;

const SUGGESTED_SINGLE_KEYS = ['F8', 'F9', 'F10', 'Pause', 'ScrollLock'];
const SUGGESTED_COMPOUNDS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ['Control+Alt', 'Alt+Command', 'Command+Shift+Space'],
  win32: ['Control+Super', 'Control+Alt', 'Control+Shift+K'],
  linux: ['Control+Super', 'Control+Shift+K', 'Super+Shift+R'],
};

/** What to try in place of a hotkey that was refused. */
export function getSuggestions(refused: string, platform = process.platform): string[] {
  const candidates = refused.includes('+') ? (SUGGESTED_COMPOUNDS[platform] ?? []) : SUGGESTED_SINGLE_KEYS;
  return candidates.filter((hotkey) => hotkey !== refused).slice(0, 3);
}

/** The hotkey of a new user on this machine. */
export function getEffectiveDefaultHotkey(
  platform = process.platform,
  env = process.env,
  readFnUsage = readAppleFnUsageType,
): string {
  if (platform === 'darwin') return getMacosDefaultHotkey(readFnUsage({ platform }));
  if (platform !== 'linux') return DEFAULT_HOTKEY;
  // X11 grants no combination of modifiers alone, and GNOME and KDE want a key that is none.
  const needsKey = env.XDG_SESSION_TYPE !== 'wayland' || isGnome(env) || isKDE(env);
  return needsKey ? FALLBACK_HOTKEYS[0] : DEFAULT_HOTKEY;
}
