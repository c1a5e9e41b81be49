/*
 * Decides whether a hotkey may be chosen on a platform, and brings different spellings to one form
 * for comparison. A hotkey is split at its plus signs, and each part is looked up as a modifier
 * first and as a key otherwise. validateHotkey runs its rules in a fixed order and stops at the
 * first that decides, so later rules rely on what earlier ones have ruled out.
 * getValidationMessage wraps it for callers that only need a text or null. The tables are only
 * read, so no state passes from one call to the next.
 */
import type { Platform } from '../../base/ui/platform.ts';
import {
  formatHotkeyLabelForPlatform,
  type Hotkey,
  isGlobeLikeHotkey,
  isMouseButtonHotkey,
} from './hotkeys.ts';
import { RESERVED_SHORTCUTS } from './reservedShortcuts.ts';

/**
 * Not every refusal has one: blank input and the mouse button rules give only a message.
 */
export type ValidationErrorCode =
  | 'TOO_MANY_KEYS'
  | 'NO_MODIFIER_OR_SPECIAL'
  | 'LEFT_RIGHT_MIX'
  | 'LEFT_MODIFIER_ONLY'
  | 'DUPLICATE'
  | 'RESERVED'
  | 'INVALID_GLOBE';

/**
 * A valid result declares the error fields as undefined, so callers can destructure all three and
 * still narrow by valid.
 */
export type ValidationResult =
  | { valid: true; error?: undefined; errorCode?: undefined }
  | { valid: false; error: string; errorCode?: ValidationErrorCode };

/**
 * Right-hand names aren't listed; indexOf gives -1 for them, which sorts them to the front.
 * Shift+RightControl thus becomes RightControl+Shift.
 */
const MODIFIER_ORDER = ['Control', 'Command', 'Alt', 'Shift', 'Super', 'Fn'];

/** By their names in small letters; the second name is that of macOS, where it differs. */
const MODIFIERS: Record<string, [name: string, onMac?: string]> = {
  commandorcontrol: ['Control', 'Command'],
  cmdorctrl: ['Control', 'Command'],
  command: ['Command'],
  cmd: ['Command'],
  control: ['Control'],
  ctrl: ['Control'],
  alt: ['Alt'],
  option: ['Alt'],
  shift: ['Shift'],
  super: ['Super', 'Command'],
  win: ['Super', 'Command'],
  meta: ['Super', 'Command'],
  fn: ['Fn'],
};
/**
 * Keys have no blanks, hyphens or underscores, because normalizeRightSide strips these before it
 * looks a name up.
 */
const RIGHT_SIDE_MODIFIERS: typeof MODIFIERS = {
  rightcontrol: ['RightControl'],
  rightctrl: ['RightControl'],
  rightalt: ['RightAlt', 'RightOption'],
  rightoption: ['RightAlt', 'RightOption'],
  rightshift: ['RightShift'],
  rightcommand: ['RightCommand'],
  rightcmd: ['RightCommand'],
  rightsuper: ['RightSuper', 'RightCommand'],
  rightmeta: ['RightSuper', 'RightCommand'],
  rightwin: ['RightSuper', 'RightCommand'],
};

const NAMED_KEYS = [
  ...['GLOBE', 'Esc', 'Tab', 'Space', 'Backspace', 'Insert', 'Delete', 'Home', 'End', 'PageUp', 'PageDown'],
  ...['Left', 'Right', 'Up', 'Down', 'PrintScreen', 'ScrollLock', 'NumLock', 'CapsLock'],
];
/** Good for a hotkey without any modifier. */
const SPECIAL_KEYS = new Set([
  ...NAMED_KEYS,
  ...['Fn', 'Pause'],
  ...Array.from({ length: 24 }, (_, i) => `F${i + 1}`),
]);

/**
 * Looked up in small letters. The aliases must lead to the spelling used in SPECIAL_KEYS: Escape
 * passes as a lone key because it turns into Esc.
 */
const KEY_NAMES: Record<string, string> = {
  ...Object.fromEntries(
    [...NAMED_KEYS, 'MouseButton4', 'MouseButton5'].map((name) => [name.toLowerCase(), name]),
  ),
  arrowleft: 'Left',
  arrowright: 'Right',
  arrowup: 'Up',
  arrowdown: 'Down',
  escape: 'Esc',
  print: 'PrintScreen',
  pgup: 'PageUp',
  pgdown: 'PageDown',
  del: 'Delete',
  ins: 'Insert',
};

