/*
 * Checks the numbers that KDE gets for hotkeys, and how those made of modifiers alone are told
 * apart.
 */
import { expect, test } from 'vitest';
import { convertToQtKeyCode, isModifiersOnly } from './qtKeyCode.ts';

test.each([
  ['Control+Shift+Space', 0x06000020],
  ['F8', 0x01000037],
  ['Alt+ArrowLeft', 0x09000012],
  ['ArrowUp', 0x01000013],
  ['meta + 9', 0x10000039],
  ['Alt+`', 0x08000060],
  ['Control+Super', 0x14000000],
  ['Control+Ctrl+K', 0x0400004b],
  ['F13', null],
  ['Backquote', null],
  ['Option+K', null],
  ['RightControl', null],
  ['Control++', null],
])('KDE knows %s as %s', (hotkey, code) => {
  expect(convertToQtKeyCode(hotkey)).toBe(code);
});

test.each([
  ['Control+Super', true],
  ['Alt', true],
  ['Control+A', false],
  ['F8', false],
])('%s is made of modifiers only: %s', (hotkey, expected) => {
  // A hotkey without a number becomes 0, which counts as modifiers only, so the rows that expect
  // false would fail.
  expect(isModifiersOnly(convertToQtKeyCode(hotkey) ?? 0)).toBe(expected);
});
