// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { stubBridge } from '../../../test/bridge.ts';
import { HotkeyInput, type HotkeyInputProps } from './HotkeyInput.tsx';
import { KeyCombination } from './keyCombination.ts';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * Where the key is left out, the code is used for it as well.
 */
type Press = [code: string, key?: string];
const CTRL: Press = ['ControlLeft'];
const SUPER: Press = ['OSLeft'];
const SHIFT: Press = ['ShiftLeft'];

// The presses of a row come one after another, and what the last one returns is compared. A Latin
// letter goes by what the layout types, so the code KeyY with 'z' is Z. 'й' is not Latin, so there
// the code KeyQ decides.
test.each<['darwin' | 'win32' | 'linux', Press[], string]>([
  ['linux', [CTRL, SUPER, ['KeyK', 'k']], 'Control+Super+K'],
  ['darwin', [['MetaLeft'], SHIFT, ['KeyK', 'K']], 'Command+Shift+K'],
  ['linux', [CTRL, ['NumpadAdd', '+']], 'Control+numadd'],
  ['linux', [['ScrollLock']], 'Scrolllock'],
  ['linux', [CTRL, ['KeyY', 'z']], 'Control+Z'], // a German keyboard
  ['linux', [CTRL, ['KeyQ', 'й']], 'Control+Q'], // a Russian one
  ['linux', [['IntlBackslash', '<']], '<'],
  ['linux', [['Fn', 'Fn']], 'Fn'],
])('on %s, the keys %j are the hotkey %s', (platform, presses, expected) => {
  const keys = new KeyCombination(platform);
  expect(presses.map(([code, key = code]) => keys.press({ code, key }, 0)).at(-1)).toBe(expected);
});

// Modifiers alone become a hotkey when let go after at least 200 ms: 199 give nothing. Their order
// in the name is fixed, so Shift before Alt is still 'Alt+Shift'. Held alone, a right-hand
// modifier counts, but the left Alt on macOS does not.
test.each<['darwin' | 'linux', string[], number, string | undefined]>([
  ['linux', ['ControlLeft', 'OSLeft'], 200, 'Control+Super'],
  ['linux', ['ControlLeft', 'OSLeft'], 199, undefined],
  ['linux', ['ShiftLeft', 'AltLeft'], 300, 'Alt+Shift'],
  ['linux', ['ControlLeft', 'AltRight'], 300, 'Control+Alt'],
  ['darwin', ['AltRight'], 300, 'RightOption'],
  ['linux', ['AltRight'], 300, 'RightAlt'],
  ['darwin', ['AltLeft'], 300, undefined],
])('on %s, %j held for %i ms are the hotkey %s', (platform, codes, duration, expected) => {
  const keys = new KeyCombination(platform);
  // They all go down at 1000, from which the duration is counted, and none makes a hotkey by being
  // pressed.
  for (const code of codes) expect(keys.press({ code, key: 'Meta' }, 1000)).toBeUndefined();
  const key = { code: codes.at(-1) ?? '', key: '' };
  expect(keys.release(key, 1000 + duration)).toBe(expected);
  // Another release, however late, must not give a hotkey a second time.
  expect(keys.release({ code: codes[0] ?? '', key: '' }, 5000)).toBeUndefined();
});

test('a modifier that stays down belongs to the next combination too', () => {
  const keys = new KeyCombination('linux');
  keys.press({ code: 'ControlLeft', key: 'Control' }, 0);
  keys.press({ code: 'ShiftLeft', key: 'Shift' }, 0);
  keys.release({ code: 'ShiftLeft', key: 'Shift' }, 100);
  // Shift went up after 100 ms, too soon to be a hotkey, and is forgotten. Control is still down,
  // so K joins it.
  expect(keys.press({ code: 'KeyK', key: 'k' }, 500)).toBe('Control+K');
});

/**
 * Renders a field that has the focus at once, which begins a capture. `listening` is what the
 * bridge answers to setHotkeyListeningMode, as a value or as a function of its arguments. `modes`
 * lists the arguments of those calls so far, in order.
 */
function open(
  platform: string,
  props: Partial<HotkeyInputProps> = {},
  listening: unknown = { success: true },
) {
  const bridge = stubBridge({ getPlatform: () => platform, setHotkeyListeningMode: listening });
  const onChange = vi.fn(async () => true);
  const view = render(<HotkeyInput value="F8" onChange={onChange} autoFocus {...props} />);
  const modes = () =>
    bridge.calls.filter(([member]) => member === 'setHotkeyListeningMode').map(([, ...args]) => args);
  return { ...view, ...bridge, onChange, modes, field: screen.getByRole('button') };
}
/**
 * Lets pending answers of the bridge and of onChange arrive, along with the rendering they cause.
 * On Linux the tests wait for this before they press keys.
 */
const settle = () => act(async () => {});

test('the main process hears of a new hotkey when the field has been left, and only of an accepted one', async () => {
  const { onChange, modes, field } = open('linux');
  await settle();
  fireEvent.keyDown(field, { code: 'F9', key: 'F9' });
  // The capture isn't over yet, as the field still waits for what onChange answers; the second
  // call follows after settle.
  expect(modes()).toEqual([[true]]);
  await settle();
  expect(onChange).toHaveBeenCalledWith('F9');
  expect(modes()).toEqual([[true], [false, 'F9']]);

  // The owner refuses F10 this once, so the main process gets null in place of a hotkey, though
  // the field is left all the same.
  onChange.mockResolvedValueOnce(false);
  act(() => field.focus());
  fireEvent.keyDown(field, { code: 'F10', key: 'F10' });
  await settle();
  expect(modes().at(-1)).toEqual([false, null]);
  expect(document.activeElement).toBe(document.body);
});

