/*
 * Opens one SQLite file in the user data folder and builds every set of records on that one
 * connection. The constructor opens it first because each set is made from it; if opening fails,
 * the error leaves the constructor and there is no manager to use. Since the sets share the
 * connection, closing it ends them all at once.
 */
import { join } from 'node:path';
import type { SecretCrypto } from '../base/secretCrypto.ts';
import { actionRecords } from './actionRecords.ts';
import { calendarRecords } from './calendarRecords.ts';
import { conversationRecords } from './conversations/conversationRecords.ts';
import { Database } from './database.ts';
import { transcriptionRecords } from './dictations/transcriptionRecords.ts';
import { folderRecords } from './folderRecords.ts';
import { googleAccountRecords } from './googleAccountRecords.ts';
import { noteRecords } from './noteRecords.ts';
import { speakerRecords } from './speakerRecords.ts';
import { syncRecords } from './syncRecords.ts';

/** All that the application keeps, by kind. An error while opening it ends the start. */
export class DatabaseManager {
  readonly #database: Database;
  readonly transcriptions;
  readonly conversations;
  readonly notes;
  readonly folders;
  readonly actions;
  readonly googleAccounts;
  readonly calendar;
  readonly speakers;
  readonly sync;

  constructor(userData: string, secretCrypto: SecretCrypto, env = process.env) {
    // Exactly 'development' picks the other file. Unset, 'test' or 'production' all lead to
    // transcriptions.db, so both kinds of run can share a folder without mixing their records.
    const name = env.NODE_ENV === 'development' ? 'transcriptions-dev.db' : 'transcriptions.db';
    this.#database = new Database(join(userData, name));
    this.transcriptions = transcriptionRecords(this.#database);
    this.conversations = conversationRecords(this.#database);
    this.notes = noteRecords(this.#database);
    this.folders = folderRecords(this.#database);
    this.actions = actionRecords(this.#database);
    // The one set that also takes the crypto; the others need only the connection.
    this.googleAccounts = googleAccountRecords(this.#database, secretCrypto);
    this.calendar = calendarRecords(this.#database);
    this.speakers = speakerRecords(this.#database);
    this.sync = syncRecords(this.#database);
  }

  get path(): string {
    return this.#database.path;
  }

  /** For good: from here on every operation fails. */
  close(): void {
    this.#database.close();
  }
}
