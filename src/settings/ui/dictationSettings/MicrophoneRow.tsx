import { useEffect, useState } from 'react';
import { getPlatform } from '../../../base/ui/platform.ts';
import { ChoiceRow } from './ChoiceRow.tsx';
import {
  findMicrophone,
  isBuiltInMicrophone,
  type MicrophoneSettings,
  nameMicrophones,
  readName,
} from './microphones.ts';

interface MicrophoneDevice {
  deviceId: string;
  label: string;
  isBuiltIn: boolean;
}

export interface MicrophoneRowProps extends MicrophoneSettings {
  onPreferBuiltInChange: (preferred: boolean) => void;
  /** Both are empty for the system's default. */
  onDeviceSelect: (deviceId: string, label: string) => void;
  /** In place of the devices that there are. */
  devicesOverride?: MicrophoneDevice[];
}

const DEFAULT = 'default';

export function MicrophoneRow({
  preferBuiltInMic,
  selectedMicDeviceId,
  selectedMicLabel,
  onPreferBuiltInChange,
  onDeviceSelect,
  devicesOverride,
}: MicrophoneRowProps) {
  const devices = useMicrophones(devicesOverride);
  const found = findMicrophone(devices, { preferBuiltInMic, selectedMicDeviceId, selectedMicLabel });
  const options: [string, string][] = [
    [DEFAULT, 'Системный'],
    ...devices
      .filter(({ deviceId }) => deviceId !== DEFAULT)
      .map(({ deviceId, label }): [string, string] => [deviceId, label]),
  ];
  const isMissing = !preferBuiltInMic && selectedMicDeviceId !== '' && !found;
  // Dictation doesn't work without it, so it is named although it is not there.
  if (isMissing && selectedMicLabel) options.push([selectedMicDeviceId, readName(selectedMicLabel)]);

  function select(deviceId: string) {
    onPreferBuiltInChange(false);
    if (deviceId === DEFAULT) onDeviceSelect('', '');
    else onDeviceSelect(deviceId, options.find(([id]) => id === deviceId)?.[1] ?? '');
  }

  return (
    <ChoiceRow
      title="Микрофон"
      options={options}
      value={found?.deviceId ?? ((isMissing && selectedMicDeviceId) || DEFAULT)}
      onChange={select}
      hasTooltip={getPlatform() !== 'darwin'}
    />
  );
}

/** All that there are now, also when one is plugged in or out. */
function useMicrophones(override?: MicrophoneDevice[]): MicrophoneDevice[] {
  const [found, setFound] = useState<MicrophoneDevice[]>([]);
  const isFixed = override !== undefined;
  useEffect(() => {
    const { mediaDevices } = navigator;
    if (isFixed || !mediaDevices) return;
    const watch = new AbortController();
    const { signal } = watch;
    const load = async () => {
      const devices = await loadMicrophones().catch(() => []);
      if (!signal.aborted) setFound(devices);
    };
    void load();
    mediaDevices.addEventListener('devicechange', load, { signal });
    return () => watch.abort();
  }, [isFixed]);
  return override ?? found;
}

async function loadMicrophones(): Promise<MicrophoneDevice[]> {
  return (await nameMicrophones()).map(({ deviceId, label }) => ({
    deviceId,
    label: label || `Microphone ${deviceId.slice(0, 8)}`,
    isBuiltIn: isBuiltInMicrophone(label),
  }));
}
