import { mkdirSync, openSync, rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../../base/debugLogger.ts';

/**
 * One running application for each folder. The lock is SQLite's on a small file: the system takes it back when the
 * process ends in whatever way, so it is never stale, and only one of two starts at once gets it. The socket beside
 * it only carries the news of a later start to the one that holds the lock. That one answers whether it will show
 * itself; while it is ending it won't, and the later one waits to take its place.
 */
export async function takeInstanceLock(folder: string, onSecondStart: () => boolean): Promise<boolean> {
  try {
    return await lockFolder(folder, onSecondStart);
  } catch (error) {
    // On a disk that can't be written to, two applications are better than none.
    debugLogger.warn('Later starts will not find this one', { error }, 'startup');
    return true;
  }
}

/** Longer than an end in order takes; whoever holds the lock then hangs. */
const PATIENCE_MS = 20_000;

async function lockFolder(folder: string, onSecondStart: () => boolean): Promise<boolean> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  // The path of a socket may have 107 characters at most; this one always has fewer.
  const socket = `/proc/self/fd/${openSync(folder, 'r')}/instance.socket`;
  const end = Date.now() + PATIENCE_MS;
  while (!lockFile(join(folder, 'instance.lock'))) {
    if (Date.now() > end || (await tell(socket))) return false;
    await pause(50);
  }
  rmSync(socket, { force: true });
  const server = createServer((connection) => {
    connection.on('error', () => {}).end(onSecondStart() ? 'shown' : '');
  });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(socket, resolve));
  server.unref();
  return true;
}

const held: DatabaseSync[] = [];

function lockFile(path: string): boolean {
  const lock = new DatabaseSync(path);
  try {
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE'); // without a journal it needs no room on the disk
  } catch (error) {
    lock.close();
    if ((error as { errcode?: number }).errcode === 5) return false; // busy
    throw error;
  }
  held.push(lock); // or the garbage collector would close it
  return true;
}

/** Answers false also where nobody listens: the holder may be just about to. */
function tell(socket: string): Promise<boolean> {
  return new Promise((resolve) => {
    const connection = connect(socket).setTimeout(PATIENCE_MS, () => connection.destroy());
    connection.once('data', () => resolve(true));
    connection.on('error', () => {}).once('close', () => resolve(false));
  });
}
