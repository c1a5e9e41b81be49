import { isLoopbackHost } from './common/hostPolicy.ts';

/** The one page that every window loads; its query says which window it is. */
export const APP_PAGE_ADDRESS = 'vorlen://app/index.html';

const LONGEST_ADDRESS = 4096;

function parse(value: unknown): URL | null {
  if (typeof value !== 'string') return null;
  const address = value.trim();
  return address.length > LONGEST_ADDRESS ? null : URL.parse(address);
}

/** Compared whole but for query and fragment, so that a port or a user name makes it another address. */
function isAppPage(url: URL): boolean {
  const page = new URL(url);
  page.search = '';
  page.hash = '';
  return page.href === APP_PAGE_ADDRESS;
}

/** Whether the system's own programs may open it. `allowLocalHttp` is for development runs. */
export function isSafeExternalUrl(value: unknown, { allowLocalHttp = false } = {}): boolean {
  const url = parse(value);
  if (!url) return false;
  if (url.protocol === 'https:' || url.protocol === 'mailto:') return true;
  return allowLocalHttp && url.protocol === 'http:' && isLoopbackHost(url.hostname);
}

/** Whether a page at this address may call the main process. */
export function isAllowedIpcSenderUrl(value: unknown): boolean {
  const url = parse(value);
  return url !== null && isAppPage(url);
}

/** Whether a window may go there in place. */
export function isAllowedAppNavigation(value: unknown): boolean {
  const url = parse(value);
  return url !== null && (url.protocol === 'devtools:' || isAppPage(url));
}
