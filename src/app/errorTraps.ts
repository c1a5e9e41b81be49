import { debugLogger } from '../base/debugLogger.ts';

/** A closed terminal makes every line an error; unheard, that error would be written too, and so on. */
export function ignoreClosedOutput(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
}

/** One part that fails must not end a dictation in another: the process goes on, and the log tells. */
export function installErrorTraps(): void {
  process.on('uncaughtException', (error) => debugLogger.error('Uncaught Exception:', error, 'startup'));
  process.on('unhandledRejection', (reason) => debugLogger.error('Unhandled Rejection:', reason, 'startup'));
}
