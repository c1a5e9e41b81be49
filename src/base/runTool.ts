import { spawn } from 'node:child_process';
import { gracefulStopProcess, killProcess } from './processUtils.ts';

interface ToolOptions {
  limitMs: number;
  /** What outlives its limit is asked to end before it is made to: it may have work to clean up. */
  isGentle?: boolean;
  /** Written to the tool's standard input. */
  input?: string | Uint8Array;
  /** How a passed time limit names what took too long; default: the tool. */
  what?: string;
  env?: NodeJS.ProcessEnv;
}

/** The tool ran, and failed. */
export class ToolError extends Error {
  /** Its exit code, null when a signal ended it; undefined when it outlived its limit. */
  readonly exitCode: number | null | undefined;
  /** What it printed as its errors. */
  readonly complaint: string;

  constructor(message: string, exitCode?: number | null, complaint = '') {
    super(message);
    this.exitCode = exitCode;
    this.complaint = complaint;
  }
}

/**
 * Runs an outside program and gives what it printed; fails with a text for people when it can't be started,
 * exits with another code than 0 or outlives its limit.
 *
 * With `input` the output isn't read: clipboard tools leave a child behind that serves the selection and keeps
 * the output open for as long.
 */
export function runTool(command: string, args: string[], options: ToolOptions): Promise<string> {
  const { limitMs, isGentle, input, what = command, env } = options;
  return new Promise((resolve, reject) => {
    const output = input === undefined ? 'pipe' : 'ignore';
    const child = spawn(command, args, {
      env,
      stdio: [input === undefined ? 'ignore' : 'pipe', output, output],
      windowsHide: true,
    });
    let printed = '';
    let complaint = '';
    child.stdout?.setEncoding('utf8').on('data', (text: string) => {
      printed += text;
    });
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      complaint += text;
    });

    const limit = setTimeout(() => {
      reject(new ToolError(`${what} timed out`));
      if (isGentle) void gracefulStopProcess(child);
      else killProcess(child, 'SIGKILL');
    }, limitMs);
    child.once('error', (error) => {
      clearTimeout(limit);
      reject(error);
    });
    child.once('close', (code) => {
      clearTimeout(limit);
      if (code === 0) return resolve(printed);
      const reason = complaint.trim();
      reject(new ToolError(`${command} exited with code ${code}${reason && `: ${reason}`}`, code, complaint));
    });

    // A tool that ends without reading closes the pipe; its exit code tells the rest.
    child.stdin?.on('error', () => {});
    child.stdin?.end(input);
  });
}

/** What a probe learns from a tool: its trimmed output, or nothing when it can't tell. */
export async function askTool(
  command: string,
  args: string[],
  options: ToolOptions,
): Promise<string | undefined> {
  const printed = await runTool(command, args, options).catch(() => '');
  return printed.trim() || undefined;
}
