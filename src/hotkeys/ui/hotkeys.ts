import { getPlatform, type Platform } from '../../base/ui/platform.ts';
import { type Hotkey, isGlobeLikeHotkey, isMouseButtonHotkey } from '../common/specialKeys.ts';

export { type Hotkey, isGlobeLikeHotkey, isMouseButtonHotkey };

type Names = Record<Platform, string>;

const same = (name: string): Names => ({ darwin: name, win32: name, linux: name });

const MODIFIER_LABELS: Record<string, Names> = {
  CommandOrControl: { darwin: 'Cmd', win32: 'Ctrl', linux: 'Ctrl' },
  Command: same('Cmd'),
  Control: same('Ctrl'),
  Alt: { darwin: 'Option', win32: 'Alt', linux: 'Alt' },
  Super: { darwin: 'Cmd', win32: 'Win', linux: 'Super' },
  Meta: { darwin: 'Cmd', win32: 'Win', linux: 'Super' },
  Win: { darwin: 'Super', win32: 'Win', linux: 'Super' },
};

/** A modifier of the right-hand side is a hotkey by itself; only alone it has these names. */
const RIGHT_SIDE_LABELS: Record<string, Names> = {
  RightOption: { darwin: 'Right Option', win32: 'Right Alt', linux: 'Right Alt' },
  RightAlt: same('Right Alt'),
  RightCommand: same('Right Cmd'),
  RightCmd: same('Right Cmd'),
  RightControl: same('Right Ctrl'),
  RightCtrl: same('Right Ctrl'),
  RightShift: same('Right Shift'),
  RightSuper: { darwin: 'Right Super', win32: 'Right Win', linux: 'Right Super' },
  RightMeta: { darwin: 'Right Cmd', win32: 'Right Win', linux: 'Right Super' },
  RightWin: same('Right Win'),
};

const formatModifierPart = (part: string, platform: Platform) => MODIFIER_LABELS[part]?.[platform] ?? part;

/** A hotkey by the names that its keys have on people's keyboards. */
export function formatHotkeyLabelForPlatform(hotkey: Hotkey, platform: Platform): string {
  if (!hotkey?.trim()) return '';
  if (isGlobeLikeHotkey(hotkey)) return 'Globe/Fn';
  if (isMouseButtonHotkey(hotkey)) return `Mouse Button ${hotkey.at(-1)}`;
  const rightSide = RIGHT_SIDE_LABELS[hotkey]?.[platform];
  if (rightSide) return rightSide;
  if (!isCompoundHotkey(hotkey)) return hotkey;
  return hotkey
    .split('+')
    .map((part) => formatModifierPart(part, platform))
    .join('+');
}

/** That of the default hotkey where none is given. */
export const formatHotkeyLabel = (hotkey: Hotkey): string =>
  formatHotkeyLabelForPlatform(hotkey?.trim() ? hotkey : getDefaultHotkey(), getPlatform());

/** What windows go by until the main process has told which one this machine can have. */
export const getDefaultHotkey = () => (getPlatform() === 'darwin' ? 'GLOBE' : 'Control+Super');

export function parseHotkey(hotkey: Hotkey): { modifiers: string[]; baseKey: string } {
  const parts = (hotkey ?? '').split('+');
  return { modifiers: parts.slice(0, -1), baseKey: parts.at(-1) ?? '' };
}

export const isCompoundHotkey = (hotkey: Hotkey) => hotkey?.includes('+') ?? false;

/** Whether it reads like a hotkey; a keyboard may still lack its keys. */
export const isValidHotkeyFormat = (hotkey: Hotkey) =>
  (hotkey ?? '').split('+').every((part) => part.trim() !== '');
