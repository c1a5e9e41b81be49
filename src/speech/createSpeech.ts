import { debugLogger } from '../base/debugLogger.ts';
import { removeLeftTempFolders } from '../base/tempFolder.ts';
import type { IPCHandlers } from '../bridge/ipcHandlers.ts';
import type { Shell } from '../shell/contract.ts';
import type { TelemetryService } from '../telemetry/telemetryService.ts';
import { sidecarStatusChannels, speechChannels } from './common/speechChannels.ts';
import { CorvenaLocalAsrManager } from './corvenaLocalAsrManager.ts';
import { setupCorvenaSidecarIpc } from './corvenaStatusRelay.ts';
import { modelReporter } from './modelReporter.ts';
import { onnxWorkerClient } from './onnxWorkerClient.ts';
import { speechRequests } from './speechRequests.ts';

/** Turns recordings into text on this machine. */
export function createSpeech(shell: Shell, ipcHandlers: IPCHandlers, telemetry: TelemetryService) {
  onnxWorkerClient.attach(shell.app);
  const engine = new CorvenaLocalAsrManager(shell.app);
  engine.on('status', modelReporter(telemetry));
  return {
    engine,
    channels: { ...speechChannels, ...sidecarStatusChannels },
    requests: { ...speechRequests(engine, shell.dialogs), ...setupCorvenaSidecarIpc(ipcHandlers, engine) },
    start() {
      // A recording that was just being decoded when an earlier run was killed.
      void removeLeftTempFolders();
      engine.start().catch((error) => debugLogger.error('Corvena sidecar startup error', { error }));
    },
    stop() {
      engine.removeAllListeners('status'); // a page that saw it stop would start it again
    },
    sidecars: { onnx: () => onnxWorkerClient.stop(), corvena: () => engine.stop() },
  };
}
