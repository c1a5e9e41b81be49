/*
 * Checks the small rules behind updating, mostly as tables of input and expected answer: how
 * versions compare, whether updates are on, which feed channel comes first, what a manifest must
 * hold and when Windows has to be restarted. Commands, file access and the clock are passed in, so
 * those answers don't depend on the machine.
 */
import { expect, test } from 'vitest';
import { compareVersions } from '../base/compareVersions.ts';
import { feedChannels } from './feedChannels.ts';
import { archiveFor } from './folderUpdates.ts';
import { getWindowsInstallRebootState } from './installReboot.ts';
import { readManifest } from './manifest.ts';
import { areUpdatesEnabled } from './updateManager.ts';

// Parts are compared as numbers, so 10 beats 9. A part left out equals zero, a suffix is ignored,
// and an x against 3 decides nothing.
test.each([
  ['1.10.0', '1.9.9', 1],
  ['1.2.3', '1.2.4', -1],
  ['1.2', '1.2.0', 0],
  ['1.2.3-beta.1', '1.2.3', 0],
  ['1.2.x', '1.2.3', 0],
  ['2.x', '1.2.3', 1],
])('%s against %s is %i', (one, other, order) => {
  expect(compareVersions(one, other)).toBe(order);
});

test.each([
  [{}, true, true],
  [{}, false, false],
  [{ VORLEN_ENV: 'development' }, true, false],
  [{ QUASTEL_DISABLE_AUTO_UPDATES: ' On ' }, true, false],
  [{ QUASTEL_FORCE_UPDATE_CHECKS: 'yes', QUASTEL_DISABLE_AUTO_UPDATES: '1' }, false, true],
])('with %j, packaged %s, updates are enabled: %s', (env, isPackaged, enabled) => {
  expect(areUpdatesEnabled(env, isPackaged)).toBe(enabled);
});

const translated = async () => ({ success: true as const, output: '1\n' });
const unknownKey = async () => {
  throw new Error('unknown oid');
};
// For x64 on darwin the output 1 puts the arm64 feed first, and a query that fails puts the x64
// feed first.
test.each([
  ['linux', 'arm64', unknownKey, ['latest']],
  ['darwin', 'arm64', unknownKey, ['latest-arm64', 'latest']],
  ['darwin', 'x64', translated, ['latest-arm64', 'latest']],
  ['darwin', 'x64', unknownKey, ['latest-x64', 'latest']],
] as const)('%s on %s asks for its own channel first', async (platform, arch, run, channels) => {
  expect(await feedChannels(platform, arch, run)).toEqual(channels);
});

test('a manifest names a version and what to download for each kind of machine', () => {
  const update = readManifest(`
version: 1.2.0
files:
  - url: vorlen-1.2.0-linux-arm64.tar.gz
    sha512: bbb=
  - url: vorlen-1.2.0-linux-x64.tar.gz
releaseDate: '2027-01-01T00:00:00.000Z'
`);
  expect(update).toMatchObject({ version: '1.2.0', releaseDate: '2027-01-01T00:00:00.000Z' });
  expect(archiveFor(update, 'arm64').sha512).toBe('bbb=');
  // The x64 entry has no `sha512`, and an archive without one must be refused.
  expect(() => archiveFor(update, 'x64')).toThrow('digest');
});

// Empty text parses to null and the HTML to a plain string, so neither has a version. The other
// two break the pattern, one with its leading dot and one with its slashes.
test.each(['', 'version: ../../1.2.0', 'version: 1/../../2', '<html>Log in</html>'])(
  '%j is no manifest',
  (text) => {
    expect(() => readManifest(text)).toThrow('names no version');
  },
);

const HOUR = 3600;
/** The system has run for one hour when the clock shows two. */
const booted = { platform: 'win32', isPackaged: true, nowMs: 2 * HOUR * 1000, uptimeSeconds: HOUR } as const;
const refuse = () => {
  throw new Error('EPERM');
};
/**
 * Removing the marker fails by default, so the expected answers must hold even when it stays
 * behind.
 */
const marker = (seconds: number | undefined, rmSync: () => void = refuse) =>
  ({ statSync: () => (seconds === undefined ? undefined : { mtimeMs: seconds * 1000 }), rmSync }) as never;

// Windows started at 2 hours minus 1 hour, which is second 3600. Markers from seconds 3601 and
// 3600 count as set since then, and one from second 3599 as older.
test.each([
  ['no installation', marker(undefined), false, undefined],
  ['one since the start of Windows', marker(HOUR + 1), true, 'installed-this-boot'],
  ['one in the moment of the start', marker(HOUR), true, 'installed-this-boot'],
  ['one before it', marker(HOUR - 1), false, 'restarted'],
  ['a marker that nobody may read', { statSync: refuse } as never, true, 'marker-unreadable'],
])('after %s Windows must be restarted: %o', (_, fileSystem, required, reason) => {
  const state = getWindowsInstallRebootState({ ...booted, fileSystem });
  expect([state.required, state.reason]).toEqual([required, reason]);
  for (const elsewhere of [{ platform: 'linux' }, { isPackaged: false }] as const)
    expect(getWindowsInstallRebootState({ ...booted, fileSystem, ...elsewhere }).required).toBe(false);
});
