/*
 * Checks which hotkey a new user gets on each platform and what is suggested in place of a refused
 * one. Platform, environment and the answer of the Mac's setting are passed in, so the results
 * don't depend on the machine that runs the tests.
 */
import { expect, test, vi } from 'vitest';
import { getEffectiveDefaultHotkey, getSuggestions } from './hotkeyDefaults.ts';
import { readAppleFnUsageType } from './macosFnUsage.ts';

test.each([
  ['linux', { XDG_SESSION_TYPE: 'x11', XDG_CURRENT_DESKTOP: 'KDE' }, 'F8'],
  ['linux', { XDG_SESSION_TYPE: 'wayland', XDG_CURRENT_DESKTOP: 'ubuntu:GNOME' }, 'F8'],
  ['linux', { XDG_SESSION_TYPE: 'wayland', XDG_CURRENT_DESKTOP: 'KDE' }, 'F8'],
  ['linux', { XDG_SESSION_TYPE: 'wayland', XDG_CURRENT_DESKTOP: 'Hyprland' }, 'Control+Super'],
  ['linux', {}, 'F8'],
  ['win32', {}, 'Control+Super'],
] as const)('on %s with %j the hotkey is %s', (platform, env, hotkey) => {
  expect(getEffectiveDefaultHotkey(platform, env)).toBe(hotkey);
});

// Output of zeros counts only with status 0: the same `0` with status 1 or null gives RightOption.
test.each([
  [{ status: 0, stdout: '0\n' }, 'GLOBE'],
  [{ status: 0, stdout: '00' }, 'GLOBE'],
  [{ status: 0, stdout: '2\n' }, 'RightOption'],
  [{ status: 0, stdout: '0x0' }, 'RightOption'],
  [{ status: 0, stdout: '' }, 'RightOption'],
  [{ status: 1, stdout: '0' }, 'RightOption'],
  [{ status: null, stdout: '0' }, 'RightOption'],
])('a Mac whose setting of the Fn key reads %j gets %s', (answer, hotkey) => {
  const run = vi.fn(() => answer);
  const readFnUsage = () => readAppleFnUsageType({ platform: 'darwin', run });
  expect(getEffectiveDefaultHotkey('darwin', {}, readFnUsage)).toBe(hotkey);
  expect(run).toHaveBeenCalledOnce();
});

// A refused hotkey is left out of its own list: `Control+Alt` leaves two of the Mac's three, while
// `F8` moves `Pause` up into third place.
test.each([
  ['F5', 'win32', ['F8', 'F9', 'F10']],
  ['F8', 'linux', ['F9', 'F10', 'Pause']],
  ['Super+K', 'linux', ['Control+Super', 'Control+Shift+K', 'Super+Shift+R']],
  ['Control+Alt', 'darwin', ['Alt+Command', 'Command+Shift+Space']],
] as const)('in place of %s on %s: %j', (refused, platform, suggestions) => {
  expect(getSuggestions(refused, platform)).toEqual(suggestions);
});
