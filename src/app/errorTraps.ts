import { debugLogger } from '../base/debugLogger.ts';
import type { TelemetryService } from '../telemetry/telemetryService.ts';

/** A closed terminal makes every line an error; unheard, that error would be written too, and so on. */
export function ignoreClosedOutput(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
}

/** One part that fails must not end a dictation in another: the process goes on, and the log tells. */
export function installErrorTraps(): void {
  process.on('uncaughtException', (error) => debugLogger.error('Uncaught Exception:', error, 'startup'));
  process.on('unhandledRejection', (reason) => debugLogger.error('Unhandled Rejection:', reason, 'startup'));
}

export function reportUncaughtErrors(telemetry: Pick<TelemetryService, 'captureError'>): void {
  const report = (error: unknown) => {
    const { code, name } = (error ?? {}) as NodeJS.ErrnoException;
    if (code === 'EPIPE') return; // whoever read our output has gone
    void telemetry.captureError(error, 'app_start', {
      error_code: code || name || 'UNHANDLED_MAIN_PROCESS_ERROR',
    });
  };
  process.on('uncaughtException', report);
  process.on('unhandledRejection', report);
}
