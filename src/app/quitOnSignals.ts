import type { ShellApp } from '../shell/contract.ts';

/** A session that ends, a service manager and Ctrl+C all ask like this. */
export function quitOnSignals(app: ShellApp): void {
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => app.quit());
}
