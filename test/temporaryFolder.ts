import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';

/** For whatever a test writes. */
export const temporaryFolder = (): string => mkdtempSync(path.join(tmpdir(), 'vorlen-'));

/** All that tests leave in the folder for temporary files goes when the last one has ended. */
export default function setup() {
  const folder = mkdtempSync(path.join(tmpdir(), 'vorlen-tests-'));
  process.env.TMPDIR = folder;
  return () => rmSync(folder, { recursive: true, force: true });
}
