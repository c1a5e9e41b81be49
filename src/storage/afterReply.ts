import { setImmediate } from 'node:timers/promises';
import { debugLogger } from '../base/debugLogger.ts';
import { inTurn } from '../base/inTurn.ts';

/**
 * What a change brings with it: the news to the windows, the note's file, the search index. It comes after the reply to
 * whoever asked for the change, in the order of the changes, and never fails them.
 */
export class AfterReply {
  readonly #inTurn = inTurn();

  /** `what` stands in the log if it fails. Only who must answer later than that waits for it. */
  do(what: string, work: () => unknown): Promise<void> {
    return this.#inTurn(async () => {
      await setImmediate();
      await work();
    }).catch((error) => debugLogger.error(`After a change: ${what} failed`, { error }, 'database'));
  }

  /** When all that was to do until now is done. */
  done = (): Promise<void> => this.#inTurn(() => {});
}
