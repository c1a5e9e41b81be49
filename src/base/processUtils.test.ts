/*
 * Runs real child processes to check how they are stopped and how commands are started. A shell
 * prints the id of a background program, so a test can signal the shell and then see what became
 * of both. Where a system program is needed, a small script in a temporary folder stands in for
 * it, found first because that folder is put at the front of `PATH`.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { gracefulStopProcess, killProcess, killProcessGroup } from './processUtils.ts';
import { runCommand } from './runCommand.ts';

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
});
afterEach(() => {
  vi.unstubAllEnvs();
});

/** A shell that has printed the id of the program it started. */
async function startFamily(
  script: string,
  detached = true,
): Promise<{ child: ChildProcess; grandchild: number }> {
  const child = spawn('sh', ['-c', script], { detached, stdio: ['ignore', 'pipe', 'inherit'] });
  // The id comes as a line such as "4242\n", and `Number` ignores the line break. Waiting for it
  // also means that a `trap` set before the `echo` is in force when a test sends its signal.
  const [line] = await once(child.stdout ?? child, 'data');
  return { child, grandchild: Number(String(line)) };
}

const isAlive = (pid: number) => {
  try {
    process.kill(pid, 0);
    // One that ended but was not yet collected is no more alive than one that is gone.
    return !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'));
  } catch {
    return false;
  }
};

test('a graceful stop ends the whole group, and waits no longer than it takes', async () => {
  const { child, grandchild } = await startFamily('sleep 60 & echo $!; wait');
  // `close` needs the output closed by the `sleep` too, so it comes early only when the signal
  // reached the whole group.
  await gracefulStopProcess(child, 600_000);
  await vi.waitUntil(() => !isAlive(grandchild));
  // It has ended by a signal and has no exit code; its id may be another's by now.
  const kill = vi.spyOn(process, 'kill');
  killProcessGroup(child, 'SIGKILL');
  await gracefulStopProcess(child);
  expect(kill).not.toHaveBeenCalled();
  await gracefulStopProcess(undefined);
});

// An ignored signal stays ignored in children and across `exec`. In the second case the outer
// shell obeys, but the `sleep` keeps the output open: `close` doesn't come, the timer runs out,
// and the SIGKILL to the group must reach what the ended leader left.
test.each([
  ['a leader', `trap '' TERM; sleep 60 & echo $!; while :; do wait; done`],
  ['a member', `sh -c 'trap "" TERM; echo $$; exec sleep 60' & wait`],
])('%s of a group that ignores the request is killed after the grace period', async (_, script) => {
  const { child, grandchild } = await startFamily(script);
  const graceMs = 300;
  const begin = performance.now();
  await gracefulStopProcess(child, graceMs);
  expect(performance.now() - begin).toBeGreaterThan(graceMs - 50);
  await vi.waitUntil(() => !isAlive(grandchild) && !isAlive(child.pid ?? 0));
});

test('a child that leads no group gets the signal alone', async () => {
  const { child, grandchild } = await startFamily('sleep 60 & echo $!; wait', false);
  // No group has this child's id, so signalling the negative pid throws and the fallback signals
  // the child itself.
  killProcessGroup(child);
  // `exit`, not `close`: the surviving `sleep` still holds the output pipe.
  await once(child, 'exit');
  expect(isAlive(grandchild)).toBe(true);
  process.kill(grandchild);
});

test('on Windows every stop ends the tree by force', async () => {
  const log = join(folder, 'log');
  const program = join(folder, 'taskkill');
  writeFileSync(program, `#!/bin/sh\necho "$@" >> ${log}\n`);
  chmodSync(program, 0o755);
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  const child = spawn('sleep', ['60']);
  killProcess(child, 'SIGTERM', 'win32');
  // `a+` creates a missing log, so a poll before the script has written reads an empty text
  // instead of throwing.
  await vi.waitUntil(
    () => readFileSync(log, { encoding: 'utf8', flag: 'a+' }) === `/pid ${child.pid} /f /t\n`,
  );
  expect(isAlive(child.pid ?? 0)).toBe(true);
  child.kill();
});

test('a command gives its output, or fails with its complaint', async () => {
  expect(await runCommand('printf', ['%s', 'a b'])).toEqual({ success: true, output: 'a b' });
  await expect(runCommand('ls', ['/missing'])).rejects.toThrow('/missing');
  await expect(runCommand('false')).rejects.toThrow('Command failed with code 1');
  await expect(runCommand('no-such-program')).rejects.toMatchObject({ code: 'ENOENT' });
  await expect(runCommand('sleep', ['60'], { timeout: 50 })).rejects.toThrow('Command timed out after 50ms');
});

test.each(['a;b', 'a&b', 'a|b', '`a`', '$A', 'a>b', 'a\nb', 'a\0b'])(
  'refuses the argument %j',
  async (argument) => {
    await expect(runCommand('echo', [argument])).rejects.toThrow('potentially dangerous characters');
  },
);

test('only package managers may run through a shell, and each argument stays one', async () => {
  await expect(runCommand('sh', ['-c', 'true'], { shell: true })).rejects.toThrow(
    'Shell execution not allowed for command: sh',
  );
  // `printf` repeats its format for each argument, so the brackets show where each begins and
  // ends; a second parse by the shell would trip over the quote and the parentheses.
  writeFileSync(join(folder, 'apt'), `#!/bin/sh\nprintf '[%s]' "$@"\n`, { mode: 0o755 });
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  const { output } = await runCommand('apt', ['install', "it's *", '(x)'], { shell: true });
  expect(output).toBe("[install][it's *][(x)]");
});
