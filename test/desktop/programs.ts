import { type ChildProcess, execFile } from 'node:child_process';
import { createInterface } from 'node:readline';
import { promisify } from 'node:util';

const run = promisify(execFile);

/** Runs a program to its end and gives what it printed. */
export async function output(command: string, args: string[], env: Record<string, string>): Promise<string> {
  const { stdout } = await run(command, args, { env });
  return stdout.trim();
}

/** The first line that a program prints, or the first that matches. */
export function firstLine(program: ChildProcess, pattern = /./): Promise<string> {
  return new Promise((resolve, reject) => {
    const name = program.spawnargs[0];
    program.once('error', reject);
    // What it printed last may come after its exit.
    program.once('close', (code, signal) => reject(new Error(`${name} ended early (${signal ?? code})`)));
    if (!program.stdout) throw new Error(`${name} has no output to read`);
    createInterface(program.stdout).on('line', (line) => pattern.test(line) && resolve(line));
  });
}
