/*
 * Checks desktop entries against the real desktop library: a command goes through commandLine and
 * DesktopEntry into a file, Gio launches that file, and the shell it starts writes down the
 * argument it received. A second test compares startCommand with the expected commands for three
 * environments.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/temporaryFolder.ts';
import { commandLine, DesktopEntry, startCommand } from './desktopEntry.ts';

/** As a session starts what lies in its autostart folder. */
const START = `
import sys
from gi.repository import Gio
Gio.DesktopAppInfo.new_from_filename(sys.argv[1]).launch([], None)`;

test('the desktop starts the very command that was written, and nothing once it is removed', async () => {
  const folder = temporaryFolder();
  const path = join(folder, 'autostart/vorlen.desktop');
  const heard = join(folder, 'heard');
  const entry = new DesktopEntry(path);
  expect(entry.exists()).toBe(false);

  // Quotes, a dollar sign, backticks, a backslash and a percent sign each need escaping in `Exec`;
  // spaces and é must survive as well.
  const argument = 'a "b" $HOME `c` \\d 100% é';
  const command = ['/bin/sh', '-c', `printf %s "$1" > '${heard}'`, 'sh', argument];
  await entry.write({
    'Desktop Entry': { Type: 'Application', Name: 'Vorlen', Exec: commandLine(command) },
  });
  expect(entry.exists()).toBe(true);
  execFileSync('/usr/bin/python3', ['-c', START, path]);
  // The launch doesn't wait for the shell, and the redirection creates the file before printf
  // fills it. Polling passes over both the missing and the empty file.
  await expect.poll(() => existsSync(heard) && readFileSync(heard, 'utf8')).toBe(argument);

  await entry.remove();
  expect(entry.exists()).toBe(false);
});

test.each([
  [{}, ['/usr/bin/node', '/src/main.ts']],
  [
    { NODE_COMPILE_CACHE: '/c', LOG_LEVEL: 'trace' },
    ['/usr/bin/env', 'LOG_LEVEL=error', 'NODE_COMPILE_CACHE=/c', '/usr/bin/node', '/src/main.ts'],
  ],
  [{ VORLEN_PACKAGED: '/usr/bin/vorlen' }, ['/usr/bin/vorlen']],
])('with %j it is started by %j, without what was meant for one run', (env, command) => {
  // The third argument is for one run and must vanish, as must LOG_LEVEL `trace`, which gives way
  // to `error`. A packaged path replaces the whole command.
  const argv = ['/usr/bin/node', '/src/main.ts', '--log-level=debug'];
  expect(startCommand({ env, argv })).toEqual(command);
});
