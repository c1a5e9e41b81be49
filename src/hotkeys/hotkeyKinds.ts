import { type Hotkey, isGlobeLikeHotkey, isMouseButtonHotkey } from './common/specialKeys.ts';

/**
 * What a hotkey string means. It is made of parts joined by "+", such as `F8`, `Control+Super`, `RightOption` or
 * `Fn+F5`. Most are accelerators, which the desktop registers; the others only a key listener can notice.
 */

export { isGlobeLikeHotkey, isMouseButtonHotkey };

const MODIFIER_NAMES = new Set([
  'control',
  'ctrl',
  'alt',
  'option',
  'shift',
  'super',
  'meta',
  'win',
  'command',
  'cmd',
  'commandorcontrol',
  'cmdorctrl',
]);
const RIGHT_SIDE_MODIFIER_PATTERN = /^Right(Control|Ctrl|Alt|Option|Shift|Command|Cmd|Super|Meta|Win)$/i;

const hasPart = (hotkey: Hotkey, ...names: string[]) =>
  (hotkey ?? '').split('+').some((part) => names.includes(part.trim().toLowerCase()));

export const hasFnOrGlobeToken = (hotkey: Hotkey) => hasPart(hotkey, 'fn', 'globe');

export const hasCapsLockToken = (hotkey: Hotkey) => hasPart(hotkey, 'capslock');

export const isRightSideModifier = (hotkey: Hotkey) => RIGHT_SIDE_MODIFIER_PATTERN.test(hotkey ?? '');

export function isModifierOnlyHotkey(hotkey: Hotkey): boolean {
  const parts = (hotkey ?? '').split('+');
  return parts.length > 1 && parts.every((part) => MODIFIER_NAMES.has(part.toLowerCase()));
}

export const isWindowsNativeHotkey = (hotkey: Hotkey, platform = process.platform) =>
  platform === 'win32' &&
  (hasCapsLockToken(hotkey) || isRightSideModifier(hotkey) || isModifierOnlyHotkey(hotkey));

/**
 * Only a key listener tells of these. A desktop that registers modifiers alone takes from all other programs the
 * shortcuts that begin with them.
 */
export const isNativeListenerHotkey = (hotkey: Hotkey, platform = process.platform) =>
  isGlobeLikeHotkey(hotkey) ||
  isMouseButtonHotkey(hotkey) ||
  isRightSideModifier(hotkey) ||
  isModifierOnlyHotkey(hotkey) ||
  isWindowsNativeHotkey(hotkey, platform);

/** A desktop keeps the key that it registers from the focused window, but not the modifiers that are held with it. */
export const isSeenByWindows = (hotkey: Hotkey, platform = process.platform) =>
  isNativeListenerHotkey(hotkey, platform) || Boolean(hotkey?.includes('+'));

/** Whether the key listener of Windows or Linux has to run: few desktops tell of more than presses. */
export function needsNativeListener(
  hotkey: Hotkey,
  mode: 'push' | 'tap',
  platform = process.platform,
): hotkey is string {
  if (platform === 'darwin' || !hotkey || hasFnOrGlobeToken(hotkey)) return false;
  return mode === 'push' || isNativeListenerHotkey(hotkey, platform);
}

/** The form in which the desktop registers it: there a right-hand modifier is like any other. */
export function normalizeToAccelerator(hotkey: string, platform = process.platform): string {
  return (platform === 'darwin' ? hotkey.replace(/^Fn\+/, '') : hotkey)
    .replace(/\bRight(Command|Cmd)\b/g, 'Command')
    .replace(/\bRight(Control|Ctrl)\b/g, 'Control')
    .replace(/\bRight(Alt|Option)\b/g, 'Alt')
    .replace(/\bRightShift\b/g, 'Shift')
    .replace(/\bCapsLock\b/gi, 'Capslock');
}

const MAC_MODIFIERS: Record<string, RegExp> = {
  command: /^(Command|Cmd|RightCommand|RightCmd|CommandOrControl|Super|Meta)$/,
  control: /^(Control|Ctrl|RightControl|RightCtrl)$/,
  option: /^(Alt|Option|RightAlt|RightOption)$/,
  shift: /^(Shift|RightShift)$/,
  fn: /^Fn$/,
};

/** What must be held down for a hotkey, by the names that the Mac's key listener has for them. */
export function getMacRequiredModifiers(hotkey: string): Set<string> {
  const parts = hotkey.split('+').map((part) => part.trim());
  const isHeld = ([, names]: [string, RegExp]) => parts.some((part) => names.test(part));
  return new Set(
    Object.entries(MAC_MODIFIERS)
      .filter(isHeld)
      .map(([name]) => name),
  );
}
