import { spawn } from 'node:child_process';
import { GRACEFUL_STOP_TIMEOUT_MS, killProcess, TIMEOUTS } from './processUtils.ts';

/** The only programs that may run through a shell. */
export const SAFE_SHELL_COMMANDS = ['brew', 'apt', 'yum', 'pacman'];

// biome-ignore lint/suspicious/noControlCharactersInRegex: a line break starts another command
const DANGEROUS_CHARACTERS = /[;&|`$<>\x00-\x1f\x7f]/;

const quote = (argument: string) => `'${argument.replaceAll("'", `'\\''`)}'`;

function validateCommand(program: string, args: string[], shell: boolean): void {
  if (shell && !SAFE_SHELL_COMMANDS.includes(program)) {
    throw new Error(`Shell execution not allowed for command: ${program}`);
  }
  if (args.some((argument) => DANGEROUS_CHARACTERS.test(argument))) {
    throw new Error('Command arguments contain potentially dangerous characters');
  }
}

/** Runs a program to its end and gives what it printed; fails with what it complained about. */
export async function runCommand(
  program: string,
  args: string[] = [],
  { timeout = TIMEOUTS.COMMAND as number, shell = false } = {},
): Promise<{ success: true; output: string }> {
  validateCommand(program, args, shell);
  const child = shell
    ? spawn([program, ...args.map(quote)].join(' '), { shell: true, stdio: ['ignore', 'pipe', 'pipe'] })
    : spawn(program, args, { stdio: ['ignore', 'pipe', 'pipe'] });

  let output = '';
  let complaint = '';
  child.stdout.setEncoding('utf8').on('data', (text) => (output += text));
  child.stderr.setEncoding('utf8').on('data', (text) => (complaint += text));

  return await new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      killProcess(child);
      setTimeout(() => killProcess(child, 'SIGKILL'), GRACEFUL_STOP_TIMEOUT_MS).unref();
      reject(new Error(`Command timed out after ${timeout}ms`));
    }, timeout);
    child.once('error', reject);
    child.once('close', (code) => {
      if (code === 0) resolve({ success: true, output });
      else reject(new Error(complaint || `Command failed with code ${code}`));
    });
    for (const end of ['error', 'close']) child.once(end, () => clearTimeout(timer));
  });
}
