import { type ChildProcess, execFile } from 'node:child_process';
import { accessSync, constants, statSync } from 'node:fs';
import { join } from 'node:path';
import { resourcesFolder } from './folders.ts';

const GRACEFUL_STOP_TIMEOUT_MS = 5000;

/** Time limits for child programs, in milliseconds. */
export const TIMEOUTS = {
  QUICK_CHECK: 5_000,
  COMMAND: 30_000,
  INSTALL: 300_000,
  DOWNLOAD: 600_000,
  PIP_UPGRADE: 60_000,
  TRANSCRIPTION: 1_200_000,
} as const;

type Child = ChildProcess | null | undefined;

/** A process that a signal ended has no exit code; its id may already be somebody else's. */
export const isRunning = (child: Child): child is ChildProcess & { pid: number } =>
  child?.pid !== undefined && child.exitCode === null && child.signalCode === null;

export function isProcessAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/** Signals one child. Never fails. */
export function killProcess(
  child: Child,
  signal: NodeJS.Signals = 'SIGTERM',
  platform = process.platform,
): void {
  if (!isRunning(child)) return;
  try {
    if (platform !== 'win32') child.kill(signal);
    // Windows has no gentle signal, and killing only the child would leave what it started.
    else execFile('taskkill', ['/pid', `${child.pid}`, '/f', '/t'], { windowsHide: true }, () => {});
  } catch {
    // It has just ended.
  }
}

/** Signals a child that was started `detached`, with everything that it started in turn. Never fails. */
export function killProcessGroup(
  child: Child,
  signal: NodeJS.Signals = 'SIGTERM',
  platform = process.platform,
): void {
  if (!isRunning(child)) return;
  try {
    if (platform === 'win32') killProcess(child, signal, platform);
    else process.kill(-child.pid, signal);
  } catch {
    killProcess(child, signal, platform); // it leads no group
  }
}

/** Asks a child and its group to end, and after the grace period makes them. Never fails. */
export async function gracefulStopProcess(child: Child, graceMs = GRACEFUL_STOP_TIMEOUT_MS): Promise<void> {
  if (!isRunning(child)) return;
  const { pid } = child;
  await new Promise<void>((done) => {
    const timer = setTimeout(done, graceMs);
    child.once('close', () => {
      clearTimeout(timer);
      done();
    });
    killProcessGroup(child);
  });
  killProcess(child, 'SIGKILL');
  try {
    process.kill(-pid, 'SIGKILL'); // the child may have obeyed, and others not
  } catch {
    // Nobody is left.
  }
}

/** The path of a program that ships with the application. */
export function resolveBinaryPath(name: string): string | undefined {
  const path = join(resourcesFolder, 'bin', name);
  return statSync(path, { throwIfNoEntry: false }) && path;
}

/** Whether this is a program that we may start; Windows has no mark for it. */
export function isExecutable(path: string, platform = process.platform): boolean {
  try {
    if (platform !== 'win32') accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/** Where the search path leads to a program. On Windows some of its folders are written in quotes. */
export function findOnPath(
  program: string,
  env = process.env,
  platform = process.platform,
): string | undefined {
  return (env.PATH ?? '')
    .split(platform === 'win32' ? ';' : ':')
    .map((folder) => folder.replace(/^"|"$/g, ''))
    .filter(Boolean)
    .map((folder) => join(folder, program))
    .find((path) => isExecutable(path, platform));
}
