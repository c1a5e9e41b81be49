import { execFile } from 'node:child_process';
import { mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isExecutable } from '../../base/processUtils.ts';
import type { Failure } from '../../bridge/outcome.ts';
import { findCommand } from './findCommand.ts';

const failure = (what: string, error: unknown): Failure => ({
  success: false,
  error: `${what} failed: ${(error as Error).message}`,
});

/** Knows the `llama-server` that somebody installed outside the application. */
export class LlamaCppInstaller {
  readonly #name: string;
  readonly #installedPath: string;
  readonly #platform: NodeJS.Platform;

  constructor(userDataFolder: string, platform = process.platform) {
    this.#platform = platform;
    this.#name = platform === 'win32' ? 'llama-server.exe' : 'llama-server';
    this.#installedPath = join(userDataFolder, 'llama-cpp', this.#name);
  }

  /** One that can be called by its name comes first. */
  async getBinaryPath(): Promise<string | undefined> {
    const command = await findCommand(this.#name, this.#platform);
    return command ?? (isExecutable(this.#installedPath, this.#platform) ? this.#installedPath : undefined);
  }

  async check(): Promise<{ isInstalled: boolean; version: string | null }> {
    const path = await this.getBinaryPath();
    return { isInstalled: path !== undefined, version: path ? await versionOf(path) : null };
  }

  async install(): Promise<Failure> {
    try {
      await mkdir(dirname(this.#installedPath), { recursive: true });
    } catch (error) {
      return failure('Installation', error);
    }
    return {
      success: false,
      error:
        'Please install llama.cpp manually using Homebrew (macOS): brew install llama.cpp, or ensure the llama-server binary is bundled with the app.',
    };
  }

  async uninstall(): Promise<{ success: true } | Failure> {
    try {
      await rm(this.#installedPath);
      return { success: true };
    } catch (error) {
      return failure('Uninstall', error);
    }
  }
}

/** Null where it can't even be started. */
export function versionOf(program: string): Promise<string | null> {
  return new Promise((resolve) => {
    execFile(program, ['--version'], { timeout: 5000, windowsHide: true }, (error, stdout, stderr) => {
      if (typeof error?.code === 'string') return resolve(null);
      // Today's writes it where errors go.
      resolve(/version:\s*(\S+)/i.exec(stdout + stderr)?.[1] ?? 'unknown');
    });
  });
}
