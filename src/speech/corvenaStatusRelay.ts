/*
 * Passes the speech engine's status events on to the windows and supplies the handlers they call.
 * The relay keeps no state of its own: broadcasts carry the changes, and both handlers answer with
 * what the engine reports at that moment.
 */
import type { EventEmitter } from 'node:events';
import { debugLogger } from '../base/debugLogger.ts';
import type { Handlers } from '../bridge/channels.ts';
import type { IPCHandlers } from '../bridge/ipcHandlers.ts';
import type { CorvenaSidecarStatus } from './common/corvenaSidecarStatus.ts';
import { sidecarStatusChannels } from './common/speechChannels.ts';
import type { CorvenaLocalAsrManager } from './corvenaLocalAsrManager.ts';

type Engine = EventEmitter<{ status: [status: CorvenaSidecarStatus] }> &
  Pick<CorvenaLocalAsrManager, 'getStatus' | 'start' | 'stop'>;

/** Tells every window how the speech engine is, and lets them start it anew. Set it up before the engine starts. */
export function setupCorvenaSidecarIpc(
  ipcHandlers: IPCHandlers,
  engine: Engine,
): Handlers<typeof sidecarStatusChannels> {
  engine.on('status', (status) =>
    ipcHandlers.broadcastToWindows(sidecarStatusChannels.onCorvenaSidecarStatus, status),
  );
  return {
    getCorvenaSidecarStatus: () => engine.getStatus(),
    async restartCorvenaSidecar() {
      try {
        await engine.stop();
        // Not reached if stopping fails; the catch below covers both steps.
        await engine.start();
      } catch (error) {
        debugLogger.error('Corvena sidecar restart error', { error });
      }
      // Runs after a failed restart too, so the caller gets a status such as 'error', not a
      // rejected call.
      return engine.getStatus();
    },
  };
}
