import { notice } from '../../bridge/channels.ts';

/** Settings that the running application follows at once. */
export const bootChannels = {
  notifyActivationModeChanged: notice<(mode: string) => void>('activation-mode-changed', 1),
  notifyStartMinimizedChanged: notice<(enabled: boolean) => void>('start-minimized-changed', 1),
};
