import { join } from 'node:path';
import { actionRecords } from './actionRecords.ts';
import { conversationRecords } from './conversationRecords.ts';
import { Database } from './database.ts';
import { folderRecords } from './folderRecords.ts';
import { noteRecords } from './noteRecords.ts';
import { transcriptionRecords } from './transcriptionRecords.ts';

/** All that the application keeps, by kind. An error while opening it ends the start. */
export class DatabaseManager {
  readonly #database: Database;
  readonly transcriptions;
  readonly conversations;
  readonly notes;
  readonly folders;
  readonly actions;

  constructor(userData: string, env = process.env) {
    const name = env.NODE_ENV === 'development' ? 'transcriptions-dev.db' : 'transcriptions.db';
    this.#database = new Database(join(userData, name));
    this.transcriptions = transcriptionRecords(this.#database);
    this.conversations = conversationRecords(this.#database);
    this.notes = noteRecords(this.#database);
    this.folders = folderRecords(this.#database);
    this.actions = actionRecords(this.#database);
  }

  /** For good: from here on every operation fails. */
  close(): void {
    this.#database.close();
  }
}
