import { chmodSync, closeSync, openSync, statSync } from 'node:fs';
import { DatabaseSync, type SQLTagStore } from 'node:sqlite';
import { debugLogger } from '../base/debugLogger.ts';
import { isUpToDate, updateSchema } from './schema.ts';
import { transaction } from './transaction.ts';

interface Connection {
  database: DatabaseSync;
  sql: SQLTagStore;
}

type Work<T> = (sql: SQLTagStore, database: DatabaseSync) => T;

const SQLITE_FULL = 13;
/** The first page, which holds no table yet. */
const EMPTY_DATABASE_BYTES = 4096;

/**
 * The one connection to the file, which it makes or brings up to date. Nobody else opens it, so an operation is a plain
 * call that runs to its end.
 */
export class Database {
  readonly path: string;
  #connection?: Connection;

  constructor(path: string) {
    this.path = path;
    try {
      closeSync(openSync(path, 'a', 0o600)); // what people say and write is for nobody else's eyes
      chmodSync(path, 0o600);
      const database = openUpToDate(path);
      this.#connection = { database, sql: createSql(database) };
    } catch (error) {
      debugLogger.error('Database initialization failed', { error: (error as Error).message }, 'database');
      throw error;
    }
  }

  /** Does one operation on the records. When it fails, the log says `failure`, and the caller gets the error. */
  run<T>(failure: string, work: Work<T>, scope = 'database'): T {
    try {
      if (!this.#connection) throw new Error('Database not initialized');
      return work(this.#connection.sql, this.#connection.database);
    } catch (error) {
      debugLogger.error(failure, { error: (error as Error).message }, scope);
      throw error;
    }
  }

  /** The same for an operation that changes several rows: all of them, or none. */
  transact<T>(failure: string, work: Work<T>, scope?: string): T {
    return this.run(failure, (sql, database) => transaction(database, () => work(sql, database)), scope);
  }

  /** The same two, whose failures stand under that name in the log. */
  withScope = (scope: string): Pick<Database, 'run' | 'transact'> => ({
    run: (failure, work) => this.run(failure, work, scope),
    transact: (failure, work) => this.transact(failure, work, scope),
  });

  /** From here on every operation fails. */
  close(): void {
    this.#connection?.database.close();
    this.#connection = undefined;
  }
}

/**
 * SQLite empties its journal after a statement that ran to its end, and `get` stops at the first row: with every
 * `INSERT … RETURNING` the journal would grow.
 */
function createSql(database: DatabaseSync): SQLTagStore {
  const sql = database.createTagStore();
  sql.get = (strings, ...values) => sql.all(strings, ...values)[0];
  return sql;
}

/**
 * The journal needs a second file, which a full disk refuses. As nobody else opens the database, memory can serve in
 * its place, and at least the records can be read. Where there are none yet, memory holds the new ones too: people can
 * dictate, and have been told of their disk.
 */
function openUpToDate(path: string): DatabaseSync {
  try {
    return connect(path, 'NORMAL');
  } catch {
    try {
      return connect(path, 'EXCLUSIVE');
    } catch (error) {
      const isFull = (error as { errcode?: number }).errcode === SQLITE_FULL;
      if (!isFull || statSync(path).size > EMPTY_DATABASE_BYTES) throw error;
      return connect(':memory:', 'EXCLUSIVE');
    }
  }
}

/** A damaged file stays as it is. */
function connect(path: string, lockingMode: 'NORMAL' | 'EXCLUSIVE'): DatabaseSync {
  const database = new DatabaseSync(path);
  try {
    database.exec(`PRAGMA locking_mode = ${lockingMode}`);
    if (!isUpToDate(database)) assertSound(database);
    database.exec('PRAGMA journal_mode = WAL');
    updateSchema(database);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}

/** Reads the whole file, so this is only for one that is about to be changed throughout. */
function assertSound(database: DatabaseSync): void {
  const { quick_check: verdict } = database.prepare('PRAGMA quick_check(1)').get() ?? {};
  if (verdict !== 'ok') throw new Error(`The database is damaged: ${verdict}`);
}
