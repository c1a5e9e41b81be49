/*
 * Searches a folder tree by exact file name or by pattern. Both searches draw on one generator
 * that reads a folder when it gets there, so the first match of `findFile` ends the walk. A folder
 * that can't be read makes the search reject.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';

const DEFAULT_DEPTH = 5;

/** Every file below a folder, sub-folders in their place in the list. Links aren't followed. */
async function* walk(folder: string, maxDepth: number): AsyncGenerator<{ name: string; path: string }> {
  if (maxDepth <= 0) return;
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) yield* walk(path, maxDepth - 1);
    else yield { name: entry.name, path };
  }
}

export async function findFile(
  folder: string,
  fileName: string,
  maxDepth = DEFAULT_DEPTH,
): Promise<string | undefined> {
  for await (const { name, path } of walk(folder, maxDepth)) if (name === fileName) return path;
  return undefined;
}

export async function findFiles(
  folder: string,
  pattern: RegExp,
  maxDepth = DEFAULT_DEPTH,
): Promise<string[]> {
  const found: string[] = [];
  // `search` ignores a pattern's `lastIndex`, so one with the `g` flag works for each name too.
  for await (const { name, path } of walk(folder, maxDepth)) if (name.search(pattern) >= 0) found.push(path);
  return found;
}
