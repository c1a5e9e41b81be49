/*
 * Runs the listener class against small shell scripts in place of the native program, so real
 * child processes, pipes and signals are at work. listenWith writes the script, makes it
 * executable and builds `manager`, whose events land as strings in the shared `events` array that
 * the tests compare. It has to come before start, and afterEach stops whichever manager is
 * current. Where a test depends on long or exact times it fakes timers, but the child's output
 * still arrives in real time.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, closeSync, openSync, writeFileSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../../test/temporaryFolder.ts';
import { LinuxKeyManager } from './linuxKeyManager.ts';

let folder: string;
let manager: LinuxKeyManager;
let events: string[];

beforeEach(() => {
  folder = temporaryFolder();
});
// Real timers come back first, because a test that failed halfway may have left the fake ones in
// place.
afterEach(() => {
  vi.useRealTimers();
  manager.stop();
});

/** Runs a shell script in place of the listener; it gets the hotkey as `$1`. */
function listenWith(script: string) {
  const path = join(folder, 'listener');
  writeFileSync(path, `#!/bin/sh\n${script}\n`);
  chmodSync(path, 0o755);
  // The name with the processor's architecture is not found here, so the fallback to the plain
  // name is put to use too.
  manager = new LinuxKeyManager((name) => (name === 'linux-key-listener' ? path : undefined));
  events = [];
  for (const name of ['ready', 'key-down', 'key-up', 'permission-denied', 'unavailable', 'error'] as const) {
    manager.on(name, (detail?: string | boolean | Error) => {
      // An event without a detail joins to 'permission-denied ' with a space at its end, which
      // trim takes off.
      events.push([name, detail instanceof Error ? detail.message : detail].join(' ').trim());
    });
  }
}

/**
 * With `exec`, sleep takes the shell's place, so a kill hits it directly. Otherwise sleep could
 * outlive the shell and keep the pipe open, and 'close' would not come.
 */
const WAIT = 'exec sleep 100';

// KEY_HELD before READY makes 'ready' carry true. The second script cuts READY in two and ends
// lines with a carriage return, which must make no difference. The third leaves its last line
// without a newline. The fourth exits with code 0 while the key is down, so the class itself adds
// the key-up.
test.each([
  ['printf "KEY_HELD\\nREADY\\nKEY_UP\\n"', ['ready true', 'key-up F8']],
  [
    'printf "REA"; sleep 0.05; printf "DY\\r\\nKEY_DOWN\\nnonsense\\nKEY_UP\\n"',
    ['ready false', 'key-down F8', 'key-up F8'],
  ],
  ['printf "READY\\nKEY_UP"', ['ready false', 'key-up F8']],
  ['printf "READY\\nKEY_DOWN\\n"', ['ready false', 'key-down F8', 'key-up F8']],
  ['echo NO_PERMISSION', ['permission-denied']],
  ['exit 3', ['error Linux key listener exited with code 3 signal null']],
  ['kill -9 $$', ['error Linux key listener exited with code null signal SIGKILL']],
])('a listener that does `%s`', async (script, expected) => {
  listenWith(script);
  manager.start('F8');
  await vi.waitFor(() => expect(events).toEqual(expected), { timeout: 15_000 });
  await vi.waitUntil(() => !manager.serves('F8'));
});

test('what a replaced listener still says and how it ends is nobody’s concern', async () => {
  // On TERM the shell says KEY_DOWN and exits with code 4, by which time F9 has taken over. The
  // sleeps are short because a shell runs its trap only after the current command ends.
  listenWith(`trap 'echo KEY_DOWN; exit 4' TERM; echo READY; while :; do sleep 0.01; done`);
  manager.start('F8');
  await vi.waitUntil(() => manager.serves('F8'));
  manager.start('F9');
  expect(manager.serves('F8')).toBe(false);
  await vi.waitUntil(() => manager.serves('F9'));
  // Gives the replaced program time to run its trap; without the pause the check could pass before
  // the late KEY_DOWN arrives.
  await pause(150);
  expect(events).toEqual(['ready false', 'ready false']);
  expect(manager.serves('F9')).toBe(true);
});

test('a missing program is told of each time; a hotkey of another system never starts one', () => {
  listenWith(WAIT);
  // This hotkey is turned away before a binary is looked for, so not even 'unavailable' is
  // emitted.
  manager.start('Fn+F11');
  expect(events).toEqual([]);
  manager = new LinuxKeyManager(() => undefined);
  const unavailable = vi.fn();
  manager.on('unavailable', unavailable);
  manager.start('F8');
  manager.start('F8');
  expect(unavailable).toHaveBeenCalledTimes(2);
  expect(manager.isAvailable()).toBe(false);
});

test('a key may be held for a minute; one that the listener says nothing more of ends 30 seconds later', async () => {
  // setImmediate stays real, so `say` can wait for the pipe while the timeouts stand still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const pipe = join(folder, 'lines');
  execFileSync('mkfifo', [pipe]);
  listenWith(`exec cat ${pipe}`);
  manager.start('F8');
  // Opening a named pipe for writing blocks until someone reads it, so `cat` must have been
  // started before.
  const lines = openSync(pipe, 'w');
  onTestFinished(() => closeSync(lines));
  const say = async (line: string) => {
    // READY serves as a receipt: once its event is there, the line before it has been handled too.
    // The event is then taken off again, so that `events` holds just the key events.
    writeSync(lines, `${line}\nREADY\n`);
    while (!events.at(-1)?.startsWith('ready')) await new Promise(setImmediate);
    events.pop();
  };

  await say('KEY_DOWN');
  for (let seconds = 0; seconds < 60; seconds += 10) {
    vi.advanceTimersByTime(10_000);
    await say('KEY_HELD');
  }
  // The last line restarted the 30,000 ms, so nothing happens after 29,999 and the key-up comes
  // with the next one.
  vi.advanceTimersByTime(29_999);
  expect(events).toEqual(['key-down F8']);
  vi.advanceTimersByTime(1);
  expect(events).toEqual(['key-down F8', 'key-up F8']);
});

test('a desktop that tells of a held key again and again doesn’t make the listener fail', async () => {
  listenWith(`echo READY; echo KEY_DOWN; ${WAIT}`);
  manager.start('F8');
  await vi.waitUntil(() => events.length === 2);
  vi.useFakeTimers({ toFake: ['setTimeout', 'performance'] });
  // The gaps are 500 ms and then 40 ms, under the 1000 ms that mark a repeat. The first call uses
  // up the KEY_DOWN that was told; if the second counted as a new press, it would find nothing
  // told and kill the listener.
  for (let repeat = 0; repeat < 50; repeat++) {
    manager.expectPress();
    vi.advanceTimersByTime(repeat ? 40 : 500);
  }
  vi.useRealTimers();
  expect(manager.serves('F8')).toBe(true);
  await pause(50);
  expect(events).toHaveLength(2);
});

test('a listener that hangs fails at the next press that the desktop sees', async () => {
  listenWith(`printf "READY\\nKEY_DOWN\\nKEY_UP\\n"; ${WAIT}`);
  manager.start('F8');
  await vi.waitUntil(() => events.length === 3);
  manager.expectPress();
  // After 1100 ms the next press is no repeat. The first one used up the KEY_DOWN after 250 ms, so
  // the second finds none and kills the program.
  await pause(1100);
  expect(events).toHaveLength(3);
  manager.expectPress();
  await vi.waitFor(() => expect(events.at(-1)).toMatch(/^error .* SIGKILL$/));
});
