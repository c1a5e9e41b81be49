/*
 * Pins down how hotkey strings are sorted into those that the desktop can register and those that
 * need a key listener, and how they are rewritten for registration. The platform is passed in
 * wherever it matters, so each row holds on any machine.
 */
import { expect, test } from 'vitest';
import {
  getMacRequiredModifiers,
  hasFnOrGlobeToken,
  isModifierOnlyHotkey,
  isNativeListenerHotkey,
  isSeenByWindows,
  needsNativeListener,
  normalizeToAccelerator,
} from './hotkeyKinds.ts';

// Who hears a hotkey: the desktop (d), or only a key listener (l).
test.each([
  ['F8', 'd', 'd', 'd'],
  ['Control+K', 'd', 'd', 'd'],
  ['GLOBE', 'l', 'l', 'l'],
  ['MouseButton4', 'l', 'l', 'l'],
  ['mousebutton5', 'l', 'l', 'l'],
  ['MouseButton3', 'd', 'd', 'd'],
  ['rightoption', 'l', 'l', 'l'],
  ['RightOption+K', 'd', 'd', 'd'],
  ['Control+Super', 'l', 'l', 'l'],
  ['capslock+A', 'd', 'l', 'd'],
])('%s on macOS, Windows, Linux: %s %s %s', (hotkey, ...expected) => {
  // `RightOption+K` goes to the desktop because a right-hand modifier must be the whole string to
  // count, whereas `capslock+A` needs a listener on Windows alone.
  const platforms = ['darwin', 'win32', 'linux'] as const;
  expect(platforms.map((platform) => (isNativeListenerHotkey(hotkey, platform) ? 'l' : 'd'))).toEqual(
    expected,
  );
});

test.each([
  ['F8', false],
  ['Shift+D', true],
  ['RightAlt', true],
])('the focused window sees something of %s: %s', (hotkey, expected) => {
  expect(isSeenByWindows(hotkey, 'linux')).toBe(expected);
});

// One modifier is not enough, and parts are compared untrimmed, so the blank in `Control+ Shift`
// makes it fail.
test.each([
  ['Control+Super', true],
  ['Control', false],
  ['Shift+Fn', false],
  ['Control+ Shift', false],
  ['', false],
  [null, false],
])('%j consists of modifiers alone: %s', (hotkey, expected) => {
  expect(isModifierOnlyHotkey(hotkey)).toBe(expected);
});

// Here parts are trimmed and lowercased first, so `Shift+ FN` does match.
test.each([
  ['Fn+F5', true],
  ['Shift+ FN', true],
  ['globe', true],
  ['F5', false],
])('%s has a key that only Macs tell of: %s', (hotkey, expected) => {
  expect(hasFnOrGlobeToken(hotkey)).toBe(expected);
});

// Mode `push` needs releases as well, so even `F8` requires the listener; a Fn or Globe key is
// turned down before the mode is looked at.
test.each([
  ['F8', 'push', true],
  ['F8', 'tap', false],
  ['Control+Super', 'tap', true],
  ['RightAlt', 'tap', true],
  ['Fn+F8', 'push', false],
  ['GLOBE', 'push', false],
  [null, 'push', false],
] as const)('on Linux %s in mode %s needs the key listener: %s', (hotkey, mode, expected) => {
  expect(needsNativeListener(hotkey, mode, 'linux')).toBe(expected);
});

// `RightSuper` stays as it is, since no replacement covers it.
test.each([
  ['darwin', 'Fn+F5', 'F5'],
  ['linux', 'Fn+F5', 'Fn+F5'],
  ['darwin', 'RightCmd+RightShift+K', 'Command+Shift+K'],
  ['linux', 'Control+RightOption', 'Control+Alt'],
  ['linux', 'RightSuper', 'RightSuper'],
  ['linux', 'capslock+A', 'Capslock+A'],
] as const)('%s registers %s as %s', (platform, hotkey, accelerator) => {
  expect(normalizeToAccelerator(hotkey, platform)).toBe(accelerator);
});

// `CommandOrControl` counts as command alone.
test.each([
  ['Control+Shift+Space', ['control', 'shift']],
  ['CommandOrControl+ RightAlt', ['command', 'option']],
  ['F8', []],
])('%s needs %j held on a Mac', (hotkey, names) => {
  expect([...getMacRequiredModifiers(hotkey)]).toEqual(names);
});
