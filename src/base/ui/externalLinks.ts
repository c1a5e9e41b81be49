/*
 * Keeps a clicked link from replacing the page: the bridge opens it, or a new browser window where
 * there is no bridge.
 */
import type { MouseEvent } from 'react';

/** Opens a link outside the application. */
export function openExternalLink(url: string): void {
  // A failed bridge call is dropped without trying `window.open`.
  if (globalThis.bridge?.openExternal) void globalThis.bridge.openExternal(url).catch(() => {});
  else window.open(url, '_blank', 'noopener,noreferrer');
}

export const createExternalLinkHandler = (url: string) => (event: Pick<MouseEvent, 'preventDefault'>) => {
  event.preventDefault();
  openExternalLink(url);
};
