import { existsSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';

/** Desktops have no hidden way to start a program, so it is told. */
export const HIDDEN = '--hidden';

/** What starts the application anew; what it was told for this one run is left out. */
export function startCommand({ env, argv }: Pick<NodeJS.Process, 'env' | 'argv'> = process): string[] {
  if (env.VORLEN_PACKAGED) return [env.VORLEN_PACKAGED];
  const cache = env.NODE_COMPILE_CACHE;
  return [...(cache ? ['/usr/bin/env', `NODE_COMPILE_CACHE=${cache}`] : []), ...argv.slice(0, 2)];
}

/** The desktop starts every entry in the user's autostart folder at login. */
export class LoginEntry {
  readonly #path: string;

  constructor(path: string) {
    this.#path = path;
  }

  exists(): boolean {
    return existsSync(this.#path);
  }
  async write(name: string, command: string[]): Promise<void> {
    await mkdir(dirname(this.#path), { recursive: true });
    const lines = [
      '[Desktop Entry]',
      'Type=Application',
      `Name=${name}`,
      `Exec=${command.map(quoted).join(' ')}`,
    ];
    await writeFile(this.#path, `${lines.join('\n')}\n`);
  }
  async remove(): Promise<void> {
    await rm(this.#path, { force: true });
  }
}

/** An argument of `Exec`: quoted like a shell's, then escaped once more as any text of the file. */
const quoted = (argument: string) =>
  `"${argument.replace(/[\\"`$]/g, '\\$&')}"`.replaceAll('\\', '\\\\').replaceAll('%', '%%');
