/*
 * Checks how a process finds out its release channel and what follows from it: the user-data
 * folder, the environment and the application id on Windows. The environment and platform are
 * passed in, so the real ones stay untouched and both systems can be tried on any machine.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { createFakeShell } from '../shell/fake.ts';
import { prepareProcess } from './prepareProcess.ts';
import { resolveReleaseChannel } from './releaseChannel.ts';

// A channel is trimmed and put in lower case before it is compared. "beta" is none of the known
// ones, so it falls through as if unset, and being packaged decides for production.
test.each<[env: NodeJS.ProcessEnv, isPackaged: boolean, channel: string]>([
  [{ HALVORA_CHANNEL: ' Staging ' }, true, 'staging'],
  [{ HALVORA_CHANNEL: 'beta' }, true, 'production'],
  [{ VORLEN_ENV: 'development' }, true, 'development'],
  [{}, true, 'production'],
  [{}, false, 'development'],
  [{ HALVORA_CHANNEL: 'production' }, false, 'production'],
])('%j, packaged %s, is the channel %s', (env, isPackaged, channel) => {
  expect(resolveReleaseChannel(env, isPackaged)).toBe(channel);
});

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
});

test('the channel settles the user-data folder, whose settings come after the environment', () => {
  const userData = join(folder, 'Vorlen-staging');
  mkdirSync(userData);
  writeFileSync(join(folder, '.env'), 'HALVORA_CHANNEL=staging\nDICTATION_KEY=F7\n');
  // Tries to change the channel that led to this very folder; the value already set must win.
  writeFileSync(join(userData, '.env'), 'HALVORA_CHANNEL=production\nMEETING_KEY=F9\nCHAT_AGENT_KEY=F10\n');
  const env: NodeJS.ProcessEnv = { MEETING_KEY: 'F8', XDG_SESSION_TYPE: 'tty', WAYLAND_DISPLAY: 'wayland-1' };
  const shell = createFakeShell({ isPackaged: true, folders: { app: folder, appData: folder } });

  prepareProcess(shell, env, 'linux');

  expect(shell.app.getFolder('userData')).toBe(userData);
  // Whoever sets a key first keeps it: MEETING_KEY stays F8 from the environment against F9 from
  // the user's file, while F7 and F10 fill gaps. "tty" gives way because a Wayland display is
  // named.
  expect(env).toEqual({
    HALVORA_CHANNEL: 'staging',
    QUASTEL_APP_CHANNEL: 'staging',
    DICTATION_KEY: 'F7',
    MEETING_KEY: 'F8',
    CHAT_AGENT_KEY: 'F10',
    XDG_SESSION_TYPE: 'wayland',
    WAYLAND_DISPLAY: 'wayland-1',
  });
});

test.each([
  ['production', 'com.brindlelabs.halvora'],
  ['staging', 'com.brindlelabs.halvora.staging'],
])('the taskbar of Windows knows the channel %s as %s', (HALVORA_CHANNEL, id) => {
  // The first test has no win32 part and runs as Linux; here it must exist for the id to be
  // recorded.
  const shell = createFakeShell({
    folders: { app: folder, appData: folder },
    win32: { setAppId() {}, screenSources: async () => [], answerDisplayMedia() {} },
  });
  prepareProcess(shell, { HALVORA_CHANNEL }, 'win32');
  expect(shell.callsTo('win32.setAppId')).toEqual([[id]]);
});
