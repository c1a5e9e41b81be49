/*
 * Tests MediaPlayer in two ways: with real mpv players on a session bus of their own, and with
 * small shell scripts in place of the system's programs. The first shows what happens to the
 * players; the second is a table of what a pause and a resume answer and which programs they call
 * on each platform. The scripts and their log lie in a folder made for each test.
 */
import { spawn } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { firstLine, output } from '../../../test/desktop/programs.ts';
import { temporaryFolder } from '../../../test/temporaryFolder.ts';
import { MediaPlayer } from './mediaPlayer.ts';

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
});

/** Runs until the test is over. */
function start(command: string, args: string[], env = process.env) {
  const program = spawn(command, args, { env, stdio: ['ignore', 'pipe', 'ignore'] });
  // Also runs after a failed test, so neither the bus nor a player outlives it.
  onTestFinished(() => void program.kill('SIGKILL'));
  return program;
}

test('what plays is silent for a dictation and goes on after it, and what was paused stays so', async () => {
  const bus = start('dbus-daemon', ['--session', '--nofork', '--print-address']);
  // The bus prints its address as its first line. Passing it on keeps the players and the calls on
  // this bus, apart from the one of the desktop.
  const env = { PATH: `${process.env.PATH}`, DBUS_SESSION_BUS_ADDRESS: await firstLine(bus) };
  const play = (title: string, ...options: string[]) => {
    // The sine tone goes to a null output, so no sound device is needed; the script makes mpv
    // answer to MPRIS.
    const silent = ['--no-config', '--no-video', '--ao=null', '--script=/usr/lib/mpv-mpris/mpris.so'];
    start('mpv', [...silent, `--force-media-title=${title}`, ...options, 'av://lavfi:sine'], env);
  };
  const ask = ['--all-players', 'metadata', '--format', '{{title}} {{status}}'];
  // While no player is there yet a failing playerctl gives an empty text, so the poll simply goes
  // on. Sorted, because the players may register in either order.
  const players = async () => (await output('playerctl', ask, env).catch(() => '')).split('\n').sort();
  const atFirst = ['film Paused', 'song Playing'];
  play('song');
  play('film', '--pause');
  await expect.poll(players, { timeout: 30_000 }).toEqual(atFirst);

  const media = new MediaPlayer({ platform: 'linux', env });
  expect(await media.pauseMedia()).toBe(true);
  await expect.poll(players).toEqual(['film Paused', 'song Paused']);
  expect(await media.resumeMedia()).toBe(true);
  await expect.poll(players).toEqual(atFirst);
  // The first resume has used up what the pause left behind.
  expect(await media.resumeMedia()).toBe(false);

  // The end of a short dictation comes while its pause is still under way.
  expect(await Promise.all([media.pauseMedia(), media.resumeMedia()])).toEqual([true, true]);
  await expect.poll(players).toEqual(atFirst);

  // Every player gets the same PlayPause, so the playing and the paused one change places.
  expect(await media.toggleMedia()).toBe(true);
  await expect.poll(players).toEqual(['film Playing', 'song Paused']);
});

const paused = [true, true];
const nothing = [false, false];
/** Programs of the system and of ours, each with what it does, and then what a pause and a resume call of them. */
type Case = [string, NodeJS.Platform, Record<string, string>, answers: boolean[], calls: string[]];

// An empty script exits with 0 and prints nothing: for dbus-send that is a bus without players, so
// playerctl isn't called. The script for two Windows players accepts the resume only if the names
// come back as a PowerShell list with the curly apostrophe doubled, as PowerShell takes it for a
// quote. In the last row the pause fails first and the key is pressed twice, hence three calls.
test.each<Case>([
  ['nothing plays', 'linux', { 'dbus-send': '', playerctl: '' }, nothing, ['dbus-send']],
  [
    'no bus can be asked',
    'linux',
    { 'dbus-send': 'exit 1', playerctl: '' },
    paused,
    ['dbus-send', 'playerctl pause', 'playerctl play'],
  ],
  [
    'our helper finds a player',
    'darwin',
    { 'macos-media-remote': '', osascript: '' },
    paused,
    ['macos-media-remote --pause', 'macos-media-remote --play'],
  ],
  [
    'our helper finds none',
    'darwin',
    { 'macos-media-remote': 'echo NOT_PLAYING; exit 1', osascript: '' },
    nothing,
    ['macos-media-remote --pause'],
  ],
  ['there is no helper', 'darwin', { osascript: '' }, paused, ['osascript -e', 'osascript -e']],
  ['the key is refused', 'darwin', { osascript: 'exit 1' }, nothing, ['osascript -e']],
  [
    'two players are paused',
    'win32',
    {
      powershell: `case "$4" in *TryPause*) echo "A!B|it’s";; *"@('A!B','it’’s')"*) echo OK;; *) exit 1;; esac`,
    },
    paused,
    ['powershell -NoProfile', 'powershell -NoProfile'],
  ],
  ['no player plays', 'win32', { powershell: 'echo' }, nothing, ['powershell -NoProfile']],
  [
    'Windows is too old to tell, so the key is pressed',
    'win32',
    { powershell: 'case "$4" in *KB*) ;; *) echo GSMTC_FAIL;; esac' },
    paused,
    Array(3).fill('powershell -NoProfile'),
  ],
])('when %s', async (_, platform, programs, answers, calls) => {
  const log = join(folder, 'log');
  for (const [name, script] of Object.entries(programs)) {
    const file = join(folder, name);
    // Logs the name and the first argument before doing its part, so the log keeps the order of
    // the calls, failed ones included.
    writeFileSync(file, `#!/bin/sh\necho "${name} $1" >> ${log}\n${script}\n`, { mode: 0o755 });
  }
  const findHelper = (name: string) => (name in programs ? join(folder, name) : undefined);
  // PATH holds nothing but this folder, so a program the row doesn't name cannot start. The
  // scripts themselves need only /bin/sh and its built-in commands.
  const media = new MediaPlayer({ platform, env: { PATH: folder }, findHelper });
  // The elements are evaluated in order, so the resume begins after the pause has answered.
  expect([await media.pauseMedia(), await media.resumeMedia()]).toEqual(answers);
  // The first argument of dbus-send is --session, which is cut out to keep the rows short.
  expect(
    readFileSync(log, 'utf8')
      .trim()
      .split('\n')
      .map((line) => line.replace(' --session', '')),
  ).toEqual(calls);
});
