// @vitest-environment happy-dom
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { HotkeyStatus } from '../../hotkeys/common/hotkeyChannels.ts';
import { useHotkeyStatus } from '../../hotkeys/ui/useHotkeyStatus.ts';
import { DailyDictationHeadline } from './DailyDictationHeadline.tsx';
import { useMicrophones } from './dictationSettings/useMicrophones.ts';
import { useSettingsStore } from './settingsStore.ts';

afterEach(cleanup);

/**
 * A status without a problem, so the headline gets past that check.
 */
const works = { hotkey: 'F8' };
/**
 * The chosen device 'usb' isn't in the list below, which has just 'in'.
 */
const headset = { preferBuiltInMic: false, selectedMicDeviceId: 'usb', selectedMicLabel: 'Headset' };

test.each<[string, HotkeyStatus, object, RegExp]>([
  ['to hold the key', works, { activationMode: 'push' }, /, удерживайте хоткей и говорите$/],
  ['to press it', works, { activationMode: 'tap' }, /, нажмите хоткей и начните говорить$/],
  [
    'to press a shortcut of their own',
    { hotkey: null },
    { activationMode: 'push' },
    /, нажмите хоткей и начните говорить$/,
  ],
  ['why no key works', { hotkey: 'F8', problem: 'taken' }, {}, /^Хоткеи заняты/],
  ['that their microphone is gone', works, headset, /^Микрофон недоступен$/],
])('the headline tells people %s', (_, status, settings, text) => {
  // Replaces the state instead of merging into it. Merged, the 'taken' problem of one row would
  // stay for the headset row, and the headline would speak of hotkeys instead of the microphone.
  useHotkeyStatus.setState(status, true);
  useMicrophones.setState([{ deviceId: 'in', label: 'Built-in', isBuiltIn: true }], true);
  // Merged, so the rest of the store stays. The empty microphone choice comes first, so that a
  // row's own settings win over it.
  useSettingsStore.setState({ selectedMicDeviceId: '', selectedMicLabel: '', ...settings });
  render(<DailyDictationHeadline />);
  expect(screen.getByText(text)).toBeTruthy();
});
