import { execFileSync } from 'node:child_process';
import { debugLogger } from './debugLogger.ts';
import { isProcessAlive } from './processUtils.ts';
import type { SidecarPidFile } from './sidecarPidFile.ts';

/** What the command of each sidecar must contain. A pid may by now belong to somebody else's program. */
const EXPECTED_BINARY_FRAGMENTS: Record<string, string> = {
  llama: 'llama-server',
  qdrant: 'qdrant',
  diarization: 'diarize.ts',
  corvena: 'quastel-sidecar',
};

/** Ends child programs that outlived an earlier run. Runs before any manager starts one. */
export function reapStaleSidecars(pidFile: SidecarPidFile, platform = process.platform): void {
  for (const { name, pid } of pidFile.readAll()) {
    const fragment = EXPECTED_BINARY_FRAGMENTS[name];
    if (fragment && isProcessAlive(pid) && processCommand(pid, platform).includes(fragment)) {
      debugLogger.warn('Reaping stale sidecar', { name, pid });
      terminate(pid, platform);
    }
    pidFile.clear(name);
  }
}

const run = (program: string, args: string[]): string =>
  execFileSync(program, args, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'], windowsHide: true });

function processCommand(pid: number, platform: NodeJS.Platform): string {
  try {
    if (platform !== 'win32') return run('ps', ['-p', String(pid), '-o', 'command=']).trim();
    const list = run('tasklist', ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH']);
    return /^"([^"]*)"/.exec(list)?.[1] ?? '';
  } catch {
    return '';
  }
}

function terminate(pid: number, platform: NodeJS.Platform): void {
  try {
    // On Windows the recorded process may be a launcher, and the server its child.
    if (platform === 'win32') run('taskkill', ['/pid', String(pid), '/f', '/t']);
    else process.kill(pid, 'SIGTERM');
  } catch {
    // It has just ended, or isn't ours.
  }
}
