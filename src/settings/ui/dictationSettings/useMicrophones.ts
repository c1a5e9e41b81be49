import { create } from 'zustand';
import { isBuiltInMicrophone, nameMicrophones } from './microphones.ts';

export interface MicrophoneDevice {
  deviceId: string;
  label: string;
  isBuiltIn: boolean;
}

/** All that there are now; null until they are known. */
export const useMicrophones = create<MicrophoneDevice[] | null>(() => null);

/** Also when one is plugged in or out, until the answer is called. */
export function followMicrophones(): () => void {
  const watch = new AbortController();
  const { signal } = watch;
  const load = async () => {
    const devices = await loadMicrophones().catch(() => null);
    if (!signal.aborted) useMicrophones.setState(devices, true);
  };
  void load();
  navigator.mediaDevices?.addEventListener('devicechange', load, { signal });
  return () => watch.abort();
}

async function loadMicrophones(): Promise<MicrophoneDevice[]> {
  return (await nameMicrophones()).map(({ deviceId, label }) => ({
    deviceId,
    label: label || `Microphone ${deviceId.slice(0, 8)}`,
    isBuiltIn: isBuiltInMicrophone(label),
  }));
}
