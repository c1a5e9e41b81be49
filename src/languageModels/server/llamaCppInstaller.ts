/*
 * Looks for a `llama-server` on the search path, then in the user's data folder, and asks the one
 * it finds for its version. Installing creates that folder at most and then refuses with
 * instructions, so its result is a failure on either path. Errors of the file system come back as
 * refusals instead of being thrown.
 */
import { execFile } from 'node:child_process';
import { mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { findOnPath, isExecutable } from '../../base/processUtils.ts';
import { type Failure, type Outcome, refuse, SUCCESS } from '../../bridge/outcome.ts';
import { programFile } from './llamaPrograms.ts';

const PROGRAM = programFile('llama-server');

/** Knows the `llama-server` that somebody installed outside the application. */
export class LlamaCppInstaller {
  readonly #installedPath: string;

  constructor(userDataFolder: string) {
    this.#installedPath = join(userDataFolder, 'llama-cpp', PROGRAM);
  }

  /** One that can be called by its name comes first. */
  getBinaryPath(): string | undefined {
    return findOnPath(PROGRAM) ?? (isExecutable(this.#installedPath) ? this.#installedPath : undefined);
  }

  async check(): Promise<{ isInstalled: boolean; version: string | null }> {
    const path = this.getBinaryPath();
    return { isInstalled: path !== undefined, version: path ? await versionOf(path) : null };
  }

  async install(): Promise<Failure> {
    try {
      await mkdir(dirname(this.#installedPath), { recursive: true });
    } catch (error) {
      return refuse(`Installation failed: ${(error as Error).message}`);
    }
    return refuse(
      'Please install llama.cpp manually using Homebrew (macOS): brew install llama.cpp, or ensure the llama-server binary is bundled with the app.',
    );
  }

  async uninstall(): Promise<Outcome> {
    try {
      // Without `force` a missing file is an error, so removing what isn't there is refused. A
      // program found by its name elsewhere stays, and `check` may still report it afterwards.
      await rm(this.#installedPath);
      return SUCCESS;
    } catch (error) {
      return refuse(`Uninstall failed: ${(error as Error).message}`);
    }
  }
}

/** Null where it can't even be started. */
export function versionOf(program: string): Promise<string | null> {
  return new Promise((resolve) => {
    execFile(program, ['--version'], { timeout: 5000, windowsHide: true }, (error, stdout, stderr) => {
      // A failed launch has a string here, such as `ENOENT`. An exit code is a number, so a
      // program that ran and failed still has its output searched.
      if (typeof error?.code === 'string') return resolve(null);
      // Today's writes it where errors go.
      resolve(/version:\s*(\S+)/i.exec(stdout + stderr)?.[1] ?? 'unknown');
    });
  });
}
