import type { SettingValues } from '../../common/settings.ts';

const builtInNames = /built-in|internal|macbook|integrated/i;
const externalNames = /bluetooth|airpods|wireless|usb|external|headset|webcam|iphone|ipad/i;

/** Whether a device's label sounds like the computer's own microphone. */
export const isBuiltInMicrophone = (label: string): boolean =>
  builtInNames.test(label) || (/microphone/i.test(label) && !externalNames.test(label));

export type MicrophoneSettings = Pick<SettingValues, 'preferBuiltInMic' | 'selectedMicDeviceId'> &
  Partial<Pick<SettingValues, 'selectedMicLabel'>>;

interface NamedDevice {
  deviceId: string;
  label: string;
}

/** WebKit takes the letters of a name for Latin-1, though they are UTF-8. What is no UTF-8 was right already. */
export function readName(label: string): string {
  const bytes = Array.from(label, (letter) => letter.codePointAt(0) ?? 0);
  if (bytes.some((byte) => byte > 255)) return label;
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(Uint8Array.from(bytes));
  } catch {
    return label;
  }
}

/** Their names may be empty. */
export async function listMicrophones(): Promise<NamedDevice[]> {
  const devices = await navigator.mediaDevices.enumerateDevices();
  return devices
    .filter(({ kind }) => kind === 'audioinput')
    .map(({ deviceId, label }) => ({ deviceId, label: readName(label) }));
}

/** Names are told only to a page that has heard a microphone. */
export async function nameMicrophones(): Promise<NamedDevice[]> {
  const devices = await listMicrophones();
  if (devices.every(({ label }) => label !== '')) return devices;
  const microphone = await navigator.mediaDevices.getUserMedia({ audio: true });
  for (const track of microphone.getAudioTracks()) track.stop();
  return listMicrophones();
}

/** The device that the user wants to be heard by, if it is there. At some starts WebKit gives all of them new ids. */
export function findMicrophone<Device extends NamedDevice>(
  devices: readonly Device[],
  { preferBuiltInMic, selectedMicDeviceId, selectedMicLabel = '' }: MicrophoneSettings,
): Device | undefined {
  if (preferBuiltInMic) return devices.find(({ label }) => isBuiltInMicrophone(label));
  return (
    devices.find(({ deviceId }) => deviceId === selectedMicDeviceId) ??
    devices.find(({ label }) => label !== '' && label === readName(selectedMicLabel))
  );
}

/** Then dictation doesn't work: no other one records in its place. */
export const isChosenMissing = (devices: readonly NamedDevice[], settings: MicrophoneSettings): boolean =>
  !settings.preferBuiltInMic && settings.selectedMicDeviceId !== '' && !findMicrophone(devices, settings);
