/*
 * Installs `llama-cli` into a `llama-cpp` folder under the user's data and answers where it is and
 * which version it has. `install` turns the download address into an outcome by way of `#install`,
 * which downloads, checks, unpacks and verifies in that order. Public callers get failures of
 * installing and removing as an `Outcome`, not as an exception. Platform, architecture, download
 * address and asset list can be replaced through the constructor.
 */
import { chmod, mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { debugLogger } from '../../base/debugLogger.ts';
import { type DownloadError, downloadFile } from '../../base/downloadUtils.ts';
import { extractArchive } from '../../base/extractArchive.ts';
import { findOnPath, isExecutable } from '../../base/processUtils.ts';
import { type Outcome, outcomeOf } from '../../bridge/outcome.ts';
import { versionOf } from '../server/llamaCppInstaller.ts';
import { programFile } from '../server/llamaPrograms.ts';
import { checkIntegrity, fetchReleaseAssets } from '../server/llamaRelease.ts';

const DOWNLOADS = 'https://github.com/vessardin/llama.cpp/releases/latest/download';

interface Source {
  platform?: NodeJS.Platform;
  arch?: string;
  downloads?: string;
  fetchAssets?: typeof fetchReleaseAssets;
}

/** Fetches `llama-cli` for machines that lack it. */
export class CommandLineInstaller {
  readonly #installDir: string;
  readonly #platform: NodeJS.Platform;
  readonly #arch: string;
  readonly #downloads: string;
  readonly #fetchAssets: typeof fetchReleaseAssets;

  constructor(
    userDataFolder: string,
    {
      platform = process.platform,
      arch = process.arch,
      downloads = DOWNLOADS,
      fetchAssets = fetchReleaseAssets,
    }: Source = {},
  ) {
    this.#installDir = join(userDataFolder, 'llama-cpp');
    this.#platform = platform;
    this.#arch = arch;
    this.#downloads = downloads;
    this.#fetchAssets = fetchAssets;
  }

  /** Where a program of llama.cpp is, or would be, once it is installed. */
  pathOf = (program: string): string => join(this.#installDir, programFile(program, this.#platform));

  isInstalled(): boolean {
    return isExecutable(this.pathOf('llama-cli'), this.#platform);
  }

  /**
   * Looks on the PATH only, while `isInstalled` looks only in the installer's own folder; neither
   * implies the other.
   */
  checkSystemInstallation(): boolean {
    return findOnPath(programFile('llama-cli', this.#platform)) !== undefined;
  }

  async getVersion(): Promise<string | null> {
    return this.isInstalled() ? versionOf(this.pathOf('llama-cli')) : null;
  }

  /**
   * Throws on a platform without an entry. On macOS, every architecture but `arm64` gets the x64
   * archive.
   */
  getDownloadUrl(): string {
    const assets: Partial<Record<NodeJS.Platform, string>> = {
      darwin: `llama-${this.#arch === 'arm64' ? 'arm64' : 'x64'}-apple-darwin.zip`,
      linux: 'llama-x64-linux.tar.gz',
      win32: 'llama-x64-windows.zip',
    };
    const asset = assets[this.#platform];
    if (!asset) throw new Error(`Unsupported platform: ${this.#platform}`);
    return `${this.#downloads}/${asset}`;
  }

  async install(): Promise<Outcome> {
    if (this.isInstalled()) return { success: true };
    // The address is worked out inside the callback, so an unsupported platform also ends as a
    // failed outcome.
    const outcome = await outcomeOf(() => this.#install(this.getDownloadUrl()));
    if (!outcome.success) debugLogger.error('Installing llama-cli failed', { error: outcome.error });
    return outcome;
  }

  uninstall(): Promise<Outcome> {
    // With `force`, a folder that does not exist counts as removed.
    return outcomeOf(() => rm(this.#installDir, { recursive: true, force: true }));
  }

  async #install(url: string): Promise<void> {
    await mkdir(this.#installDir, { recursive: true });
    const archive = join(this.#installDir, url.endsWith('.zip') ? 'llama.zip' : 'llama.tar.gz');
    debugLogger.info('Downloading llama.cpp', { url });
    // An HTTP error is reworded to show its status; other failures pass unchanged.
    await downloadFile(url, archive).catch((error: DownloadError) => {
      if (!error.isHttpError) throw error;
      throw new Error(`Download failed with status: ${error.statusCode}`);
    });
    try {
      const assets = await this.#fetchAssets();
      // Comes before extraction, so a failed check leaves nothing unpacked. The slash makes the
      // whole file name match, not just its ending.
      await checkIntegrity(
        archive,
        assets.find(({ name }) => url.endsWith(`/${name}`)),
      );
      debugLogger.info('Extracting archive...');
      await extractArchive(archive, this.#installDir);
    } finally {
      // Runs after success and failure alike, so the archive does not stay beside the programs.
      await rm(archive, { force: true });
    }
    const program = this.pathOf('llama-cli');
    if (this.#platform !== 'win32') await chmod(program, 0o755).catch(() => {}); // the next line tells why
    // Also catches an archive that unpacked well but held no `llama-cli` at the expected place.
    if (!this.isInstalled()) throw new Error('Installation verification failed');
  }
}
