import { mkdirSync, openSync, readdirSync, rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../../base/debugLogger.ts';

/** What a later start wants of the application that runs. */
type Wish = 'show' | 'quit';
/** False while it is ending. */
type OnWish = (wish: Wish) => boolean;

/** Longer than an end in order takes, and than a busy application is silent. */
const PATIENCE_MS = 10_000;

/**
 * One running application for each folder. The lock is SQLite's on a small file: the system takes it back when the
 * process ends in whatever way, so it is never stale, and only one of two starts at once gets it. The socket beside
 * it, which has the process id in its name, only carries what a later start is for to the one that holds the lock. That
 * one answers that it has heard, or that it is ending, and the later one waits to take its place. One that hangs is ended.
 */
export async function takeInstanceLock(
  folder: string,
  wish: Wish,
  onWish: OnWish,
  patienceMs = PATIENCE_MS,
): Promise<boolean> {
  try {
    return await lockFolder(folder, wish, onWish, patienceMs);
  } catch (error) {
    // On a disk that can't be written to, two applications are better than none.
    debugLogger.warn('Later starts will not find this one', { error }, 'startup');
    return true;
  }
}

async function lockFolder(folder: string, wish: Wish, onWish: OnWish, patienceMs: number): Promise<boolean> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  // The path of a socket may have 107 characters at most; this one always has fewer.
  const shortFolder = `/proc/self/fd/${openSync(folder, 'r')}`;
  const sockets = () => readdirSync(folder).filter((name) => name.endsWith('.instance'));
  let end = Date.now() + patienceMs;
  while (!lockFile(join(folder, 'instance.lock'))) {
    const [socket = ''] = sockets();
    const answer = await tell(`${shortFolder}/${socket}`, wish, patienceMs);
    // One that nobody hears of may run on another computer, which shares this folder.
    if (answer === 'heard' || (!answer && Date.now() > end)) return false;
    if (answer === 'hangs' || Date.now() > end) {
      endProcess(Number.parseInt(socket, 10));
      end = Date.now() + patienceMs;
    }
    await pause(50);
  }
  for (const left of sockets()) rmSync(join(folder, left));
  const server = createServer((connection) => {
    connection.on('error', () => {});
    connection.once('data', (wish) => connection.end(onWish(`${wish}` as Wish) ? 'heard' : 'ending'));
  });
  const name = `${process.pid}.instance`;
  await new Promise<void>((resolve, reject) =>
    server.once('error', reject).listen(`${shortFolder}/${name}`, resolve),
  );
  server.unref();
  process.once('exit', () => rmSync(join(folder, name), { force: true }));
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

function endProcess(pid: number): void {
  debugLogger.warn('The application that runs already hangs, and is ended', { pid }, 'startup');
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // It has just ended.
  }
}

/** Gives nothing where nobody listens: the holder may be just about to. */
function tell(socket: string, wish: Wish, patienceMs: number): Promise<string> {
  return new Promise((resolve) => {
    const connection = connect(socket).setTimeout(patienceMs, () => resolve('hangs'));
    connection.write(wish);
    connection.once('data', (answer) => resolve(`${answer}`));
    connection.on('error', () => {}).once('close', () => resolve(''));
  });
}