const withoutBlanks = (part: string) => part.replace(/\s/g, '');

/**
 * Empty parts are dropped, so Control++K counts as two parts.
 */
const splitHotkey = (hotkey: string) =>
  hotkey
    .split('+')
    .map((part) => part.trim())
    .filter(Boolean);

/**
 * Undefined for anything but a right-hand modifier. 'Right Option' and 'right-option' both find
 * rightoption.
 */
const normalizeRightSide = (part: string) =>
  RIGHT_SIDE_MODIFIERS[withoutBlanks(part).toLowerCase().replace(/[-_]/g, '')];

/**
 * Undefined means that the part is no modifier. Without a second name the first holds for macOS
 * too: Super gives Command there and Super elsewhere, while Ctrl gives Control everywhere.
 */
function normalizeModifier(part: string, platform: Platform): string | undefined {
  const [name, onMac = name] = MODIFIERS[withoutBlanks(part).toLowerCase()] ?? normalizeRightSide(part) ?? [];
  return platform === 'darwin' ? onMac : name;
}

/**
 * Single characters and names like f8 go to upper case, and known names get their listed spelling.
 * An unknown name keeps its case, so two spellings of it that differ in case stay different.
 */
function normalizeKeyToken(part: string): string {
  const key = withoutBlanks(part);
  const isPlain = key.length === 1 || /^f\d{1,2}$/i.test(key);
  return KEY_NAMES[key.toLowerCase()] ?? (isPlain ? key.toUpperCase() : key);
}

/** The one form that two ways to write the same hotkey have in common. */
export function normalizeHotkey(hotkey: Hotkey, platform: Platform): string {
  const modifiers: string[] = [];
  const keys: string[] = [];
  for (const part of splitHotkey(hotkey ?? '')) {
    const modifier = normalizeModifier(part, platform);
    if (modifier) modifiers.push(modifier);
    else keys.push(normalizeKeyToken(part));
  }
  // Only modifiers are sorted; other keys follow in the order written. On macOS 'shift + cmd + k'
  // becomes Command+Shift+K.
  modifiers.sort((a, b) => MODIFIER_ORDER.indexOf(a) - MODIFIER_ORDER.indexOf(b));
  return [...modifiers, ...keys].join('+');
}

/**
 * The side may stand before or after the name, with a hyphen or underscore between them. The first
 * form fills groups one and two, the second form three and four.
 */
const SIDES = /^(?:(left|right)[-_]?(.+)|(.+?)[-_]?(left|right))$/;
const SIDED_MODIFIERS: Record<string, string> = {
  ...{ ctrl: 'control', control: 'control', alt: 'alt', option: 'alt', shift: 'shift' },
  ...{ command: 'command', cmd: 'command', super: 'super', meta: 'meta' },
};

/** Whether it wants both keys of one modifier. */
function isLeftRightMix(parts: string[]): boolean {
  // The side last seen for each modifier. LeftShift+RightAlt is fine because the two sides belong
  // to different modifiers.
  const sides = new Map<string, string>();
  return parts.some((part) => {
    // The defaults bring both forms together: for left-ctrl the last two groups are undefined and
    // take over ctrl and left. Without a match everything stays undefined.
    const [, side, name, otherName = name, otherSide = side] =
      withoutBlanks(part).toLowerCase().match(SIDES) ?? [];
    // AltLeft and OptionRight both map to alt here, which is how they are found to clash.
    const modifier = SIDED_MODIFIERS[otherName ?? ''];
    if (!modifier || !otherSide) return false;
    const isOther = sides.has(modifier) && sides.get(modifier) !== otherSide;
    sides.set(modifier, otherSide);
    return isOther;
  });
}

const refuse = (error: string, errorCode?: ValidationErrorCode): ValidationResult => ({
  valid: false,
  error,
  ...(errorCode && { errorCode }),
});

