// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { stubBridge } from '../../../../test/bridge.ts';
import { DictationSettingsPanel, type DictationSettingsPanelProps } from './DictationSettingsPanel.tsx';

// Real timers and globals come back after each test, so that a fake clock doesn't hold up the next
// one.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const device = (deviceId: string, label: string, isBuiltIn = false) => ({ deviceId, label, isBuiltIn });
/**
 * The 'default' entry is there to prove that the row doesn't offer it beside its own choice for
 * the system's microphone.
 */
const devices = [
  device('default', 'Default'),
  device('in', 'Built-in Audio', true),
  device('usb', 'USB Headset'),
];

/**
 * Renders the panel on a given platform and returns a record of what its callbacks were told. The
 * bridge is stubbed first, because the panel asks for the platform as it renders. Props from a
 * test are spread last and so replace the ones set here.
 */
function open(props: Partial<DictationSettingsPanelProps> = {}, platform = 'linux') {
  stubBridge({ getPlatform: () => platform });
  const told: unknown[] = [];
  // For example, tell('device') called with 'usb' and 'USB Headset' records ['device', 'usb', 'USB
  // Headset'].
  const tell =
    (name: string) =>
    (...values: unknown[]) =>
      void told.push([name, ...values]);
  render(
    <DictationSettingsPanel
      dictationKey="F8"
      onHotkeyChange={async () => true}
      onFnConflictWarning={tell('fn')}
      validateHotkey={() => null}
      activationMode="push"
      onActivationModeChange={tell('mode')}
      preferBuiltInMic={false}
      selectedMicDeviceId=""
      onPreferBuiltInChange={tell('built-in')}
      onDeviceSelect={tell('device')}
      devicesOverride={devices}
      hideCapsule={false}
      onHideCapsuleChange={tell('hidden')}
      audioCuesEnabled
      onAudioCuesEnabledChange={tell('sounds')}
      {...props}
    />,
  );
  // Later events go on filling this same array, so a test can read it after firing them.
  return told;
}

const microphone = () => screen.getByLabelText<HTMLSelectElement>('Микрофон');
/**
 * The select is unseen, so its value alone wouldn't prove what people read; the text before it is
 * compared too.
 */
const chosen = () => [microphone().value, microphone().previousSibling?.textContent];

// Each case gives settings, then the expected id and name. With the id 'old' and the label 'USB
// Headset', the id matches nothing and the label finds 'usb'. With 'Webcam' neither matches, and
// the row keeps 'old' under its saved name.
test.each<[string, Partial<DictationSettingsPanelProps>, string, string]>([
  ['the system’s default', {}, 'default', 'Системный'],
  ['the built-in one', { preferBuiltInMic: true }, 'in', 'Built-in Audio'],
  [
    'the default where none is built in',
    { preferBuiltInMic: true, devicesOverride: [] },
    'default',
    'Системный',
  ],
  ['a chosen one', { selectedMicDeviceId: 'usb' }, 'usb', 'USB Headset'],
  [
    'one with a new id',
    { selectedMicDeviceId: 'old', selectedMicLabel: 'USB Headset' },
    'usb',
    'USB Headset',
  ],
  ['one that isn’t there', { selectedMicDeviceId: 'old', selectedMicLabel: 'Webcam' }, 'old', 'Webcam'],
])('the microphone row shows %s', (_case, settings, id, label) => {
  open(settings);
  expect(chosen()).toEqual([id, label]);
  expect(screen.queryByText('Default')).toBeNull();
});

test('choosing a microphone ends the preference for the built-in one', () => {
  const told = open({ preferBuiltInMic: true });
  fireEvent.change(microphone(), { target: { value: 'usb' } });
  fireEvent.change(microphone(), { target: { value: 'default' } });
  // Every pick tells two things in this order, and the system's default arrives as two empty
  // strings.
  expect(told).toEqual([
    ['built-in', false],
    ['device', 'usb', 'USB Headset'],
    ['built-in', false],
    ['device', '', ''],
  ]);
});

const row = () => screen.getByText('Хоткей').closest('.cell') as HTMLElement;
const shown = () => row().querySelector('.cell-end')?.textContent;

test('a refused hotkey is shown for a moment, and the row has the keyboard again', async () => {
  // The clock must be fake before the refusal, or the row's timeout would run on the real one.
  vi.useFakeTimers();
  open({ onHotkeyChange: async () => false });
  fireEvent.keyDown(row(), { key: 'Enter' });
  expect(shown()).toBe('Нажмите клавиши');
  const field = document.activeElement as HTMLElement;
  // The asynchronous act lets the promise of onHotkeyChange settle, so the refusal is on view
  // before the checks.
  await act(async () => fireEvent.keyDown(field, { code: 'F9', key: 'F9' }));
  // The prompt stays because closing waits 220 ms, while the focus has already gone back to the
  // row.
  expect([shown(), document.activeElement]).toEqual(['Нажмите клавиши', row()]);
  expect(row().querySelector('.part-refused')).toBeTruthy();
  act(() => vi.advanceTimersByTime(220));
  // The owner never passed another key, so the old one shows again.
  expect(shown()).toBe('F8');
});

test('while a hotkey is being registered, the row is no button', () => {
  open({ hotkeyDisabled: true });
  fireEvent.click(row());
  // A disabled row doesn't get the props of pressable, so it has no role and the click opens
  // nothing.
  expect([row().getAttribute('role'), shown()]).toEqual([null, 'F8']);
});

test.each([
  ['darwin', 'Fn', true],
  ['win32', 'Ctrl+Win', false],
  ['linux', 'Ctrl+Super', false],
])('on %s the default reads %s, and a switch for the Dock is there: %s', (platform, label, hasDock) => {
  // An empty key, unlike null, reads as the platform's default. The Dock callback is given on
  // every platform, so the platform alone decides about the switch.
  open({ dictationKey: '', onShowDockIconChange: () => {} }, platform);
  expect(shown()).toBe(label);
  expect(screen.queryByText('Показывать иконку в Dock') !== null).toBe(hasDock);
});
