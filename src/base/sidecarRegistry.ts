import { debugLogger } from './debugLogger.ts';

export const SHUTDOWN_DEADLINE_MS = 8000;

type Stop = () => unknown;

/** Knows how to stop everything that runs beside the main process. */
export class SidecarRegistry {
  readonly #entries: Array<{ name: string; stop: Stop }> = [];

  register(name: string, stop: Stop): void {
    this.#entries.push({ name, stop });
  }

  /** Stops all at once and waits for them, but not for ever. Never fails. */
  async shutdownAll(): Promise<void> {
    if (this.#entries.length === 0) return;
    const stops = this.#entries.map(async ({ name, stop }) => {
      try {
        await stop();
      } catch (reason) {
        const error = reason instanceof Error ? reason.message : String(reason);
        debugLogger.error('sidecar stop failed', { name, error });
      }
    });
    let timer: NodeJS.Timeout | undefined;
    const deadline = new Promise((resolve) => {
      timer = setTimeout(resolve, SHUTDOWN_DEADLINE_MS);
    });
    await Promise.race([Promise.all(stops), deadline]);
    clearTimeout(timer);
  }
}
