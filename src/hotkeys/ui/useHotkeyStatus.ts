import { create } from 'zustand';
import type { HotkeyStatus } from '../common/hotkeyChannels.ts';

/** Which key works, or why none does; null until it is known. */
export const useHotkeyStatus = create<HotkeyStatus | null>(() => null);

/** Fulfilled when this page knows what is known by now. */
export async function followHotkeyStatus(): Promise<void> {
  const { bridge } = globalThis;
  bridge?.onHotkeyStatus((status) => useHotkeyStatus.setState(status, true));
  useHotkeyStatus.setState((await bridge?.getHotkeyStatus()) ?? null, true);
}
