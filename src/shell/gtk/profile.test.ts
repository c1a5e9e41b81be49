/*
 * Runs openProfile on a temporary folder that already holds settings, once with room on the disk
 * and once without.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/temporaryFolder.ts';
import { openProfile } from './profile.ts';

let userData: string;
let pages: string;
beforeEach(() => {
  userData = temporaryFolder();
  pages = join(userData, 'pages');
  mkdirSync(join(pages, 'localstorage'), { recursive: true });
  writeFileSync(join(pages, 'localstorage/app'), 'the settings');
});

test('pages keep their settings with the other data', () => {
  expect(openProfile(userData)).toEqual({ folder: pages, isLasting: true });
  expect(existsSync(join(pages, 'trial'))).toBe(false);
});

test('on a full disk they find their settings in memory', () => {
  // Linux answers every write to /dev/full with "no space left", so the trial write follows this
  // link and fails as on a full disk.
  symlinkSync('/dev/full', join(pages, 'trial'));
  const { folder, isLasting } = openProfile(userData);
  expect(isLasting).toBe(false);
  expect(folder).not.toBe(pages);
  expect(readFileSync(join(folder, 'localstorage/app'), 'utf8')).toBe('the settings');
  // Otherwise the copy would stay in memory until this process exits.
  rmSync(folder, { recursive: true });
});
