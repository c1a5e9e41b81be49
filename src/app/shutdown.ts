import { debugLogger } from '../base/debugLogger.ts';
import type { Shell } from '../shell/contract.ts';
import type { Managers } from './boot.ts';

/** Stops what must be still before the programs beside us end. A quit may come before the managers are made. */
export function performSyncTeardown(managers?: Managers): void {
  try {
    managers?.hotkeys.stop();
  } catch (error) {
    debugLogger.error('Teardown step failed', { error });
  }
}

/** Holds the first request to quit until everything that runs beside us has ended; a second one ends at once. */
export function holdQuit(shell: Shell, managers: () => Managers | undefined): void {
  let isShuttingDown = false;
  shell.app.on('quit-requested', async (request) => {
    if (isShuttingDown) return;
    isShuttingDown = true;
    request.cancel();
    performSyncTeardown(managers());
    await managers()?.sidecarRegistry.shutdownAll();
    shell.app.exit(0);
  });
}
