import type { ChildProcess } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { appFolder, resourcesFolder } from '../src/base/folders.ts';
import { createGtkShell } from '../src/shell/gtk/gtkShell.ts';
import { getMainWindowPosition } from '../src/windows/windowPositions.ts';
import type { Desktop } from './desktop/desktop.ts';
import { firstLine } from './desktop/programs.ts';
import { processesOf } from './shell.ts';

const samples = path.join(import.meta.dirname, 'fixtures/speech/samples');

/** Spoken sentences, each with what is said and the text that the small model writes for it. The last one takes 29 seconds. */
export const recordings = readFileSync(path.join(samples, 'expected.tsv'), 'utf8')
  .trim()
  .split('\n')
  .map((line) => line.split('\t'))
  .map(([file = '', said = '', text = '']) => ({ file: path.join(samples, file), said, text }));

/** How many letters must be added, removed or changed to make one text the other. */
export function lettersWrong(text: string, expected: string): number {
  let row = Array.from({ length: expected.length + 1 }, (_, i) => i);
  for (const [i, letter] of [...text].entries()) {
    const next = [i + 1];
    for (const [j, wanted] of [...expected].entries()) {
      next.push(
        Math.min((next[j] ?? 0) + 1, (row[j + 1] ?? 0) + 1, (row[j] ?? 0) + (letter === wanted ? 0 : 1)),
      );
    }
    row = next;
  }
  return row.at(-1) ?? 0;
}

/** The whole application, started as people start it. Fulfilled when it waits for the hotkey, or says why it doesn't. */
export async function startVorlen(
  desktop: Desktop,
  args: string[] = [],
  { mayReadKeys = true } = {},
): Promise<ChildProcess> {
  const start = ['npm', 'start', '--silent', '--', ...args];
  const [command = '', ...rest] = desktop.env.WAYLAND_DISPLAY
    ? withKeyListener(desktop, mayReadKeys, start)
    : start;
  const program = desktop.start(command, rest, {
    cwd: appFolder,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  await firstLine(program, /^Vorlen is running/);
  // The control panel takes the keyboard when it opens.
  while (!(await desktop.focusedWindow())) await pause(10);
  return program;
}

/**
 * Under Wayland the key listener reads the input devices, and a virtual screen has none. So it listens to the screen
 * instead, as it does under X11, unless it is to hear nothing; all else is as it would be.
 */
function withKeyListener(desktop: Desktop, mayReadKeys: boolean, command: string[]): string[] {
  const listener = 'bin/linux-key-listener';
  const resources = path.join(desktop.home, 'resources');
  const standIn = path.join(desktop.home, 'listen-to-screen');
  const asUnderX11 = `env -u WAYLAND_DISPLAY DISPLAY=${desktop.screenDisplay}`;
  const listen = mayReadKeys ? `exec ${asUnderX11} ${resources}/${listener} "$@"` : 'echo NO_PERMISSION';
  writeFileSync(standIn, `#!/bin/sh\n${listen}\n`, { mode: 0o755 });
  const inPlaceOf = (path: string, other: string) => ['--ro-bind', other, path];
  return [
    ...['bwrap', '--dev-bind', '/', '/'],
    ...inPlaceOf(resources, resourcesFolder),
    ...inPlaceOf(path.join(resourcesFolder, listener), standIn),
    ...command,
  ];
}

/** As if its user had quit it; npm, which started it, would end before it has. */
export async function quitVorlen(desktop: Desktop): Promise<void> {
  const running = () => processesOf(desktop, 'src/app/main.ts');
  for (const id of running()) process.kill(id, 'SIGTERM');
  while (running().length > 0) await pause(20);
}

/** What people chose in an earlier run of the application, as its pages remember it. */
export async function rememberSetting(
  desktop: Desktop,
  key: string,
  value: string,
  userData = 'Vorlen-development',
): Promise<void> {
  const shell = createGtkShell({ pages: path.join(appFolder, 'dist/pages'), environment: desktop.env });
  try {
    shell.app.setUserDataFolder(path.join(desktop.home, '.config', userData));
    await shell.app.start();
    const { page } = shell.windows.create({ width: 1, height: 1, show: false });
    await page.load();
    await page.run(`localStorage.setItem(${JSON.stringify(key)}, ${JSON.stringify(value)})`);
  } finally {
    shell.disconnect();
  }
}

/** Tells whether the capsule is on the screen, by comparing its place with how it looks now. */
export function watchCapsule(desktop: Desktop): () => boolean {
  const { x, width } = getMainWindowPosition(desktop);
  return watchColumns(
    desktop,
    Array.from({ length: width / 8 }, (_, i) => x + 8 * i),
  );
}

/** Tells whether it listens: when it thinks it is a ball, without the ends that a wave has. */
export function watchListening(desktop: Desktop): () => boolean {
  const { x, width } = getMainWindowPosition(desktop);
  return watchColumns(desktop, [x + width / 2 - 41]);
}

function watchColumns(desktop: Desktop, columns: number[]): () => boolean {
  const { y: top, height } = getMainWindowPosition(desktop);
  const look = () => {
    const pixels: string[] = [];
    for (const x of columns) {
      for (let y = top; y < top + height; y += 8) pixels.push(desktop.pixel(x, y));
    }
    return pixels.join();
  };
  const empty = look();
  return () => look() !== empty;
}
