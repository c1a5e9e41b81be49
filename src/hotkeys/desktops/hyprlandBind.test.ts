/*
 * Checks which hotkeys Hyprland can bind and how they are written there, with null for those that
 * are refused.
 */
import { expect, test } from 'vitest';
import { convertToHyprlandFormat, isValidHotkey } from './hyprlandBind.ts';

test.each([
  ['Control+Super', 'CTRL, Super_L'],
  ['Control+Ctrl+Super', 'CTRL, Super_L'],
  ['Control+Shift+Space', 'CTRL SHIFT, Space'],
  ['F8', ', F8'],
  ['Alt+Backquote', 'ALT, grave'],
  ['Cmd+pageup', 'SUPER, Page_Up'],
  ['Control', null],
  ['RightControl', null],
  ['MouseButton4', null],
  ['Capslock+A', null],
  ['F25', null],
  ['A+B', null],
  ['F8, exec, reboot', null],
  ['', null],
])('Hyprland knows "%s" as %s', (hotkey, expected) => {
  // Validity is asked first, as registration does; the converter alone would let "F25" through.
  expect(isValidHotkey(hotkey) ? convertToHyprlandFormat(hotkey) : null).toBe(expected);
});
