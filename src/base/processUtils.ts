import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { resourcesFolder } from './folders.ts';

export const GRACEFUL_STOP_TIMEOUT_MS = 5000;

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
export const hasExited = (child: ChildProcess): boolean =>
  child.exitCode !== null || child.signalCode !== null;

/** Windows has no gentle signal, and killing only the child would leave what it started. */
function killTree(child: ChildProcess): void {
  spawn('taskkill', ['/pid', String(child.pid), '/f', '/t'], { stdio: 'ignore', windowsHide: true }).on(
    'error',
    () => {},
  );
}

/** Signals one child. Never fails. */
export function killProcess(
  child: Child,
  signal: NodeJS.Signals = 'SIGTERM',
  platform = process.platform,
): void {
  if (!child?.pid || hasExited(child)) return;
  if (platform === 'win32') return killTree(child);
  try {
    child.kill(signal);
  } catch {
    // It has just ended.
  }
}

/** Signals a child that was started `detached`, with everything it started in turn. Never fails. */
export function killProcessGroup(
  child: Child,
  signal: NodeJS.Signals = 'SIGTERM',
  platform = process.platform,
): void {
  if (!child?.pid || hasExited(child)) return;
  if (platform === 'win32') return killTree(child);
  try {
    process.kill(-child.pid, signal);
  } catch {
    killProcess(child, signal, platform);
  }
}

/** Asks a child and its group to end, and after the grace period makes them. Never fails. */
export async function gracefulStopProcess(child: Child): Promise<void> {
  if (!child?.pid || hasExited(child)) return;
  const closed = once(child, 'close').then(() => true);
  killProcessGroup(child, 'SIGTERM');
  const timer = new AbortController();
  const late = wait(GRACEFUL_STOP_TIMEOUT_MS, false, { signal: timer.signal }).catch(() => false);
  if (!(await Promise.race([closed, late]))) killProcessGroup(child, 'SIGKILL');
  timer.abort();
}

/** The path of a program that ships with the application. */
export function resolveBinaryPath(name: string): string | undefined {
  const path = join(resourcesFolder, 'bin', name);
  return statSync(path, { throwIfNoEntry: false }) && path;
}
