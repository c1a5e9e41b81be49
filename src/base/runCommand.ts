import { TIMEOUTS } from './processUtils.ts';
import { runTool, ToolError } from './runTool.ts';

/** The only programs that may run through a shell. */
const SAFE_SHELL_COMMANDS = ['brew', 'apt', 'yum', 'pacman'];

// biome-ignore lint/suspicious/noControlCharactersInRegex: a line break starts another command
const DANGEROUS_CHARACTERS = /[;&|`$<>\x00-\x1f\x7f]/;

/** Has the shell find the program, and leaves each argument whole. */
const THROUGH_SHELL = ['sh', '-c', 'exec "$0" "$@"'];

function validateCommand(program: string, args: string[], shell: boolean): void {
  if (shell && !SAFE_SHELL_COMMANDS.includes(program)) {
    throw new Error(`Shell execution not allowed for command: ${program}`);
  }
  if (args.some((argument) => DANGEROUS_CHARACTERS.test(argument))) {
    throw new Error('Command arguments contain potentially dangerous characters');
  }
}

/** `runTool` for a command whose arguments somebody else chose. */
export async function runCommand(
  program: string,
  args: string[] = [],
  { timeout = TIMEOUTS.COMMAND as number, shell = false } = {},
): Promise<{ success: true; output: string }> {
  validateCommand(program, args, shell);
  const [command = '', ...words] = [...(shell ? THROUGH_SHELL : []), program, ...args];
  try {
    return { success: true, output: await runTool(command, words, { limitMs: timeout, isGentle: true }) };
  } catch (error) {
    if (!(error instanceof ToolError)) throw error;
    const { exitCode, complaint } = error;
    if (exitCode === undefined) throw new Error(`Command timed out after ${timeout}ms`);
    throw new Error(complaint || `Command failed with code ${exitCode}`);
  }
}