/** Whether people may choose it on this system. The first rule that decides gives the answer. */
export function validateHotkey(
  hotkey: Hotkey,
  platform: Platform,
  existingHotkeys: readonly string[] = [],
): ValidationResult {
  // Null, undefined and blanks end here, so the code below has a text to split.
  if (!hotkey?.trim()) return refuse('Please enter a valid shortcut.');
  const parts = splitHotkey(hotkey);
  const isMac = platform === 'darwin';
  // Must come before the next rule, which would accept a Globe hotkey on any platform.
  if (!isMac && parts.some((part) => /^(fn|globe)$/i.test(part))) {
    return refuse('Fn/Globe shortcuts are only available on macOS.', 'INVALID_GLOBE');
  }
  if (isGlobeLikeHotkey(hotkey)) return { valid: true };
  if (isMouseButtonHotkey(hotkey)) {
    return isMac ? { valid: true } : refuse('Mouse button hotkeys are currently supported on macOS only.');
  }
  // A mouse button by itself has been answered above, so Control+MouseButton4 gets this message on
  // every platform, not the one about macOS.
  if (/mousebutton[45]/i.test(hotkey)) {
    return refuse('Mouse button hotkeys cannot be combined with other keys.');
  }
  if (parts.length > 3) return refuse('Shortcuts are limited to three keys.', 'TOO_MANY_KEYS');
  if (isLeftRightMix(parts)) {
    const error = 'Do not mix left and right versions of the same modifier in one shortcut.';
    return refuse(error, 'LEFT_RIGHT_MIX');
  }

  const isModifier = (part: string) => normalizeModifier(part, platform) !== undefined;
  // One such part is enough. Enter is neither a modifier nor in SPECIAL_KEYS, and F25 lies past
  // the last function key listed, so both are refused alone.
  if (!parts.some((part) => isModifier(part) || SPECIAL_KEYS.has(normalizeKeyToken(part)))) {
    const error =
      'Shortcuts must include a modifier or a non-alphanumeric key (like arrows, space, or function keys).';
    return refuse(error, 'NO_MODIFIER_OR_SPECIAL');
  }
  const [first = ''] = parts;
  // Two modifiers without another key, such as Control+Super, skip this rule.
  if (parts.length === 1 && isModifier(first)) {
    const error = singleModifierError(Boolean(normalizeRightSide(first)), platform);
    if (error) return refuse(error, 'LEFT_MODIFIER_ONLY');
  }

  // Both sides of each comparison are normalized, so order and spelling don't matter: 'shift +
  // control + k' equals Ctrl+Shift+K. A hotkey that is both in use and reserved is reported as in
  // use.
  const normalized = normalizeHotkey(hotkey, platform);
  const isAmong = (hotkeys: readonly string[]) =>
    hotkeys.some((other) => normalizeHotkey(other, platform) === normalized);
  if (isAmong(existingHotkeys)) return refuse('That shortcut is already in use.', 'DUPLICATE');
  if (isAmong(getReservedShortcuts(platform))) {
    return refuse('That shortcut is reserved by your system.', 'RESERVED');
  }
  return { valid: true };
}

/** Most shortcuts begin with a left one; Linux tells nobody which side it was. */
function singleModifierError(isRightSide: boolean, platform: Platform): string | undefined {
  // Undefined lets the hotkey through to the remaining rules. Right Option gets past on macOS and
  // Windows, but not on Linux.
  if (isRightSide) {
    return platform === 'linux'
      ? 'Right-side single modifier hotkeys are not supported on Linux. Use two modifiers (e.g., Control+Alt) instead.'
      : undefined;
  }
  return platform === 'darwin'
    ? 'Одиночный модификатор на macOS должен быть правой клавишей, например RightOption. Можно также использовать Fn/Globe или сочетание с обычной клавишей.'
    : 'Single modifier hotkeys must use the right-side key (e.g., RightOption). Or use two modifiers (e.g., Control+Alt).';
}

export const getReservedShortcuts = (platform: Platform) => RESERVED_SHORTCUTS[platform] ?? [];

/** What to tell people of a hotkey that they can't have; null when they can. */
export function getValidationMessage(
  hotkey: Hotkey,
  platform: Platform,
  existingHotkeys: readonly string[] = [],
): string | null {
  const { valid, error, errorCode } = validateHotkey(hotkey, platform, existingHotkeys);
  if (valid) return null;
  if (errorCode !== 'RESERVED') return error;
  // Names the hotkey as the platform labels it: Super+E on Windows gives 'Win+E is reserved by the
  // system'.
  return `${formatHotkeyLabelForPlatform(hotkey, platform)} is reserved by the system`;
}
