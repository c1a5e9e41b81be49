/*
 * Checks labels, the common written form, the validation rules and the comparison with other
 * slots, mostly as tables with one row for each hotkey. Where the answer depends on the system, a
 * row has one column each for macOS, Windows and Linux, in that order. Functions that take a
 * platform are called directly; those that look it up themselves get a stubbed bridge first.
 */
import type { TFunction } from 'i18next';
import { afterEach, expect, test, vi } from 'vitest';
import { stubBridge } from '../../../test/bridge.ts';
import { formatHotkeyLabel, formatHotkeyLabelForPlatform, isValidHotkeyFormat } from './hotkeys.ts';
import { isNeededToType, validateHotkeyForSlot } from './hotkeyValidation.ts';
import { getValidationMessage, normalizeHotkey, validateHotkey } from './hotkeyValidator.ts';

// Puts back globals stubbed through vi, so that no test inherits them from the one before.
afterEach(() => vi.unstubAllGlobals());

// A blank hotkey gives an empty label on all three systems, and a sided name such as RightControl
// isn't shortened.
test.each([
  ['Control+Super', 'Ctrl+Cmd', 'Ctrl+Win', 'Ctrl+Super'],
  ['CommandOrControl+Shift+K', 'Cmd+Shift+K', 'Ctrl+Shift+K', 'Ctrl+Shift+K'],
  ['RightMeta', 'Right Cmd', 'Right Win', 'Right Super'],
  ['RightControl+K', 'RightControl+K', 'RightControl+K', 'RightControl+K'],
  ['Win+K', 'Super+K', 'Win+K', 'Super+K'],
  ['Fn', 'Globe/Fn', 'Globe/Fn', 'Globe/Fn'],
  ['mousebutton5', 'Mouse Button 5', 'Mouse Button 5', 'Mouse Button 5'],
  ['F8', 'F8', 'F8', 'F8'],
  [' ', '', '', ''],
])('%j reads %j on macOS, %j on Windows and %j on Linux', (hotkey, ...labels) => {
  // This order must match the label columns, since the results are compared as one array.
  const platforms = ['darwin', 'win32', 'linux'] as const;
  expect(platforms.map((platform) => formatHotkeyLabelForPlatform(hotkey, platform))).toEqual(labels);
});

// Null stands for no hotkey here. The default reads Ctrl+Win because the stub reports Windows.
test('without a hotkey the label is that of the default', () => {
  stubBridge({ getPlatform: () => 'win32' });
  expect(formatHotkeyLabel(null)).toBe('Ctrl+Win');
});

// An empty part makes the form invalid, whether it is at the end or holds only a blank.
test.each([
  ['Control+K', true],
  ['MouseButton5', true],
  ['Control+', false],
  ['Control+ +K', false],
  ['', false],
])('%j has the form of a hotkey: %s', (hotkey, expected) =>
  expect(isValidHotkeyFormat(hotkey)).toBe(expected),
);

// Right-hand modifiers come before the ordered ones, and the empty part in Control++K disappears.
test.each([
  ['shift + cmd + k', 'darwin', 'Command+Shift+K'],
  ['Meta+Alt+pgup', 'win32', 'Alt+Super+PageUp'],
  ['Shift+RightControl', 'win32', 'RightControl+Shift'],
  ['Control++K', 'linux', 'Control+K'],
] as const)('%j on %s is %j in the common form', (hotkey, platform, expected) =>
  expect(normalizeHotkey(hotkey, platform)).toBe(expected),
);

/**
 * Names the undefined cells of the table below, which expect no error at all.
 */
