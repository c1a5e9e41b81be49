import { existsSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { replaceFile } from '../../base/files.ts';

/** Desktops have no hidden way to start a program, so it is told. */
export const HIDDEN = '--hidden';
/** Ends the application that runs, in place of a start. */
export const QUIT = '--quit';

/** What starts the application anew, as `npm start` does; what it was told for this one run is left out. */
export function startCommand({ env, argv }: Pick<NodeJS.Process, 'env' | 'argv'> = process): string[] {
  if (env.VORLEN_PACKAGED) return [env.VORLEN_PACKAGED];
  const cache = env.NODE_COMPILE_CACHE;
  const surroundings = cache ? ['/usr/bin/env', 'LOG_LEVEL=error', `NODE_COMPILE_CACHE=${cache}`] : [];
  return [...surroundings, ...argv.slice(0, 2)];
}

/** A file by which the desktop knows a program: its groups, and what stands in each. */
type Entry = Record<string, Record<string, string>>;

export class DesktopEntry {
  readonly #path: string;

  constructor(path: string) {
    this.#path = path;
  }

  exists(): boolean {
    return existsSync(this.#path);
  }
  /** One that says the same already is left alone: after each change the desktop reads all of them anew. */
  async write(entry: Entry): Promise<void> {
    await mkdir(dirname(this.#path), { recursive: true });
    const lines = Object.entries(entry).flatMap(([group, values]) => [
      `[${group}]`,
      ...Object.entries(values).map(([key, value]) => `${key}=${value.replaceAll('\\', '\\\\')}`),
    ]);
    replaceFile(this.#path, `${lines.join('\n')}\n`);
  }
  async remove(): Promise<void> {
    await rm(this.#path, { force: true });
  }
}

/** A command as `Exec` has it. */
export const commandLine = (command: string[]): string =>
  command.map((argument) => `"${argument.replace(/[\\"`$]/g, '\\$&')}"`.replaceAll('%', '%%')).join(' ');
