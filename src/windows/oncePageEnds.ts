import type { ShellWindow } from '../shell/contract.ts';

/** The windows whose pages hold something, by what stops the watch over them. */
const held = new Map<() => void, ShellWindow>();

/** Whether a page holds something that would end with it, such as all keys while it catches a new hotkey. */
export const holdsDesktop = (window: ShellWindow): boolean => [...held.values()].includes(window);

/**
 * What a page holds of the desktop must not outlive it. Calls back when the window is closed, its page dies or
 * makes room for another; the answer stops that.
 */
export function oncePageEnds(window: ShellWindow, callback: () => void): () => void {
  // A page may ask for something before it has quite loaded.
  let isSettled = !window.page.isLoading;
  const onLoaded = () => {
    if (isSettled) end();
    isSettled = true;
  };
  const stop = () => {
    held.delete(stop);
    window.off('closed', end);
    window.page.off('gone', end);
    window.page.off('loaded', onLoaded);
  };
  const end = () => {
    stop();
    callback();
  };
  held.set(stop, window);
  window.on('closed', end);
  window.page.on('gone', end);
  window.page.on('loaded', onLoaded);
  return stop;
}
