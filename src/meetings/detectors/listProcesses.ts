import { readdirSync } from 'node:fs';
import { readText } from '../../base/files.ts';
import { TIMEOUTS } from '../../base/processUtils.ts';
import { runTool } from '../../base/runTool.ts';

/** Names of all running processes, in lower case: on Windows with their `.exe`, on macOS with their path. */
export async function listProcesses(platform = process.platform, env = process.env): Promise<string[]> {
  if (platform === 'linux') return listFromKernel();
  const [command, ...args] =
    platform === 'win32' ? ['tasklist', '/fo', 'csv', '/nh'] : ['ps', '-axo', 'comm='];
  const lines = await runTool(command as string, args, { limitMs: TIMEOUTS.QUICK_CHECK, env });
  return lines
    .toLowerCase()
    .split('\n')
    .map((line) => (platform === 'win32' ? (line.split('"')[1] ?? '') : line.trim()))
    .filter(Boolean);
}

/** A program that lists them would cost ten times as much. */
function listFromKernel(): string[] {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((id) => readText(`/proc/${id}/comm`)?.trim().toLowerCase() ?? []); // it may have ended meanwhile
}
