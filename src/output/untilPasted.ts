import { setTimeout as pause } from 'node:timers/promises';
import type { ShellClipboard } from '../shell/contract.ts';
import { ifItAnswers } from './clipboardContent.ts';
import type { PasteTarget } from './pasteTarget.ts';

/** A page or an application can be busy for as long before it pastes. */
const LONGEST_WAIT_MS = 3000;
const LOOK_AGAIN_MS = 20;

/**
 * Fulfilled when the target has read the text, or can't be expected to any more; at once where nobody can tell. False
 * when the clipboard holds something else by then, which the user must have copied.
 */
export async function untilPasted(
  clipboard: ShellClipboard,
  text: string,
  { windowId, readings }: PasteTarget,
): Promise<boolean> {
  if (!windowId) return true;
  const end = performance.now() + LONGEST_WAIT_MS;
  const timesRead = () => clipboard.timesRead(Number(windowId));
  let times = await timesRead();
  while (times !== undefined && times < readings && performance.now() < end) {
    await pause(LOOK_AGAIN_MS);
    times = await timesRead();
  }
  return Boolean(times) || (await ifItAnswers(clipboard.readText())) === text;
}
