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

/** By process. A young one may still take another name, so what is read at the second look counts for good. */
let settledNames = new Map<string, string>();
let lastSeen = new Set<string>();

/** A program that lists them would cost ten times as much, and reading every name at each look three times. */
function listFromKernel(): string[] {
  const ids = readdirSync('/proc').filter((name) => /^\d+$/.test(name));
  const names = new Map(ids.map((id) => [id, settledNames.get(id) ?? readName(id)]));
  settledNames = new Map([...names].filter(([id]) => lastSeen.has(id)));
  lastSeen = new Set(ids);
  return [...names.values()];
}

/** Empty when it has ended meanwhile. */
const readName = (id: string): string => readText(`/proc/${id}/comm`)?.trim().toLowerCase() ?? '';
