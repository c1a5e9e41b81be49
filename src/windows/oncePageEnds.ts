import type { ShellWindow } from '../shell/contract.ts';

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
    window.off('closed', end);
    window.page.off('gone', end);
    window.page.off('loaded', onLoaded);
  };
  const end = () => {
    stop();
    callback();
  };
  window.on('closed', end);
  window.page.on('gone', end);
  window.page.on('loaded', onLoaded);
  return stop;
}
