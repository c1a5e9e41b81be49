import { isLoopbackHost } from '../base/common/hostPolicy.ts';

/** What comes from there will run: nobody on the way may change it. A test's own feed lies on this machine. */
export function isFeedAddress(address: string): boolean {
  const url = URL.parse(address);
  return url?.protocol === 'https:' || (url?.protocol === 'http:' && isLoopbackHost(url.hostname));
}
