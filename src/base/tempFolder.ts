import { mkdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { win32 } from 'node:path';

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
