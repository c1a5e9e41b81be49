import type { PageSide } from '../../bridge/channels.ts';
import { hotkeyChannels } from '../../hotkeys/common/hotkeyChannels.ts';
import { outputChannels } from '../../output/common/outputChannels.ts';
import { sidecarStatusChannels, speechChannels } from '../../speech/common/speechChannels.ts';
import { appChannels } from '../../system/common/appChannels.ts';
import { permissionChannels } from '../../system/common/permissionChannels.ts';
import { recordingChannels } from '../../system/common/recordingChannels.ts';
import { windowChannels } from '../../windows/common/windowChannels.ts';
import { bootChannels } from './bootChannels.ts';

/** Everything that pages and the main process say to each other: one line for each room's table. */
export const bridgeTable = {
  ...bootChannels,
  ...hotkeyChannels,
  ...outputChannels,
  ...sidecarStatusChannels,
  ...speechChannels,
  ...appChannels,
  ...permissionChannels,
  ...recordingChannels,
  ...windowChannels,
};

export type Bridge = PageSide<typeof bridgeTable> & { getPlatform(): 'darwin' | 'win32' | 'linux' };

declare global {
  /** What a page finds; see `bridge/pageScript.ts`. */
  var bridge: Bridge;
}
