/*
 * Ties the telemetry service to the application: events from pages and the two events of a start
 * go through the same capture method, and the service's shutdown is handed out among the sidecars.
 */
import type { Handlers } from '../bridge/channels.ts';
import type { Shell } from '../shell/contract.ts';
import { telemetryChannels } from './common/telemetryChannels.ts';
import { TelemetryService } from './telemetryService.ts';

/** How the application is used, told to its makers where they have configured that. */
export function createTelemetry(shell: Shell, env = process.env) {
  const telemetry = new TelemetryService(shell, env);
  return {
    telemetry,
    channels: telemetryChannels,
    requests: {
      trackTelemetryEvent: (name, properties, options) => telemetry.capture(name, properties, options),
    } satisfies Handlers<typeof telemetryChannels>,
    start() {
      // Neither result is awaited, so start returns without knowing whether the events were taken.
      void telemetry.capture('first_app_opened', {}, { onceKey: 'first_app_opened_sent' });
      void telemetry.capture('app_opened', {
        is_packaged: shell.app.isPackaged,
        runtime_env: env.VORLEN_ENV,
      });
    },
    sidecars: { telemetry: () => telemetry.shutdown() },
  };
}
