/*
 * Picks the events that the contract knows, queues them in a file and posts them in batches
 * together with the device id. record only adds to the queue; sending takes a call of flush or
 * shutdown.
 */
import { join } from 'node:path';
import { debugLogger } from '../base/debugLogger.ts';
import { EventQueue } from './eventQueue.ts';
import { postEvents } from './postEvents.ts';
import type { CleanProperties } from './sanitize.ts';
import { mapEvent, type TallyraEvent } from './tallyraContract.ts';

const BATCH_SIZE = 200;

interface TallyraOptions {
  address: string;
  token: string | undefined;
  deviceId: string;
  queueDir: string;
}

/** The makers' own statistics get a few of the events, and little of each. */
export class TallyraAnalytics {
  readonly #queue: EventQueue<{ ts: number } & TallyraEvent>;

  constructor({ address, token, deviceId, queueDir }: TallyraOptions) {
    // Without a token this stays undefined, and postEvents then uses its default of no extra
    // headers.
    const headers = token ? { 'X-Ingest-Token': token } : undefined;
    this.#queue = new EventQueue({
      file: join(queueDir, 'tallyra-queue.jsonl'),
      isWorthSending: ({ name }) => Boolean(name),
      batchSize: BATCH_SIZE,
      send: (events) =>
        postEvents(address, { device_id: deviceId, events }, 'Tallyra ingest failed', headers),
      onFailure: (details) => debugLogger.debug('Tallyra flush failed', details, 'telemetry'),
    });
  }

  record(name: string, properties: CleanProperties): void {
    const event = mapEvent(name, properties);
    if (!event) return;
    try {
      // The time is in seconds with a fraction, and is taken now so that waiting in the queue
      // doesn't shift it.
      this.#queue.add({ ts: Date.now() / 1000, ...event });
    } catch (error) {
      // A full disk costs this event but doesn't fail the caller.
      debugLogger.warn('Tallyra enqueue failed', { error }, 'telemetry');
    }
  }

  /**
   * Arrow functions keep their this when they are handed on as plain callbacks.
   */
  flush = () => this.#queue.flush();
  shutdown = () => this.#queue.finish();
}
