/*
 * Carries messages between pages and the application's one listener. The scripts built here put a
 * relay and a port into a page; what the page then sends reaches `hear` as a frame, goes to the
 * listener, and the result returns to the document that asked.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import type { PageMessage, Sender, ShellChannels, ShellWindow } from '../contract.ts';
import { frames, makeFrames } from './frames.ts';
import { type GtkPage, PAGE_ADDRESS } from './gtkPage.ts';
import { type FromPage, openPort, relay } from './pagePort.ts';

export class GtkChannels implements ShellChannels {
  #listener: (message: PageMessage) => unknown = () => undefined;
  #pageScript = '() => {}';

  serve(listener: (message: PageMessage) => unknown): void {
    this.#listener = listener;
  }
  /**
   * Has to be an expression, because `scripts` inserts it as an argument; windows opened earlier
   * keep the script they got.
   */
  setPageScript(source: string): void {
    this.#pageScript = source;
  }

  /** The scripts of a page whose messages come with this key. */
  scripts(key: string): object[] {
    const origin = new URL('/', PAGE_ADDRESS).href.slice(0, -1);
    return [
      {
        source: `'use strict'; (${relay})(globalThis, (${makeFrames})(), '${origin}', '${key}');`,
        world: 'relay',
      },
      { source: `'use strict'; (${openPort})(globalThis, ${this.#pageScript});` },
    ];
  }

  async hear(window: ShellWindow & { page: GtkPage }, address: string, frame: Uint8Array): Promise<void> {
    const sender: Sender = { window, address };
    const [life, kind, id, channel, args] = frames.decode(frame) as [life: string, ...FromPage];
    // `life` goes back with the answer, so that a slow one is meant for the document that asked
    // and not for one loaded since.
    const answer = (...message: unknown[]) => window.page.sendFrame(life, ...message);
    try {
      const value = await this.#listener({ kind, channel, args, sender });
      if (kind === 'request') answer('answer', id, value);
    } catch (error) {
      const { message } = error as Error;
      if (kind === 'request') answer('failure', id, message);
      else debugLogger.error(`The notice ${channel} of a page failed`, { error }, 'shell');
    }
  }
}
