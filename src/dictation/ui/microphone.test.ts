import { afterEach, expect, test, vi } from 'vitest';
import { isBuiltInMicrophone, Microphone } from './microphone.ts';

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['MacBook Pro Microphone', true],
  ['Microphone (High Definition Audio Device)', true],
  ['Built-in USB Microphone', true],
  ['USB Microphone', false],
  ['External Microphone', false],
  ['AirPods Microphone', false],
  ['Line In', false],
])('%s is built in: %s', (label, expected) => expect(isBuiltInMicrophone(label)).toBe(expected));

const device = (deviceId: string, label: string, kind = 'audioinput') => ({ deviceId, label, kind });

function plugIn(devices: object[]) {
  const getUserMedia = vi.fn(async (_: MediaStreamConstraints) => ({}));
  const enumerateDevices = vi.fn(async () => devices);
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia, enumerateDevices } });
  return { getUserMedia, enumerateDevices };
}

test.each([
  [
    'the built-in one',
    true,
    [device('out', 'Built-in speakers', 'audiooutput'), device('in', 'Internal')],
    'in',
  ],
  [
    'the default, not the selected one, when none is built in',
    true,
    [device('usb', 'USB Microphone')],
    undefined,
  ],
  ['the selected one', false, [device('in', 'Internal')], 'usb'],
])('opens %s', async (_name, preferBuiltInMic, devices, expected) => {
  plugIn(devices);
  expect(await new Microphone().choose({ preferBuiltInMic, selectedMicDeviceId: 'usb' })).toBe(expected);
});

test('a remembered microphone that no longer opens is looked for again', async () => {
  const settings = { preferBuiltInMic: true, selectedMicDeviceId: '' };
  const devices = [device('old', 'Internal')];
  const { getUserMedia, enumerateDevices } = plugIn(devices);
  const microphone = new Microphone();
  await microphone.open(await microphone.choose(settings));
  await microphone.choose(settings);
  expect(enumerateDevices).toHaveBeenCalledOnce();

  devices[0] = device('new', 'Internal');
  getUserMedia.mockRejectedValueOnce(new Error('gone'));
  await expect(microphone.open(await microphone.choose(settings))).rejects.toThrow('gone');
  expect(await microphone.choose(settings)).toBe('new');
});
