import type { EventRow } from '../bridge/channels.ts';
import type { Payload } from '../bridge/sendEvent.ts';
import type { AfterReply } from './afterReply.ts';
import type { AudioStorageManager } from './audioStorageManager.ts';
import type { DatabaseManager } from './databaseManager.ts';

/** What the requests of this room share. */
export interface StorageWorld {
  databaseManager: DatabaseManager;
  audioStorageManager: AudioStorageManager;
  afterReply: AfterReply;
  /** Tells every window, after the reply. */
  announce<P>(row: EventRow<P>, ...payload: Payload<P>): Promise<void>;
}
