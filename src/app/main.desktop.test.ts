/*
 * Starts the whole application as real processes on a test desktop and judges it from outside, by
 * exit codes, the title of the focused window and the processes that remain. The tests list an
 * application's descendants while it still lives: orphans get another parent, and family could no
 * longer find them. One desktop serves the tests in turn and is reset after each; GNOME gets its
 * own.
 */
import { type ChildProcess, execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type Desktop, startDesktop } from '../../test/desktop/desktop.ts';
import { output } from '../../test/desktop/programs.ts';
import { processesOf } from '../../test/shell.ts';
import { appFolder } from '../base/folders.ts';

let desktop: Desktop;
beforeAll(async () => {
  desktop = await startDesktop();
});
afterEach(() => desktop.reset());
// If the desktop failed to start there is nothing to close, and the first error should stay the
// one that is seen.
afterAll(() => desktop?.close());

const start = (on = desktop) => on.start('node', [join(appFolder, 'src/app/main.ts')], { stdio: 'ignore' });

/** As a desktop's menu does: starts the program, or one of its other actions. */
const choose = (on: Desktop, action?: string) => {
  const entry = "Gio.DesktopAppInfo.new('halvora.desktop')";
  const call = action ? `launch_action('${action}', None)` : 'launch([], None)';
  on.start('/usr/bin/python3', ['-c', `from gi.repository import Gio; ${entry}.${call}`]);
};

/**
 * A child that has already ended emits no second exit event, so its code is looked at first. One
 * ended by a signal gives null from the event.
 */
const exitCode = async (child: ChildProcess): Promise<number | null> =>
  child.exitCode ?? (await once(child, 'exit'))[0];

const controlPanelHasFocus = (on = desktop) =>
  expect.poll(async () => (await on.focusedWindow())?.title).toMatch(/Control Panel|Панель/);

/** Every process that descends from one, by its id. */
function family(ancestor: number): number[] {
  // The empty titles after "=" suppress the header line, which leaves rows such as "  12   10" to
  // be split into numbers.
  const parents = execFileSync('ps', ['-e', '-o', 'pid=,ppid='], { encoding: 'utf8' })
    .trim()
    .split('\n')
    .map((line) => line.trim().split(/\s+/).map(Number));
  // If 10 started 11 and 11 started 12, childrenOf(10) gives [11, 12], without 10 itself.
  const childrenOf = (parent: number): number[] =>
    parents.flatMap(([pid = 0, ppid]) => (ppid === parent ? [pid, ...childrenOf(pid)] : []));
  return childrenOf(ancestor);
}

const alive = (pids: number[]) =>
  pids.filter((pid) => {
    try {
      // The state follows the name in brackets, as in "12 (node) Z". A zombie has ended and merely
      // waits for its parent to collect it, so it doesn't count as alive.
      return !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z');
    } catch {
      return false;
    }
  });

/** Stops every process of the application that has this in its command line, as if it hung for good. */
const hang = (text: string) => {
  // SIGSTOP can't be caught, and a stopped process doesn't act on SIGTERM until it is continued;
  // SIGKILL still ends it.
  for (const id of processesOf(desktop, text)) process.kill(id, 'SIGSTOP');
};

test('of two starts one stays, shows its window when started again, and quits clean', async () => {
  const starts = [start(), start()];
  // Either of the two may win the lock, so the one that exits first is taken as the loser,
  // whichever it is.
  const first = await Promise.race(starts.map(async (child) => ({ child, code: await exitCode(child) })));
  expect(first.code).toBe(0);
  const running = starts.find((child) => child !== first.child) as ChildProcess;
  await controlPanelHasFocus();

  // Takes the focus away, or the check after the next start would pass without that start doing
  // anything.
  await desktop.openEditor();
  expect(await exitCode(start())).toBe(0);
  await controlPanelHasFocus();

  const children = family(running.pid ?? 0);
  // Makes sure that the list has something in it, since an empty one would pass the check for
  // survivors.
  expect(children.length).toBeGreaterThan(2);
  hang('/WebKit');
  running.kill('SIGTERM');
  expect(await exitCode(running)).toBe(0);
  await expect.poll(() => alive(children)).toEqual([]);
  const left = readdirSync(join(desktop.home, '.config/Vorlen-development'));
  expect(left.filter((name) => name.endsWith('.instance'))).toEqual([]);
});

test('what a killed application leaves behind ends, and the next start works', async () => {
  // Has nothing to do with the application, and must outlive the cleaning up after it.
  const stranger = desktop.start('sleep', ['100']);
  const killed = start();
  await controlPanelHasFocus();
  const children = family(killed.pid ?? 0);
  // Arguments are separated by zero bytes in a command line, so this matches "-m" and "host" as
  // whole, neighbouring arguments.
  hang('\0-m\0host\0');
  // SIGKILL runs no handler, so the application can't end its own helpers.
  killed.kill('SIGKILL');
  await exitCode(killed);

  const next = start();
  await expect.poll(() => alive(children)).toEqual([]);
  await controlPanelHasFocus();
  // Both are null only while a process runs: an exit sets the code, a signal the other.
  expect(stranger.exitCode ?? stranger.signalCode).toBeNull();
  choose(desktop, 'quit');
  expect(await exitCode(next)).toBe(0);
});

test('GNOME, which has no tray, knows it by its entry, finds it minimised when closed, and can quit it', async () => {
  // Closes this desktop at the end of the test, also when a check fails.
  await using gnome = await startDesktop({ kind: 'gnome' });
  const ask = async (question: string) => {
    const shell = ['--dest=org.gnome.Shell', '--object-path=/org/gnome/Shell'];
    const method = '--method=org.gnome.Shell.Eval';
    return output('gdbus', ['call', '--session', ...shell, method, question], gnome.env);
  };
  const apps = 'imports.gi.Shell.AppSystem.get_default()';
  const running = start(gnome);
  await controlPanelHasFocus(gnome);
  await gnome.keys.tap('alt+F4');
  const isMinimized = `${apps}.get_running()[0].get_windows().some((window) => window.minimized)`;
  // The reply has a flag for the call itself and then the result as a quoted string. The inner
  // quotes make sure that the result is meant.
  await expect.poll(() => ask(isMinimized)).toContain("'true'");
  // Started again from its entry while it runs, it must bring the minimised window back.
  choose(gnome);
  await controlPanelHasFocus(gnome);
  // It reads new entries only every few seconds.
  await expect.poll(() => ask(`${apps}.get_running().map((app) => app.id)`)).toContain('["halvora.desktop"]');
  await ask(`${apps}.get_running()[0].request_quit()`);
  expect(await exitCode(running)).toBe(0);
});

// npm can react to SIGTERM and pass it on, but not to SIGKILL; there its descendants must end
// without being told by it.
test.each(['SIGTERM', 'SIGKILL'] as const)(
  'it ends with the npm that started it, also by %s',
  async (signal) => {
    const npm = desktop.start('npm', ['start', '--silent'], { cwd: appFolder, stdio: 'ignore' });
    await controlPanelHasFocus();
    const children = family(npm.pid ?? 0);
    npm.kill(signal);
    await expect.poll(() => alive(children)).toEqual([]);
  },
);
