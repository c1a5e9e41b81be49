/*
 * Runs takeInstanceLock in real Node processes that share one folder, and judges them by the lines
 * they print. Each process prints a line when something happens to it, and next() hands these on
 * in order, so a test waits for a state before it brings about the next one. Whatever a test
 * leaves running is killed before its folder is removed.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/temporaryFolder.ts';

/** Longer than a socket's path may be. */
const DEEP = 'a-rather-long-name-for-a-folder/'.repeat(4);

/**
 * The SIGTERM handler keeps the process alive with its lock: it exits only 300 ms after a later
 * start has asked, so that one has to wait for its place. The interval keeps a first one running,
 * as the lock's server is unref'd.
 */
const START = `
  import { takeInstanceLock } from '${join(import.meta.dirname, 'instanceLock.ts')}';
  let isQuitting = false;
  process.on('SIGTERM', () => {
    isQuitting = true;
    console.log('quitting');
  });
  const isFirst = await takeInstanceLock(process.argv[1], 'show', () => {
    console.log('second start');
    if (isQuitting) setTimeout(process.exit, 300);
    return !isQuitting;
  }, Number(process.argv[2]));
  console.log(isFirst ? 'first' : 'second');
  if (isFirst) setInterval(() => {}, 1000);`;

let folder: string;
let running: ChildProcess[] = [];
beforeEach(() => {
  folder = join(temporaryFolder(), DEEP);
});
afterEach(() => {
  for (const child of running) child.kill('SIGKILL');
  running = [];
  // Cuts off what join appended, so the whole temporary folder goes and not just its deepest
  // level.
  rmSync(folder.slice(0, -DEEP.length), { recursive: true });
});

function start({ patienceMs = 60_000 } = {}) {
  const script = ['--input-type=module-typescript', '-e', START, folder, `${patienceMs}`];
  const child = spawn(process.execPath, script, { stdio: ['ignore', 'pipe', 'inherit'] });
  running.push(child);
  const lines = createInterface(child.stdout)[Symbol.asyncIterator]();
  return { child, next: async () => (await lines.next()).value };
}

test('of many starts at once one is the first, and hears of all others', async () => {
  const starts = Array.from({ length: 6 }, () => start());
  const answers = await Promise.all(starts.map(({ next }) => next()));
  // Found by what it did not print: a wish may reach the first one before it has printed 'first',
  // so its first line can be 'second start'. In all it prints six lines, one 'first' and five
  // 'second start', hence the sorting below.
  const first = starts[answers.findIndex((answer) => answer !== 'second')];
  expect(answers.filter((answer) => answer === 'second')).toHaveLength(5);
  const heard = [answers.find((answer) => answer !== 'second')];
  while (heard.length < 6) heard.push(await first?.next());
  expect(heard.sort()).toEqual(['first', ...Array(5).fill('second start')]);
});

test('a start while the first one quits takes its place', async () => {
  const first = start();
  expect(await first.next()).toBe('first');
  first.child.kill('SIGTERM');
  expect(await first.next()).toBe('quitting');
  expect(await start().next()).toBe('first');
  // Printed before the first one exited, and kept in the pipe until read here.
  expect(await first.next()).toBe('second start');
});

test('a start while the first one hangs ends it, and takes its place', async () => {
  const first = start();
  expect(await first.next()).toBe('first');
  first.child.kill('SIGSTOP');
  // A stopped process still has its socket but never answers, so after 1000 ms it counts as
  // hanging.
  expect(await start({ patienceMs: 1000 }).next()).toBe('first');
  await expect.poll(() => first.child.signalCode).toBe('SIGKILL');
});

test('one that was killed leaves no lock behind', async () => {
  const { child, next } = start();
  expect(await next()).toBe('first');
  child.kill('SIGKILL');
  await once(child, 'exit');
  expect(await start().next()).toBe('first');
});

test('where no lock can be kept the application starts all the same', async () => {
  // Three levels up from four is the outermost folder of DEEP: a file there makes mkdirSync fail.
  writeFileSync(join(folder, '../../..'), 'a file is in the way');
  expect(await start().next()).toBe('first');
});