test('keys that repeat are not meant, except modifiers whose release another window got', async () => {
  const { onChange, field } = open('linux');
  await settle();
  // Enter may still be down from before the field had the focus, so its repeat is ignored. A
  // repeating Control is really held, and counts for the K that follows.
  fireEvent.keyDown(field, { code: 'Enter', key: 'Enter', repeat: true });
  fireEvent.keyDown(field, { code: 'ControlLeft', key: 'Control', repeat: true });
  fireEvent.keyDown(field, { code: 'KeyK', key: 'k' });
  expect(onChange.mock.calls).toEqual([['Control+K']]);
});

test('Tab leads on from the field, and is no hotkey', async () => {
  const { onChange, field } = open('linux');
  await settle();
  // fireEvent returns false when a handler prevented the default. True here means the browser may
  // move the focus on; with Control held, the field keeps Tab for itself.
  expect(fireEvent.keyDown(field, { code: 'Tab', key: 'Tab' })).toBe(true);
  fireEvent.keyDown(field, { code: 'ControlLeft', key: 'Control' });
  expect(fireEvent.keyDown(field, { code: 'Tab', key: 'Tab', ctrlKey: true })).toBe(false);
  expect(onChange.mock.calls).toEqual([['Control+Tab']]);
});

test('Escape, or a field that goes away, leaves the hotkey as it was', async () => {
  const onBlur = vi.fn();
  const { onChange, modes, field, unmount } = open('linux', { onBlur });
  await settle();
  fireEvent.keyDown(field, { code: 'Escape', key: 'Escape' });
  // Escape asks no owner, so the end of the capture is told without waiting.
  expect(modes()).toEqual([[true], [false, null]]);
  expect(onBlur).toHaveBeenCalledOnce();
  // Begins a second capture, so that there is one for unmount to end.
  act(() => field.focus());
  unmount();
  expect(modes().at(-1)).toEqual([false, null]);
  expect(onChange).not.toHaveBeenCalled();
});

test('a hotkey against the rules isn’t registered: the owner is told, or the field says why', async () => {
  const validate = (hotkey: string) => (hotkey === 'K' ? 'needs a modifier' : null);
  const { onChange, field } = open('linux', { validate });
  await settle();
  fireEvent.keyDown(field, { code: 'KeyK', key: 'k' });
  // Without onInvalid the field shows the reason itself and goes on capturing, so another key can
  // be tried.
  expect(screen.getByRole('alert').textContent).toBe('needs a modifier');
  expect(field.dataset.capturing).toBe('true');
  // The first field has to go, or getByRole would find two buttons in the next open.
  cleanup();

  const onInvalid = vi.fn();
  const told = open('linux', { validate, onInvalid });
  await settle();
  fireEvent.keyDown(told.field, { code: 'KeyK', key: 'k' });
  expect(onInvalid).toHaveBeenCalledWith('K', 'needs a modifier');
  // With onInvalid the owner has been told, and the capture is over.
  expect(told.field.dataset.capturing).toBeUndefined();
  expect([onChange.mock.calls, told.onChange.mock.calls]).toEqual([[], []]);
});

test('Windows hears the keys itself, and until it does no key counts', async () => {
  let answer = (_: object) => {};
  // Keeps the answer of the latest call open, so the test decides when the main process is ready.
  const listening = () => new Promise<object>((resolve) => (answer = resolve));
  const { onChange, field, listeners } = open('win32', {}, listening);
  // Comes while the field is still arming, and must not be made up for once the answer arrives.
  fireEvent.keyDown(field, { code: 'F9', key: 'F9' });
  expect(field.dataset.captureArming).toBe('true');
  await act(async () => answer({ success: true, nativeReady: true }));
  expect(onChange).not.toHaveBeenCalled();
  // The hotkey arrives as an event of the bridge, without a key event in the page.
  await act(async () => listeners.onWindowsHotkeyCaptured?.('Control+Super'));
  expect(onChange).toHaveBeenCalledWith('Control+Super');

  act(() => field.focus());
  // If listening can't begin, the field gives up the focus rather than wait for keys that nobody
  // hears.
  await act(async () => answer({ success: false, nativeReady: false }));
  expect(document.activeElement).toBe(document.body);
});

test('a late answer to an earlier capture doesn’t end the next one', async () => {
  const answers: ((answer: object) => void)[] = [];
  // Answers are kept for calls that begin a capture, so answers[0] belongs to the first one even
  // after the blur in between.
  const { field } = open('win32', {}, (enabled: boolean) =>
    enabled ? new Promise((resolve) => answers.push(resolve)) : Promise.resolve(),
  );
  act(() => field.blur());
  act(() => field.focus());
  // This failure is of the capture that the blur ended. Taken for the present one, it would make
  // the field lose its focus.
  await act(async () => answers[0]?.({ success: false }));
  expect(document.activeElement).toBe(field);
  expect(field.dataset.captureArming).toBe('true');
});

test.each([
  [undefined, 'GLOBE'],
  ['F5', 'Fn+F5'],
])('on macOS the Globe key with %s is the hotkey %s', async (code, expected) => {
  const { onChange, field, listeners } = open('darwin');
  await settle();
  // The page gets no key event for the Globe key here; its press and release come over the bridge.
  act(() => listeners.onGlobeKeyPressed?.());
  expect(field.textContent).toContain('Fn');
  if (code) fireEvent.keyDown(field, { code, key: code });
  // Alone, the key becomes GLOBE when it is let go. If F5 was pressed meanwhile, Fn+F5 has been
  // reported already, and the release must not add a second hotkey.
  await act(async () => listeners.onGlobeKeyReleased?.());
  expect(onChange.mock.calls).toEqual([[expected]]);
});
