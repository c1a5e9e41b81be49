import { cpSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { debugLogger } from '../../base/debugLogger.ts';

/** What pages and the drawing library write in a first run. */
const ROOM = 4_000_000;

export interface Profile {
  folder: string;
  isLasting: boolean;
}

/**
 * Where pages keep their settings. On a full disk they would not even read those that are there, so for this run
 * they get a copy in memory.
 */
export function openProfile(userData: string): Profile {
  const folder = join(userData, 'pages');
  try {
    mkdirSync(folder, { recursive: true });
    const trial = join(folder, 'trial');
    try {
      writeFileSync(trial, Buffer.alloc(ROOM));
    } finally {
      rmSync(trial, { force: true });
    }
    return { folder, isLasting: true };
  } catch (error) {
    debugLogger.error('Pages can save nothing', { error }, 'shell');
  }
  const copy = mkdtempSync(join(process.env.XDG_RUNTIME_DIR || '/dev/shm', 'vorlen-pages-'));
  process.once('exit', () => {
    try {
      rmSync(copy, { recursive: true, force: true, maxRetries: 3 });
    } catch {
      // A page's process that still writes there must not keep this one from ending.
    }
  });
  if (existsSync(folder)) cpSync(folder, copy, { recursive: true });
  return { folder: copy, isLasting: false };
}
