/*
 * Keeps what the application knows of one page and turns calls into commands for the host. `load`
 * notes the wanted address and sends it through `reopen`, which also serves a new host and a page
 * woken from rest. The host's events come back through `hear`, which updates the flags and settles
 * the promise of the pending load. At most one such promise is open: a newer load or `close`
 * rejects it.
 */
import { EventEmitter } from 'node:events';
import { allowed } from '../allowed.ts';
import type { PageEvents, ShellPage } from '../contract.ts';
import { frames } from './frames.ts';
import type { HostConnection, HostPayload } from './hostConnection.ts';

export const PAGE_ADDRESS = 'vorlen://app/index.html';

/** WebKit's code for a load that another one, or `reload`, took the place of. */
const CANCELLED = 302;

export class GtkPage extends EventEmitter<PageEvents> implements ShellPage {
  readonly #window: number;
  readonly #host: HostConnection;
  /** What `load` was last asked for. */
  #wanted = '';
  #address = '';
  #isLoading = false;
  #isCrashed = false;
  #isResting = false;
  #load: PromiseWithResolvers<void> | undefined;

  constructor(window: number, host: HostConnection) {
    super();
    this.#window = window;
    this.#host = host;
  }

  get address() {
    return this.#address;
  }
  get isLoading() {
    return this.#isLoading;
  }
  get isCrashed() {
    return this.#isCrashed;
  }

  load(query: Record<string, string> = {}): Promise<void> {
    const search = new URLSearchParams(query).toString();
    this.#wanted = search ? `${PAGE_ADDRESS}?${search}` : PAGE_ADDRESS;
    // Just the newest promise is kept, so without this the caller of the earlier load would wait
    // forever.
    this.#load?.reject(new Error('Another load took its place'));
    this.#load = Promise.withResolvers();
    // While the page rests this sends nothing; the promise then stays open until `wake` loads the
    // new address.
    this.reopen();
    return this.#load.promise;
  }

  reload(): void {
    if (!this.#wanted) return;
    this.#isLoading = true;
    this.#isCrashed = false;
    this.#tell('reload');
  }

  rest(): void {
    this.#isResting = true;
    this.#isLoading = true; // what is sent to it now must wait
    // Waking returns to the address the host reported last, which may differ from the one `load`
    // asked for.
    this.#wanted = this.#address;
    this.#tell('rest');
  }
  /** Its window is shown. */
  wake(): void {
    if (!this.#isResting) return;
    this.#isResting = false;
    this.reopen();
  }

  async run(script: string): Promise<unknown> {
    // The result comes as JSON text. Undefined is passed on as it is, because `JSON.parse` would
    // throw on it.
    const json = await this.#host.call<string | undefined>('page.run', { window: this.#window, script });
    return json === undefined ? undefined : JSON.parse(json);
  }

  send(channel: string, ...payload: unknown[]): void {
    this.sendFrame(null, 'event', channel, payload);
  }

  hurry(): void {
    this.#tell('hurry');
    this.#host.hurry();
  }

  /** To one document (see `relay`), or with null to whichever is there. */
  sendFrame(life: string | null, ...message: unknown[]): void {
    this.#tell('send', { frame: Buffer.concat(frames.encode([life, ...message])) });
  }

  /** Loads once more what was wanted last. */
  reopen(): void {
    // A new window gets here before any `load`, with nothing wanted yet.
    if (!this.#wanted || this.#isResting) return;
    this.#isLoading = true;
    this.#isCrashed = false;
    this.#tell('load', { address: this.#wanted });
  }

  close(): void {
    this.#load?.reject(new Error('The window was closed'));
    this.#load = undefined;
  }

  /** The host's events, without their `page.`. */
  hear(event: string, payload: HostPayload): void {
    switch (event) {
      case 'address':
        this.#address = payload.address;
        return;
      case 'started':
        this.#isLoading = true;
        return;
      case 'finished':
        // A 404 reaches this point as a finished load, but callers have to see it as a failed one.
        if (payload.status === 404)
          this.#fail({ code: 404, description: 'Not found', address: this.#address });
        else this.#finish();
        return;
      case 'failed':
        if (payload.code !== CANCELLED) this.#fail(payload as PageEvents['load-failed'][0]);
        return;
      case 'gone':
        // A resting page gives up its process on purpose, so this end is no crash.
        if (this.#isResting) return;
        // The promise of a pending load stays open here, so a `reload` that succeeds still
        // resolves it.
        this.#isLoading = false;
        this.#isCrashed = true;
        this.emit('gone', {
          reason: payload.reason === 'exceeded-memory-limit' ? 'oom' : 'crashed',
          exitCode: -1,
        });
        return;
      case 'navigating': {
        const { address, decision } = payload;
        // Listeners run during `emit`, so the verdict is there before `decide` is sent; `decision`
        // goes back unchanged to tell the host which request is meant.
        const allow = allowed((request) => this.emit('navigating', { ...request, address }));
        this.#tell('decide', { decision, allow });
        return;
      }
      case 'windowRefused':
        this.emit('window-refused', payload.address);
    }
  }

  #finish(): void {
    if (!this.#isLoading) return; // a failed load finishes too
    this.#isLoading = false;
    this.#load?.resolve();
    this.#load = undefined;
    this.emit('loaded');
  }

  #fail(failure: PageEvents['load-failed'][0]): void {
    this.#isLoading = false;
    this.#load?.reject(new Error(`${failure.description} (${failure.address})`));
    this.#load = undefined;
    this.emit('load-failed', failure);
  }

  #tell(command: string, args = {}): void {
    this.#host.tell(`page.${command}`, { window: this.#window, ...args });
  }
}