const valid = undefined;
// A cell in capitals is an error code. Any other text is a piece of the message from a refusal
// that has no code, such as the one for mouse buttons outside macOS.
test.each([
  // what the keyboard has
  ['GLOBE', valid, 'INVALID_GLOBE', 'INVALID_GLOBE'],
  ['globe', valid, 'INVALID_GLOBE', 'INVALID_GLOBE'],
  ['fn', 'LEFT_MODIFIER_ONLY', 'INVALID_GLOBE', 'INVALID_GLOBE'],
  ['mousebutton4', valid, 'macOS only', 'macOS only'],
  ['Control+MouseButton4', 'combined', 'combined', 'combined'],
  // what can be pressed
  ['  ', 'valid shortcut', 'valid shortcut', 'valid shortcut'],
  ['Control+Alt+Shift+K', 'TOO_MANY_KEYS', 'TOO_MANY_KEYS', 'TOO_MANY_KEYS'],
  ['ShiftLeft+ShiftRight', 'LEFT_RIGHT_MIX', 'LEFT_RIGHT_MIX', 'LEFT_RIGHT_MIX'],
  ['Left-Ctrl+RightControl', 'LEFT_RIGHT_MIX', 'LEFT_RIGHT_MIX', 'LEFT_RIGHT_MIX'],
  ['AltLeft+OptionRight', 'LEFT_RIGHT_MIX', 'LEFT_RIGHT_MIX', 'LEFT_RIGHT_MIX'],
  ['LeftShift+RightAlt', valid, valid, valid],
  // what nothing else needs
  ['Enter', 'NO_MODIFIER_OR_SPECIAL', 'NO_MODIFIER_OR_SPECIAL', 'NO_MODIFIER_OR_SPECIAL'],
  ['F25', 'NO_MODIFIER_OR_SPECIAL', 'NO_MODIFIER_OR_SPECIAL', 'NO_MODIFIER_OR_SPECIAL'],
  ['F13', valid, valid, valid],
  ['Escape', valid, valid, valid],
  ['Shift', 'LEFT_MODIFIER_ONLY', 'LEFT_MODIFIER_ONLY', 'LEFT_MODIFIER_ONLY'],
  ['Super', 'LEFT_MODIFIER_ONLY', 'LEFT_MODIFIER_ONLY', 'LEFT_MODIFIER_ONLY'],
  ['Right Option', valid, valid, 'LEFT_MODIFIER_ONLY'],
  ['Control+Super', valid, valid, valid],
  ['Meta+Q', 'RESERVED', 'RESERVED', valid],
  ['CommandOrControl+C', 'RESERVED', 'RESERVED', 'RESERVED'],
  ['Shift+Control+T', valid, 'RESERVED', 'RESERVED'],
  ['F5', valid, 'RESERVED', 'RESERVED'],
])('%j is judged as on macOS %j, on Windows %j, on Linux %j', (hotkey, ...expected) => {
  // Each turn takes the next cell off the front of expected, so the platforms must stay in column
  // order.
  for (const platform of ['darwin', 'win32', 'linux'] as const) {
    const { errorCode, error } = validateHotkey(hotkey, platform);
    const wanted = expected.shift();
    // RESERVED equals its own upper case and is compared as a code; 'macOS only' doesn't, so it is
    // looked for in the message.
    if (wanted && wanted === wanted.toUpperCase()) expect([platform, errorCode]).toEqual([platform, wanted]);
    else
      expect([platform, errorCode, error ?? '']).toEqual([
        platform,
        undefined,
        expect.stringContaining(wanted ?? ''),
      ]);
    // For a valid hotkey the search above was for an empty text, which every message contains.
    // Only this line proves that there was no error.
    if (!wanted) expect(error).toBeUndefined();
  }
});

// Shift alone doesn't free a key from typing, as Shift+A shows, but Control does.
test.each([
  [['Tab', 'Space', 'Backspace', 'Delete', 'Up', 'Shift+A', 'Shift+1', 'Shift+Space', 'num5'], true],
  [['F8', 'Shift+F9', 'Control+A', 'Pause', 'Home', 'Numlock', 'Control+Shift+K'], false],
])('%j are needed to type: %s', (hotkeys, expected) => {
  // Comparing the list of wrong answers with an empty one makes a failure name the hotkeys at
  // fault.
  expect(hotkeys.filter((hotkey) => isNeededToType(hotkey) !== expected)).toEqual([]);
});

// Covers spelling, order of parts and the short name Ctrl in one comparison, then the message with
// the platform's own label.
test('a hotkey is compared with others however they are written', () => {
  expect(validateHotkey('shift + control + k', 'linux', ['Ctrl+Shift+K']).errorCode).toBe('DUPLICATE');
  expect(getValidationMessage('Super+E', 'win32')).toBe('Win+E is reserved by the system');

  stubBridge({ getPlatform: () => 'linux' });
  // Returns the key and the slot, so the result shows both. The slot's name is translated with a
  // plain string as second argument, which has no slot property; the default then leaves just the
  // key.
  const translate = (key: string, { slot = '' }) => `${key} ${slot}`.trim();
  const t = translate as unknown as TFunction;
  // Both filled slots normalize to Control+Alt+K. The first in insertion order is reported, hence
  // slot.agent, and the empty one is passed over.
  const slots = { 'slot.empty': '', 'slot.agent': 'Alt+Control+K', 'slot.meeting': 'Control+Alt+K' };
  expect(validateHotkeyForSlot('Control+Alt+K', slots, t)).toBe('hotkey.errors.slotConflict slot.agent');
  expect(validateHotkeyForSlot('Control+Alt+J', slots, t)).toBeNull();
  expect(validateHotkeyForSlot('Control+C', slots, t)).toBe('Ctrl+C is reserved by the system');
});
