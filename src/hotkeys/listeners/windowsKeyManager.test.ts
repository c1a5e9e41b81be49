/*
 * Checks how a new hotkey is caught and then watched, with shell scripts in place of the Windows
 * program. listenWith builds `manager`, which afterEach stops, and returns the array in which its
 * events land as strings. Besides the events, the tests look at startCapture's answer when the
 * script gets ready, ends early, stays silent or can't be started.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../test/temporaryFolder.ts';
import { CAPTURE } from './keyListener.ts';
import { WindowsKeyManager } from './windowsKeyManager.ts';

let folder: string;
let manager: WindowsKeyManager;
beforeEach(() => {
  folder = temporaryFolder();
});
afterEach(() => {
  manager.stop();
});

/** Runs a shell script in place of the listener; it gets the hotkey as `$1`. */
function listenWith(script: string): string[] {
  const path = join(folder, 'listener');
  writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  manager = new WindowsKeyManager(() => path);
  const events: string[] = [];
  for (const name of ['key-down', 'key-up', 'capture', 'capture-cancel', 'error'] as const) {
    manager.on(name, (detail?: string | Error) => {
      events.push([name, detail instanceof Error ? detail.message : detail].join(' ').trim());
    });
  }
  return events;
}

const WAIT = 'exec sleep 100';

test('a new hotkey is caught, and then watched', async () => {
  // One script plays both parts, depending on its argument. The first CAPTURE line names no
  // hotkey: trimmed, it no longer fits the pattern, so no 'capture' event comes of it.
  const events = listenWith(`
    echo READY
    if [ "$1" = --capture ]; then printf 'CAPTURE  \\r\\nCAPTURE Super+K\\r\\nCAPTURE_CANCEL\\r\\n'
    else printf 'KEY_DOWN\\r\\nKEY_UP\\r\\n'; fi
    ${WAIT}`);
  expect(await manager.startCapture(15_000)).toEqual({ success: true });
  // A limit of 0 ms is enough, because the program from the first call already serves the capture
  // and nothing is waited for.
  expect(await manager.startCapture(0)).toEqual({ success: true });
  await vi.waitFor(() => expect(events).toEqual(['capture Super+K', 'capture-cancel']));
  manager.start('Super+K');
  expect(manager.serves(CAPTURE)).toBe(false);
  await vi.waitFor(() => expect(events.slice(2)).toEqual(['key-down Super+K', 'key-up Super+K']));
});

test.each([
  ['exit 1', 15_000, 'listener-exited:1:null'],
  ['kill -9 $$', 15_000, 'listener-exited:null:SIGKILL'],
  [WAIT, 50, 'ready-timeout'],
])('a listener that does `%s` catches nothing, and says why', async (script, limitMs, reason) => {
  listenWith(script);
  expect(await manager.startCapture(limitMs)).toEqual({ success: false, reason });
  expect(manager.serves(CAPTURE)).toBe(false);
});

test('a listener that can’t be started or is missing catches nothing either', async () => {
  const events = listenWith('');
  // The path is still found but the file is gone, so spawn itself fails, which reaches both the
  // caller and the 'error' event.
  rmSync(join(folder, 'listener'));
  const answer = await manager.startCapture();
  expect([answer, events]).toEqual([
    { success: false, reason: expect.stringContaining('ENOENT') },
    [expect.stringContaining('ENOENT')],
  ]);
  manager = new WindowsKeyManager(() => undefined);
  expect(await manager.startCapture()).toEqual({ success: false, reason: 'unavailable' });
});
