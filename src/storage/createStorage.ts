import type { IPCHandlers } from '../bridge/ipcHandlers.ts';
import type { Shell } from '../shell/contract.ts';
import { AfterReply } from './afterReply.ts';
import { transcriptionChannels } from './common/transcriptionChannels.ts';
import { DatabaseManager } from './databaseManager.ts';
import type { StorageWorld } from './storageWorld.ts';
import { transcriptionRequests } from './transcriptionRequests.ts';

/** Keeps what was dictated, noted and asked. */
export function createStorage(shell: Shell, ipcHandlers: IPCHandlers) {
  const databaseManager = new DatabaseManager(shell.app.getFolder('userData'));
  const afterReply = new AfterReply();
  const world: StorageWorld = {
    databaseManager,
    afterReply,
    announce: (row, ...payload) =>
      afterReply.do(row.channel, () => ipcHandlers.broadcastToWindows(row, ...payload)),
  };
  return {
    databaseManager,
    channels: { ...transcriptionChannels },
    requests: { ...transcriptionRequests(world) },
    sidecars: { storage: afterReply.done },
  };
}
