import { type PageSide, request } from '../../bridge/channels.ts';

/** Music and films of other programs. Each answers whether it did anything; none fails. */
export const mediaChannels = {
  pauseMediaPlayback: request<() => boolean>('pause-media-playback'),
  /** Only what the last pause stopped. */
  resumeMediaPlayback: request<() => boolean>('resume-media-playback'),
  toggleMediaPlayback: request<() => boolean>('toggle-media-playback'),
};

declare global {
  interface Bridge extends PageSide<typeof mediaChannels> {}
}
