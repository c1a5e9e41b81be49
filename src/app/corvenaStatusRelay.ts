/*
 * Passes the speech engine's status events on to the windows as they come, and answers two
 * requests of the pages: one reads the present status, the other stops and starts the engine.
 */
import type { EventEmitter } from 'node:events';
import { debugLogger } from '../base/debugLogger.ts';
import type { IPCHandlers } from '../bridge/ipcHandlers.ts';
import type { CorvenaSidecarStatus } from '../speech/common/corvenaSidecarStatus.ts';
import { sidecarStatusChannels } from '../speech/common/speechChannels.ts';
import type { CorvenaLocalAsrManager } from '../speech/corvenaLocalAsrManager.ts';

/**
 * Narrowed to what is used here, the status event and three methods.
 */
type Engine = EventEmitter<{ status: [status: CorvenaSidecarStatus] }> &
  Pick<CorvenaLocalAsrManager, 'getStatus' | 'start' | 'stop'>;

/** Tells every window how the speech engine is, and lets them start it anew. Set it up before the engine starts. */
export function setupCorvenaSidecarIpc(ipcHandlers: IPCHandlers, engine: Engine): void {
  engine.on('status', (status) =>
    ipcHandlers.broadcastToWindows(sidecarStatusChannels.onCorvenaSidecarStatus, status),
  );
  ipcHandlers.register(sidecarStatusChannels, {
    getCorvenaSidecarStatus: () => engine.getStatus(),
    async restartCorvenaSidecar() {
      try {
        await engine.stop();
        await engine.start();
      } catch (error) {
        debugLogger.error('Corvena sidecar restart error', { error });
      }
      // A failed restart does not reject the request: the page gets the status as it is
      // afterwards. If stopping fails, starting is skipped.
      return engine.getStatus();
    },
  });
}
