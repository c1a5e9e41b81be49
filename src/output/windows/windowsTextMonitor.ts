import { spawn } from 'node:child_process';
import { killProcess, resolveBinaryPath } from '../../base/processUtils.ts';
import { askTool } from '../../base/runTool.ts';

const WIN32_EDIT_FIELD_PROBE_TIMEOUT_MS = 600;
const START_SURFACE_LIMIT_MS = 500;
/** The program waits for a line, but doesn't look at it. */
const PROBE_LENGTH = 200;

const findTextMonitor = () => resolveBinaryPath('windows-text-monitor.exe');

/** Whether an edit field has the focus; null when that can't be told. Never fails. */
export function detectWindowsEditableTarget(
  text: string,
  program = findTextMonitor(),
): Promise<boolean | null> {
  if (!program) return Promise.resolve(null);
  return new Promise((resolve) => {
    const child = spawn(program, [], { stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true });
    const answer = (isEditable: boolean | null) => {
      clearTimeout(limit);
      resolve(isEditable);
      killProcess(child, 'SIGKILL'); // it would go on watching the field
    };
    const limit = setTimeout(answer, WIN32_EDIT_FIELD_PROBE_TIMEOUT_MS, null);
    child.once('error', () => answer(null));
    child.once('close', () => answer(null));
    let printed = '';
    child.stdout.setEncoding('utf8').on('data', (more: string) => {
      printed += more;
      const [line = '', rest] = printed.split('\n', 2);
      if (rest !== undefined) answer(judge(line.trim()));
    });
    child.stdin.on('error', () => {}); // it has ended already
    child.stdin.end(`${text.slice(0, PROBE_LENGTH).replace(/\r?\n/g, ' ')}\n`);
  });
}

function judge(line: string): boolean | null {
  if (line.startsWith('INITIAL_VALUE')) return true;
  return line === 'NO_ELEMENT' || line === 'NO_VALUE' ? false : null;
}

/** Whether the Start menu or the search is open. */
export async function isWindowsStartSurfaceForeground(program = findTextMonitor()): Promise<boolean> {
  if (!program) return false;
  const options = { limitMs: START_SURFACE_LIMIT_MS };
  return (await askTool(program, ['--foreground-start-surface'], options)) === 'START_SURFACE:1';
}
