/*
 * Offers the microphones as a choice and turns a pick into the settings that the owner keeps.
 * Devices come from the override or from the shared store, which this row keeps up to date while
 * it is mounted. The saved choice is matched against them.
 */
import { useEffect } from 'react';
import { getPlatform } from '../../../base/ui/platform.ts';
import { ChoiceRow } from './ChoiceRow.tsx';
import { findMicrophone, isChosenMissing, type MicrophoneSettings, readName } from './microphones.ts';
import { followMicrophones, type MicrophoneDevice, useMicrophones } from './useMicrophones.ts';

export interface MicrophoneRowProps extends MicrophoneSettings {
  onPreferBuiltInChange: (preferred: boolean) => void;
  /** Both are empty for the system's default. */
  onDeviceSelect: (deviceId: string, label: string) => void;
  /** In place of the devices that there are. */
  devicesOverride?: MicrophoneDevice[];
}

const DEFAULT = 'default';

export function MicrophoneRow({
  onPreferBuiltInChange,
  onDeviceSelect,
  devicesOverride,
  ...chosen
}: MicrophoneRowProps) {
  const { selectedMicDeviceId, selectedMicLabel } = chosen;
  const isFixed = devicesOverride !== undefined;
  // With an override nobody asks the system for devices; otherwise the answer of followMicrophones
  // is the cleanup that stops it.
  useEffect(() => (isFixed ? undefined : followMicrophones()), [isFixed]);
  const present = useMicrophones();
  // Until the devices are known the list is empty, so a saved microphone counts as missing and
  // shows under its saved name.
  const devices = devicesOverride ?? present ?? [];
  const found = findMicrophone(devices, chosen);
  const options: [string, string][] = [
    [DEFAULT, 'Системный'],
    ...devices
      .filter(({ deviceId }) => deviceId !== DEFAULT)
      .map(({ deviceId, label }): [string, string] => [deviceId, label]),
  ];
  const isMissing = isChosenMissing(devices, chosen);
  // Dictation doesn't work without it, so it is named although it is not there.
  if (isMissing && selectedMicLabel) options.push([selectedMicDeviceId, readName(selectedMicLabel)]);

  function select(deviceId: string) {
    // While this preference holds, findMicrophone ignores the chosen id, so a pick has to end it.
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
