/*
 * Runs LinuxKeyManager against real child processes: `listenWith` writes a shell script into a
 * fresh temporary folder and has the manager start it as its listener. It also flattens what the
 * manager emits into strings in the shared `events`, so that a test compares one ordered list. The
 * hook after each test puts the real timers back, stops the manager that is left and removes the
 * folder.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { LinuxKeyManager } from './linuxKeyManager.ts';

let folder: string;
let manager: LinuxKeyManager;
let events: string[];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vorlen-keys-'));
});
afterEach(() => {
  vi.useRealTimers();
  manager.stop();
  rmSync(folder, { recursive: true });
});

/** Runs a shell script in place of the listener; it gets the hotkey as `$1`. */
function listenWith(script: string) {
  const path = join(folder, 'listener');
  writeFileSync(path, `#!/bin/sh\n${script}\n`);
  chmodSync(path, 0o755);
  manager = new LinuxKeyManager('linux', (name) => (name === 'linux-key-listener' ? path : undefined));
  events = [];
  // 'error' has to be among these names: an EventEmitter throws when it emits 'error' and nobody
  // listens for it.
  for (const name of ['ready', 'key-down', 'key-up', 'permission-denied', 'unavailable', 'error'] as const) {
    manager.on(name, (detail?: string | Error) => {
      events.push([name, detail instanceof Error ? detail.message : detail].filter(Boolean).join(' '));
    });
  }
}

/**
 * With `exec` the sleep takes the place of the shell, so a kill hits it directly; a sleep left
 * behind by a killed shell would keep the output pipe open and hold back the child's 'close'.
 */
const WAIT = 'exec sleep 100';

// READY arrives in two pieces in the first case and KEY_UP lacks its line break in the second;
// both must still count as whole lines.
test.each([
  [
    'printf "REA"; sleep 0.05; printf "DY\\r\\nKEY_DOWN\\nnonsense\\nKEY_UP\\n"',
    ['ready', 'key-down F8', 'key-up F8'],
  ],
  ['printf "READY\\nKEY_UP"', ['ready', 'key-up F8']],
  ['echo NO_PERMISSION', ['permission-denied']],
  ['exit 3', ['error Linux key listener exited with code 3 signal null']],
  ['kill -9 $$', ['error Linux key listener exited with code null signal SIGKILL']],
])('a listener that does `%s`', async (script, expected) => {
  listenWith(script);
  manager.start('F8');
  await vi.waitFor(() => expect(events).toEqual(expected), { timeout: 15_000 });
  await vi.waitUntil(() => !manager.serves('F8'));
});

// A shell runs its trap only once the current command is over, hence the loop of short sleeps. The
// pause leaves time for the old program's KEY_DOWN and exit code 4 to arrive, and neither may show
// up in `events`.
test('what a replaced listener still says and how it ends is nobody’s concern', async () => {
  listenWith(`trap 'echo KEY_DOWN; exit 4' TERM; echo READY; while :; do sleep 0.01; done`);
  manager.start('F8');
  await vi.waitUntil(() => manager.serves('F8'));
  manager.start('F9');
  expect(manager.serves('F8')).toBe(false);
  await vi.waitUntil(() => manager.serves('F9'));
  await pause(150);
  expect(events).toEqual(['ready', 'ready']);
  expect(manager.serves('F9')).toBe(true);
});

test('a missing program is told of each time; a hotkey of another system never starts one', () => {
  listenWith(WAIT);
  manager.start('Fn+F11');
  expect(events).toEqual([]);
  manager = new LinuxKeyManager('linux', () => undefined);
  const unavailable = vi.fn();
  manager.on('unavailable', unavailable);
  manager.start('F8');
  manager.start('F8');
  expect(unavailable).toHaveBeenCalledTimes(2);
  expect(manager.isAvailable()).toBe(false);
});

test('a press that is never released ends after 30 seconds, counted from the last one', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  listenWith(`echo KEY_DOWN; read line < ${folder}/more; echo KEY_DOWN; ${WAIT}`);
  // `vi.waitFor` would itself move the faked clock forward at each check and spoil the count, so
  // this polls with `setImmediate`, which stays real.
  const waitForEvents = async (count: number) => {
    while (events.length < count) await new Promise(setImmediate);
  };
  const { execFileSync } = await import('node:child_process');
  // The script blocks while it reads this pipe, so its second KEY_DOWN comes only after the test
  // has moved the clock to 20 s. The key-up is then due at 50 s, not at 30 s.
  execFileSync('mkfifo', [join(folder, 'more')]);
  manager.start('F8');
  await waitForEvents(1);
  vi.advanceTimersByTime(20_000);
  writeFileSync(join(folder, 'more'), '\n');
  await waitForEvents(2);
  vi.advanceTimersByTime(29_999);
  expect(events).toEqual(['key-down F8', 'key-down F8']);
  vi.advanceTimersByTime(1);
  expect(events).toEqual(['key-down F8', 'key-down F8', 'key-up F8']);
});
