import { useEffect, useState } from 'react';
import type { HotkeyStatus } from '../common/hotkeyChannels.ts';

/** The key that works, or why none does; null until it is known. */
export function useHotkeyStatus(): HotkeyStatus | null {
  const [status, setStatus] = useState<HotkeyStatus | null>(null);
  useEffect(() => {
    const { bridge } = globalThis;
    void bridge?.getHotkeyStatus().then(setStatus);
    return bridge?.onHotkeyStatus(setStatus);
  }, []);
  return status;
}
