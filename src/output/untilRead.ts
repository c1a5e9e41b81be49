import { setTimeout as pause } from 'node:timers/promises';
import type { ShellClipboard } from '../shell/contract.ts';

const LOOK_AGAIN_MS = 20;

/**
 * Waits until a window's program has read the clipboard so many times, or the limit is over. Gives how often it has by
 * then; undefined when another program has taken the clipboard.
 */
export async function untilRead(
  clipboard: ShellClipboard,
  windowId: string,
  times: number,
  limitMs: number,
): Promise<number | undefined> {
  const end = performance.now() + limitMs;
  let read = await clipboard.timesRead(Number(windowId));
  while (read !== undefined && read < times && performance.now() < end) {
    await pause(LOOK_AGAIN_MS);
    read = await clipboard.timesRead(Number(windowId));
  }
  return read;
}
