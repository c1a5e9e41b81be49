import type { PageSide } from '../../bridge/channels.ts';
import { outputChannels } from '../../output/common/outputChannels.ts';
import { sidecarStatusChannels, speechChannels } from '../../speech/common/speechChannels.ts';
import { windowChannels } from '../../windows/common/windowChannels.ts';

/** Everything that pages and the main process say to each other: one line for each room's table. */
export const bridgeTable = {
  ...outputChannels,
  ...sidecarStatusChannels,
  ...speechChannels,
  ...windowChannels,
};

export type Bridge = PageSide<typeof bridgeTable> & { getPlatform(): 'darwin' | 'win32' | 'linux' };

declare global {
  /** What a page finds; see `bridge/pageScript.ts`. */
  var bridge: Bridge;
}
