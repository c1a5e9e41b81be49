import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { type Desktop, startDesktop } from '../test/desktop/desktop.ts';
import { openTestShell } from '../test/shell.ts';

const RUNS = 7;
const CENTER = [800, 500] as const;

/** How soon the application is there, how fast its pages reach the main process, and what it weighs. */
export default async function shell() {
  await using desktop = await startDesktop();
  const starts = await repeat(async () => {
    const [application, time] = await startApplication(desktop);
    await end(application);
    return time;
  });
  const [application] = await startApplication(desktop);
  await setTimeout(10_000);
  const memory = weigh(application);
  await end(application);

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
  await ask('1', 500);
  const small = await repeat(() => ask('1', 500));
  const large = await repeat(() => ask('new Uint8Array(10_000_000)', 3));
  await stage.close();

  return [
    { name: 'start to the first page drawn', value: starts, unit: 'ms' },
    { name: 'one request from a page and back', value: small, unit: 'ms' },
    { name: '10 MB from a page and back', value: large, unit: 'ms' },
    { name: 'memory of all processes at rest', value: memory, unit: 'MB' },
  ];
}

/** Fulfilled when its first window is on the screen, which is shown once its page has drawn. */
async function startApplication(desktop: Desktop): Promise<[ChildProcess, number]> {
  const empty = desktop.pixel(...CENTER);
  const start = performance.now();
  const main = join(import.meta.dirname, '../src/app/main.ts');
  const application = desktop.start(process.execPath, [main], { stdio: 'ignore' });
  while (desktop.pixel(...CENTER) === empty) {
    if (application.exitCode !== null) throw new Error('the application ended');
    await setTimeout(2);
  }
  return [application, performance.now() - start];
}

async function end(application: ChildProcess): Promise<void> {
  application.kill();
  await once(application, 'exit');
  await setTimeout(500);
}

/** Shared memory is counted once, in parts, for all that share it. */
function weigh(application: ChildProcess): number {
  const parents = new Map(
    readdirSync('/proc')
      .filter((name) => /^\d+$/.test(name))
      .map((id) => [
        Number(id),
        Number(
          read(id, 'stat')
            .replace(/.*\) \S /, '')
            .split(' ')[0],
        ),
      ]),
  );
  const belongs = (id: number | undefined): boolean =>
    id !== undefined && (id === application.pid || belongs(parents.get(id)));
  const kilobytes = [...parents.keys()]
    .filter(belongs)
    .map((id) => Number(/^Pss:\s+(\d+)/m.exec(read(`${id}`, 'smaps_rollup'))?.[1] ?? 0));
  return kilobytes.reduce((sum, size) => sum + size, 0) / 1000;
}

function read(id: string, file: string): string {
  try {
    return readFileSync(`/proc/${id}/${file}`, 'utf8');
  } catch {
    return ''; // it has ended meanwhile
  }
}

async function repeat(measure: () => Promise<number>): Promise<number> {
  const values: number[] = [];
  for (let run = 0; run < RUNS; run++) values.push(await measure());
  return values.sort((a, b) => a - b)[RUNS >> 1] as number;
}
