import type { SettingValues } from '../../common/settings.ts';

const builtInNames = /built-in|internal|macbook|integrated/i;
const externalNames = /bluetooth|airpods|wireless|usb|external|headset|webcam|iphone|ipad/i;

/** Whether a device's label sounds like the computer's own microphone. */
export const isBuiltInMicrophone = (label: string): boolean =>
  builtInNames.test(label) || (/microphone/i.test(label) && !externalNames.test(label));

export type MicrophoneSettings = Pick<SettingValues, 'preferBuiltInMic' | 'selectedMicDeviceId'> &
  Partial<Pick<SettingValues, 'selectedMicLabel'>>;

export const listMicrophones = async (): Promise<MediaDeviceInfo[]> =>
  (await navigator.mediaDevices.enumerateDevices()).filter(({ kind }) => kind === 'audioinput');

/** The device that the user wants to be heard by, if it is there. At some starts WebKit gives all of them new ids. */
export function findMicrophone<Device extends { deviceId: string; label: string }>(
  devices: readonly Device[],
  { preferBuiltInMic, selectedMicDeviceId, selectedMicLabel }: MicrophoneSettings,
): Device | undefined {
  if (preferBuiltInMic) return devices.find(({ label }) => isBuiltInMicrophone(label));
  return (
    devices.find(({ deviceId }) => deviceId === selectedMicDeviceId) ??
    devices.find(({ label }) => label !== '' && label === selectedMicLabel)
  );
}
