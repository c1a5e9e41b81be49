import { globSync, mkdirSync, rmSync } from 'node:fs';
import { mkdtempDisposable, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, win32 } from 'node:path';
import { isProcessAlive } from './processUtils.ts';

/**
 * A folder for temporary files whose path native programs can read: on Windows the usual one holds the user's
 * name, and some fail on blanks and on letters outside ASCII.
 */
export function chooseTempFolder(
  platform = process.platform,
  env = process.env,
  usual = tmpdir(),
  create: (path: string) => void = (path) => mkdirSync(path, { recursive: true }),
): string {
  if (platform !== 'win32' || /^[!-~]+$/.test(usual)) return usual;
  const candidates = [
    win32.join(env.ProgramData || 'C:\\ProgramData', 'Vorlen', 'temp'),
    `${env.SystemDrive || 'C:'}\\Vorlen\\temp`,
  ];
  for (const folder of candidates) {
    try {
      create(folder);
      return folder;
    } catch {
      // Not ours to write in; the next one may be.
    }
  }
  return usual;
}

let chosen: string | undefined;

export const getSafeTempDir = (): string => {
  chosen ??= chooseTempFolder();
  return chosen;
};

/** A folder for one task. It bears the number of this process, by which a later one knows what was left behind. */
export const makeTempFolder = () => mkdtempDisposable(join(getSafeTempDir(), `vorlen-task-${process.pid}-`));

/** Tasks that the end of this process interrupts can't tidy up, and some hold what people said. */
process.once('exit', () => {
  const cwd = getSafeTempDir();
  for (const name of globSync(`vorlen-task-${process.pid}-*`, { cwd }))
    rmSync(join(cwd, name), { recursive: true, force: true });
});

/** Removes what killed applications left behind. */
export async function removeLeftTempFolders(): Promise<void> {
  for (const name of await readdir(getSafeTempDir()).catch(() => [])) {
    const [, pid] = /^vorlen-task-(\d+)-/.exec(name) ?? [];
    if (!pid || isProcessAlive(Number(pid))) continue;
    await rm(join(getSafeTempDir(), name), { recursive: true }).catch(() => {}); // another user's
  }
}
