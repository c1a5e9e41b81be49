import { debugLogger } from '../base/debugLogger.ts';
import { isAllowedIpcSenderUrl } from '../base/urlPolicy.ts';
import type { PageMessage, Sender, Shell } from '../shell/contract.ts';
import type { EventRow, Handlers, Table } from './channels.ts';
import { pageScript } from './pageScript.ts';
import { type Payload, sendEvent } from './sendEvent.ts';

type Answer = (...args: unknown[]) => unknown;
interface Entry {
  kind: 'request' | 'notice';
  parameters: number;
  answer: Answer;
}

/** Brings what pages send to the handlers of the rooms, and news to the pages. */
export class IPCHandlers {
  readonly #shell: Pick<Shell, 'channels' | 'windows'>;
  readonly #entries = new Map<string, Entry>();
  #table: Table = {};

  constructor(shell: Pick<Shell, 'channels' | 'windows'>) {
    this.#shell = shell;
    shell.channels.serve((message) => this.#answer(message));
  }

  /**
   * Gives every page that loads from now on the members of a table. Each handler gets exactly the arguments of its
   * row, left-out ones as undefined, and then the sender.
   */
  register<T extends Table>(table: T, handlers: Handlers<T, Sender>): void {
    this.#table = { ...this.#table, ...table };
    this.#shell.channels.setPageScript(pageScript(this.#table));
    for (const [name, row] of Object.entries(table)) {
      if (row.kind === 'event') continue;
      if (this.#entries.has(row.channel)) throw new Error(`Two handlers for ${row.channel}`);
      const { kind, channel, parameters } = row;
      this.#entries.set(channel, {
        kind,
        parameters,
        answer: handlers[name as keyof typeof handlers] as Answer,
      });
    }
  }

  /** Tells every window, hidden ones too. */
  broadcastToWindows<P>(row: EventRow<P>, ...payload: Payload<P>): void {
    for (const window of this.#shell.windows.all()) sendEvent(window, row, ...payload);
  }

  #answer({ kind, channel, args, sender }: PageMessage): unknown {
    const refuse = (reason: string) => {
      debugLogger.warn(reason, { channel, senderUrl: sender.address }, 'security');
      if (kind === 'request') throw new Error(reason);
    };
    if (!isAllowedIpcSenderUrl(sender.address)) return refuse('Blocked IPC call from untrusted sender');
    const entry = this.#entries.get(channel);
    if (entry?.kind !== kind) return refuse('Blocked IPC call on an unknown channel');
    const declared = Array.from({ length: entry.parameters }, (_, place) => args[place]);
    return entry.answer(...declared, sender);
  }
}
