/*
 * Checks the search on a small tree of empty files, with one link back into it.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { findFile, findFiles } from './findFiles.ts';

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
  // With the default depth of 5, `folder` is the first level and `d` the fifth: `deep` is still
  // found, while `deeper` in `e` is one level too far.
  for (const path of ['a/b/server', 'a/b/c/d/deep', 'a/b/c/d/e/deeper', 'a/server.so', 'z.so']) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), '');
  }
  symlinkSync(join(folder, 'a'), join(folder, 'link'));
});

test('finds files up to a depth, and follows no links', async () => {
  expect(await findFile(folder, 'server')).toBe(join(folder, 'a/b/server'));
  expect(await findFile(folder, 'deep')).toBe(join(folder, 'a/b/c/d/deep'));
  expect(await findFile(folder, 'deeper')).toBeUndefined();
  // If the link were followed, `link/server.so` would be in the list as well. Sorted, because the
  // order of a folder's entries isn't fixed.
  expect((await findFiles(folder, /\.so$/)).sort()).toEqual([
    join(folder, 'a/server.so'),
    join(folder, 'z.so'),
  ]);
  expect(await findFiles(folder, /\.so$/, 1)).toEqual([join(folder, 'z.so')]);
  await expect(findFile(join(folder, 'missing'), 'server')).rejects.toThrow();
});
