import { debugLogger } from '../base/debugLogger.ts';
import type { SidecarRegistry } from '../base/sidecarRegistry.ts';
import type { Shell } from '../shell/contract.ts';
import type { Room } from './room.ts';

/** Stops what must be still before the programs beside us end. */
export function performSyncTeardown(rooms: Room[]): void {
  for (const room of rooms) {
    try {
      room.stop?.();
    } catch (error) {
      debugLogger.error('Teardown step failed', { error });
    }
  }
}

/**
 * Holds the first request to quit until everything that runs beside us has ended; a second one ends at once. It may
 * come before there is any room. Gives the same end of all others for an installer, whose own quit then passes.
 */
export function holdQuit(shell: Shell, rooms: Room[], sidecarRegistry: SidecarRegistry): () => Promise<void> {
  let isShuttingDown = false;
  const shutDown = async () => {
    isShuttingDown = true;
    performSyncTeardown(rooms);
    for (const window of shell.windows.all()) window.hide(); // what ends now may take seconds
    await sidecarRegistry.shutdownAll();
  };
  shell.app.on('quit-requested', async (request) => {
    if (isShuttingDown) return;
    request.cancel();
    await shutDown();
    shell.app.exit(0);
  });
  return shutDown;
}
