/*
 * Tries the reaper on real processes and on shell scripts that pose as Windows programs, then the
 * registry on plain functions. Before a test a new folder and a pid file object on it replace the
 * shared ones. Processes begun through `start` gather in one list, which the clean-up empties, so
 * a failed test leaves none running.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { copyFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { SidecarPidFile } from './sidecarPidFile.ts';
import { reapStaleSidecars } from './sidecarReaper.ts';
import { SHUTDOWN_DEADLINE_MS, SidecarRegistry } from './sidecarRegistry.ts';

let userData: string;
let pidFile: SidecarPidFile;
const children: ChildProcess[] = [];

beforeEach(() => {
  userData = temporaryFolder();
  pidFile = new SidecarPidFile(userData);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  for (const child of children.splice(0)) child.kill('SIGKILL');
});

/**
 * The argument makes a sleep of 60 seconds, longer than the tests need, so the clean-up has to
 * kill what still runs.
 */
function start(program: string): ChildProcess {
  const child = spawn(program, ['60'], { detached: true });
  children.push(child);
  return child;
}

const files = () => readdirSync(join(userData, 'sidecar-pids')).sort();

test('ends what an earlier run left behind, and nothing that only has its number', async () => {
  // A sleep under a server's name: the reaper finds the name it expects for `llama`, while
  // `qdrant` and `onnx` point at processes named plain `sleep`.
  const server = join(userData, 'llama-server-vulkan');
  copyFileSync('/bin/sleep', server);
  const [stale, stranger, other] = [start(server), start('sleep'), start('sleep')];
  pidFile.write('llama', stale.pid);
  pidFile.write('qdrant', stranger.pid);
  pidFile.write('onnx', other.pid);
  // `spawn` gives no pid when a program can't start; the list below shows no file for it.
  pidFile.write('diarization', undefined);
  const folder = join(userData, 'sidecar-pids');
  // None of these texts is a positive whole number. Zero and negative ones matter most, since a
  // signal to 0 or -5 goes to a process group instead of one process.
  for (const text of ['abc', '0', '-5', '12.5', '']) writeFileSync(join(folder, `bad${text}.pid`), text);
  // Neither can be read, whoever asks.
  mkdirSync(join(folder, 'corvena.pid'));

  reapStaleSidecars(pidFile);

  // `signalCode` stays null until Node has noticed the exit, hence the wait.
  await vi.waitUntil(() => stale.signalCode === 'SIGTERM');
  expect([stranger.signalCode, other.signalCode]).toEqual([null, null]);
  // Records with a usable number are gone, even where the process was spared; unreadable ones
  // stay. The empty text made `bad.pid`.
  expect(files()).toEqual(['bad-5.pid', 'bad.pid', 'bad0.pid', 'bad12.5.pid', 'badabc.pid', 'corvena.pid']);
});

test('no folder, or a file in its place, is nothing to reap', () => {
  // The test passes if neither call throws. Writing the file would fail if the first call had made
  // a folder there.
  reapStaleSidecars(pidFile);
  writeFileSync(join(userData, 'sidecar-pids'), '');
  reapStaleSidecars(pidFile);
});

test('on Windows the image name decides, and the tree is ended', () => {
  const log = join(userData, 'log');
  // A format for the shell's `printf`, which puts `llama-server` in place of `%s`.
  const image = '"%s.exe","7","Console","1","9 K"';
  const programs = {
    tasklist: `case "$2" in *${process.pid}) printf '${image}' llama-server;; *) echo "INFO: none";; esac`,
    taskkill: `echo "$@" >> ${log}`,
  };
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(join(userData, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }
  // The folder comes first in the search path, so the scripts win over real programs of the same
  // name.
  vi.stubEnv('PATH', `${userData}:${process.env.PATH}`);
  // Both records hold the pid of the test run itself, which survives because this `taskkill` just
  // writes down its arguments. The image is `llama-server.exe`, so `qdrant` doesn't match, and the
  // log gets one line.
  pidFile.write('llama', process.pid);
  pidFile.write('qdrant', process.pid);
  reapStaleSidecars(pidFile, 'win32');
  expect(readFileSync(log, 'utf8')).toBe(`/pid ${process.pid} /f /t\n`);
});

test('stops all at once, whatever one of them does, and waits for the slowest', async () => {
  const registry = new SidecarRegistry();
  await registry.shutdownAll();
  const stopped: string[] = [];
  // Throws before there is a promise; the registry's async wrapper catches that as it does the
  // rejection of the next one.
  registry.register('broken', () => {
    throw new Error('no such process');
  });
  registry.register('failing', () => Promise.reject(new Error('busy')));
  registry.register('slow', async () => {
    await new Promise((resolve) => setTimeout(resolve, 50));
    stopped.push('slow');
  });
  registry.register('quick', () => stopped.push('quick'));
  await registry.shutdownAll();
  // `quick` was registered last but ends first; stopping one after another would give the reverse
  // order.
  expect(stopped).toEqual(['quick', 'slow']);
});

test('does not wait for ever', async () => {
  // Must come before `shutdownAll`, or its deadline would be set on the real clock.
  vi.useFakeTimers();
  const registry = new SidecarRegistry();
  registry.register('stuck', () => new Promise(() => {}));
  let isOver = false;
  const over = registry.shutdownAll().then(() => {
    isOver = true;
  });
  // At 7999 ms the deadline is still pending; the one millisecond after it releases the race.
  await vi.advanceTimersByTimeAsync(SHUTDOWN_DEADLINE_MS - 1);
  expect(isOver).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  await over;
});
