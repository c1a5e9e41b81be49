/** What the boot needs of a room; the others get more of it. */
export interface Room {
  /** The next room starts when this is done, so what may take its time is left to run beside. */
  start?(): unknown;
  /** Stops what must be still before the programs beside us end. */
  stop?(): void;
  /** How to end each program that runs beside us. */
  sidecars?: Record<string, () => Promise<void>>;
}
