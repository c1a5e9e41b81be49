import type { UpdateInfo, UpdateProgress } from './common/updateChannels.ts';

/** How one platform updates an installation. It does nothing by itself, and installs whatever it is told. */
export interface UpdateEngine {
  /** What the feed has on a channel, newer or not. */
  check(channel: string): Promise<UpdateInfo>;
  download(update: UpdateInfo, onProgress: (progress: UpdateProgress) => void): Promise<void>;
  /** Puts what was downloaded in the place of the running version and starts it, without asking anything. */
  install(update: UpdateInfo): Promise<void>;
}
