import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { chooseTempFolder, makeTempFolder, removeLeftTempFolders } from './tempFolder.ts';

const PLAIN = 'C:\\Users\\ana\\Temp';
const CYRILLIC = 'C:\\Users\\Аня\\Temp';

// The pattern says which folders can be made. With `/^C:/` the one under `D:\Shared` fails, and
// `C:\Vorlen\temp` follows because no `SystemDrive` is given; with `/never/` both fail and the
// usual path stays.
test.each<[platform: NodeJS.Platform, usual: string, mayCreate: RegExp, chosen: string]>([
  ['win32', PLAIN, /./, PLAIN],
  ['win32', CYRILLIC, /./, 'D:\\Shared\\Vorlen\\temp'],
  ['win32', 'C:\\Users\\an a\\Temp', /^C:/, 'C:\\Vorlen\\temp'],
  ['win32', CYRILLIC, /never/, CYRILLIC],
  ['darwin', '/tmp/with blank', /./, '/tmp/with blank'],
])('%s, %s, folders like %s may be made: %s', (platform, usual, mayCreate, chosen) => {
  const create = (path: string) => {
    if (!mayCreate.test(path)) throw new Error('EPERM');
  };
  expect(chooseTempFolder(platform, { ProgramData: 'D:\\Shared' }, usual, create)).toBe(chosen);
});

test('removes what a process left that was killed, and nothing of a running one', async () => {
  await using mine = await makeTempFolder();
  // `spawnSync` returns after its process has ended, so this pid belongs to nothing that runs.
  const left = mine.path.replace(`-${process.pid}-`, `-${spawnSync('true').pid}-`);
  mkdirSync(`${left}/recording`, { recursive: true });
  await removeLeftTempFolders();
  expect([existsSync(mine.path), existsSync(left)]).toEqual([true, false]);
});
