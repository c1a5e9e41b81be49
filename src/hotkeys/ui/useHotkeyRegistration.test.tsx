// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { stubBridge } from '../../../test/bridge.ts';
import { type UseHotkeyRegistrationOptions, useHotkeyRegistration } from './useHotkeyRegistration.ts';

// Texts are shown by their keys.
vi.mock('react-i18next', () => ({
  // Placeholders aren't filled in either: `messages.nowUsing` comes out the same for whichever
  // hotkey is named.
  useTranslation: () => ({ t: (key: string) => key.replace('hooks.hotkeyRegistration.', '') }),
}));

// The stubbed bridge is a global, so it would otherwise reach into the next test.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * Alerts go into `told` as pairs and callbacks as bare strings, so one list also checks their
 * order. `options` come last and can replace any of the three.
 */
function open(options: UseHotkeyRegistrationOptions = {}) {
  const told: unknown[] = [];
  const { result } = renderHook(() =>
    useHotkeyRegistration({
      showAlert: ({ title, description }) => told.push([title, description]),
      onSuccess: (hotkey) => told.push(hotkey),
      onError: (message) => told.push(message),
      ...options,
    }),
  );
  // `result.current` is read at each call, so a later call uses the function of the latest render.
  const register = (hotkey: string) => act(() => result.current.registerHotkey(hotkey));
  return { result, told, register };
}

// The columns are the hotkey, the bridge's answer, the expected alert and what the callback is
// told. The last two rows fail validation, so their empty answer is never used.
test.each([
  ['F8', { success: true, message: 'Hotkey updated' }, ['titles.saved', 'messages.nowUsing'], 'F8'],
  ['F8', { success: false, message: 'taken' }, ['titles.notRegistered', 'taken'], 'taken'],
  ['F8', { success: false }, ['titles.notRegistered', 'errors.couldNotRegister'], 'errors.couldNotRegister'],
  ['F8', new Error('gone'), ['titles.error', 'gone'], 'gone'],
  [' ', {}, ['titles.invalidHotkey', 'errors.enterValidHotkey'], 'errors.enterValidHotkey'],
  ['F5', {}, ['titles.invalidHotkey', expect.any(String)], expect.stringContaining('reserved')],
])('%j answered with %o is told with its reason', async (hotkey, updateHotkey, alert, callback) => {
  const { calls } = stubBridge({ getPlatform: () => 'linux', updateHotkey });
  const { result, told, register } = open();
  // `onSuccess` is told the hotkey itself and `onError` a message, so the last column also tells
  // which outcome a row expects.
  const isRegistered = callback === hotkey;
  expect(await register(hotkey)).toBe(isRegistered);
  expect(told).toEqual([alert, callback]);
  expect(result.current.lastError).toEqual(isRegistered ? null : callback);
  // A hotkey that fails validation must not reach the bridge.
  expect(calls.length).toBe(hotkey === 'F8' ? 1 : 0);
});

test('a second hotkey is refused, without a word, while the first is being registered', async () => {
  // Replaced by the promise's own `resolve` once `registerFn` runs, which lets the test choose
  // when the first registration ends.
  let answer = (_: { success: boolean }) => {};
  const registerFn = () => new Promise<{ success: boolean }>((resolve) => (answer = resolve));
  stubBridge({ getPlatform: () => 'linux' });
  const { result, told, register } = open({ registerFn, showSuccessToast: false });
  const outcomes: boolean[] = [];
  // Not awaited, since the promise stays pending until `answer` is called; `act` still applies the
  // state that was set before the wait.
  act(() => void result.current.registerHotkey('F8').then((outcome) => outcomes.push(outcome)));
  expect(result.current.isRegistering).toBe(true);
  expect(await register('F9')).toBe(false);
  expect(told).toEqual([]);
  await act(async () => answer({ success: true }));
  expect(outcomes).toEqual([true]);
  expect(told).toEqual(['F8']);
  expect(result.current.isRegistering).toBe(false);
});
