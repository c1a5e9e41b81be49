export type Platform = 'darwin' | 'win32' | 'linux';

/** The system this window runs on; outside the application the browser tells it. */
export function getPlatform(): Platform {
  const platform = globalThis.bridge?.getPlatform();
  if (platform === 'darwin' || platform === 'win32' || platform === 'linux') return platform;
  const agent = navigator.userAgent.toLowerCase();
  if (agent.includes('mac')) return 'darwin';
  if (agent.includes('win')) return 'win32';
  return agent.includes('linux') ? 'linux' : 'darwin';
}

let platform: Platform | undefined;

export function getCachedPlatform(): Platform {
  platform ??= getPlatform();
  return platform;
}
