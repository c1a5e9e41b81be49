/*
 * Times two things, each as the median of seven runs: the start of the application until its
 * window changes the middle of the screen, and requests from a page to the main process and back.
 * Each start needs a screen without the window of the one before.
 */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { type Desktop, startDesktop } from '../test/desktop/desktop.ts';
import { openTestShell } from '../test/shell.ts';
import { median } from './tools/median.ts';

const RUNS = 7;
const CENTER = [800, 500] as const;

/** How soon the application is there, and how fast its pages reach the main process. */
export default async function shell() {
  await using desktop = await startDesktop();
  const starts = await repeat(async () => {
    const [application, time] = await startApplication(desktop);
    await end(application);
    return time;
  });

  const stage = await openTestShell({ 'index.html': '<!doctype html><title>Page</title>' });
  const { page } = stage.shell.windows.create({ width: 300, height: 200 });
  await page.load();
  /** The page's clock counts whole milliseconds, so many requests are taken together. */
  const ask = (argument: string, times: number) =>
    page.run(`(async () => {
      const argument = ${argument};
      const start = performance.now();
      for (let i = 0; i < ${times}; i++) await bridge.request('echo', [argument]);
      return (performance.now() - start) / ${times};
    })()`) as Promise<number>;
  // A first round whose result is dropped, so that warming up stays out of the figures.
  await ask('1', 500);
  const small = await repeat(() => ask('1', 500));
  const large = await repeat(() => ask('new Uint8Array(10_000_000)', 3));
  await stage.close();

  return [
    { name: 'start to the first page drawn', value: starts, unit: 'ms' },
    { name: 'one request from a page and back', value: small, unit: 'ms' },
    { name: '10 MB from a page and back', value: large, unit: 'ms' },
  ];
}

/** Fulfilled when its first window is on the screen, which is shown once its page has drawn. */
async function startApplication(desktop: Desktop): Promise<[ChildProcess, number]> {
  // The colour before the start; any other one counts as the window.
  const empty = desktop.pixel(...CENTER);
  const start = performance.now();
  const main = join(import.meta.dirname, '../src/app/main.ts');
  const application = desktop.start(process.execPath, [main], { stdio: 'ignore' });
  while (desktop.pixel(...CENTER) === empty) {
    // Without this, an application that exits early would leave the loop waiting for ever.
    if (application.exitCode !== null) throw new Error('the application ended');
    await setTimeout(2);
  }
  return [application, performance.now() - start];
}

async function end(application: ChildProcess): Promise<void> {
  application.kill();
  // The listener is attached in the same turn as the kill, so the exit can't be missed.
  await once(application, 'exit');
  await setTimeout(500);
}

async function repeat(measure: () => Promise<number>): Promise<number> {
  const values: number[] = [];
  for (let run = 0; run < RUNS; run++) values.push(await measure());
  return median(values);
}
