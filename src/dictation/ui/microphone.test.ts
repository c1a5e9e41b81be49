/*
 * Checks which device `Microphone` opens, and that it leaves no other one open. A fake
 * `navigator.mediaDevices` records the requests and the tracks still running, and can hide device
 * names until something has been opened. The tests compare both lists after one or more starts
 * with the same or changed devices.
 */
import { afterEach, expect, test, vi } from 'vitest';
import {
  findMicrophone,
  isBuiltInMicrophone,
  readName,
} from '../../settings/ui/dictationSettings/microphones.ts';
import { getSettings } from '../../settings/ui/settingsStore.ts';
import { CHOSEN_IS_GONE, Microphone } from './microphone.ts';

// Each fake replaces the global `navigator`, which must not leak into the next test.
afterEach(() => vi.unstubAllGlobals());

// The word "Microphone" alone proves nothing, while "Built-in" outweighs "USB".
test.each([
  ['MacBook Pro Microphone', true],
  ['Microphone (High Definition Audio Device)', true],
  ['Built-in USB Microphone', true],
  ['USB Microphone', false],
  ['External Microphone', false],
  ['AirPods Microphone', false],
  ['Line In', false],
])('%s is built in: %s', (label, expected) => expect(isBuiltInMicrophone(label)).toBe(expected));

/**
 * The same object serves as a listed device and as the settings of its track, since both carry
 * `deviceId`.
 */
const device = (deviceId: string, label: string, kind = 'audioinput') => ({ deviceId, label, kind });
const isWanted = () => true;

/** The first device is the system's default. `opened` tells which ones were asked for, and `open` which still are. */
function plugIn(devices: ReturnType<typeof device>[], namesAreHidden = false) {
  const opened: unknown[] = [];
  const open: string[] = [];
  async function getUserMedia({ audio }: { audio: { deviceId?: { exact: string } } }) {
    const wanted = audio.deviceId?.exact;
    opened.push(wanted);
    // Without a wanted id the first device is taken; with one there is no substitute, like an
    // `exact` constraint.
    const found = devices.find(({ deviceId }) => !wanted || deviceId === wanted);
    if (!found) throw new Error('gone');
    // A successful request reveals the names, as WebKit does; a failed one has thrown before this.
    namesAreHidden = false;
    open.push(found.deviceId);
    const stop = () => open.splice(open.indexOf(found.deviceId), 1);
    return { getAudioTracks: () => [{ getSettings: () => found, stop }] };
  }
  const enumerateDevices = async () => (namesAreHidden ? [device('', '')] : devices);
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia, enumerateDevices } });
  return { opened, open };
}

const headset = device('usb', 'USB Headset');
const internal = device('in', 'Internal');
// The speakers come first in their list to prove that outputs are passed over, though their name
// says built-in.
test.each([
  ['the built-in one', true, [device('out', 'Built-in speakers', 'audiooutput'), internal], 'in'],
  ['the default, not the selected one, when none is built in', true, [headset], undefined],
  ['the selected one', false, [internal, headset], 'usb'],
])('opens %s', async (_name, preferBuiltInMic, devices, expected) => {
  const { opened } = plugIn(devices);
  await new Microphone().open({ preferBuiltInMic, selectedMicDeviceId: 'usb' }, isWanted);
  expect(opened).toEqual([expected]);
});

const settings = { preferBuiltInMic: true, selectedMicDeviceId: '' };

// The first start finds no names, opens the default headset, then sees the internal one, stops the
// headset and switches. The second start already knows the id, so it asks once: `undefined`, 'in',
// 'in'.
test('the first dictation is heard by the same microphone as the next, though names are still hidden', async () => {
  const { opened, open } = plugIn([headset, internal], true);
  const microphone = new Microphone();
  await microphone.open(settings, isWanted);
  expect(open).toEqual(['in']);
  await microphone.open(settings, isWanted);
  expect(opened).toEqual([undefined, 'in', 'in']);
});

test('a remembered microphone that no longer opens is looked for again', async () => {
  const devices = [internal];
  const { opened } = plugIn(devices);
  const microphone = new Microphone();
  await microphone.open(settings, isWanted);
  // The fake holds this same array, so the swap acts like replugging. The second start fails with
  // the old id and forgets it; the third searches and finds 'new'.
  devices[0] = device('new', 'Internal');
  await expect(microphone.open(settings, isWanted)).rejects.toThrow('gone');
  await microphone.open(settings, isWanted);
  expect(opened).toEqual(['in', 'in', 'new']);
});

// The old id fails, the default is opened to reveal the names, and the headset is found as 'usb'.
// The new id goes to the settings store, while `chosen` keeps 'old', which must not cause another
// switch.
test('a chosen microphone is found by its name when WebKit has given it another id', async () => {
  const { opened, open } = plugIn([internal, headset], true);
  const chosen = { preferBuiltInMic: false, selectedMicDeviceId: 'old', selectedMicLabel: 'USB Headset' };
  await new Microphone().open(chosen, isWanted);
  expect(opened).toEqual(['old', undefined, 'usb']);
  expect(open).toEqual(['usb']);
  expect(getSettings().selectedMicDeviceId).toBe('usb');

  const others = plugIn([internal], true);
  await expect(new Microphone().open(chosen, isWanted)).rejects.toMatchObject({ name: CHOSEN_IS_GONE });
  expect(others.open).toEqual([]);
  // With no device at all the error stays the plain one, since no other microphone could be
  // offered.
  plugIn([]);
  await expect(new Microphone().open(chosen, isWanted)).rejects.toThrow('gone');
});

/**
 * These are UTF-8 bytes read as Latin-1. "Café" must survive, because its é is no valid UTF-8 when
 * taken as a single byte.
 */
const garbled = Buffer.from('Микрофон «Ёж»').toString('latin1');
test.each([
  [garbled, 'Микрофон «Ёж»'],
  ['Микрофон', 'Микрофон'],
  ['Café', 'Café'],
  ['Webcam C270', 'Webcam C270'],
])('%j is read as %s', (label, name) => {
  expect(readName(label)).toBe(name);
  // A label saved in its garbled form must still match the device under its readable name.
  const saved = { preferBuiltInMic: false, selectedMicDeviceId: 'old', selectedMicLabel: label };
  expect(findMicrophone([{ deviceId: 'new', label: name }], saved)?.deviceId).toBe('new');
});
