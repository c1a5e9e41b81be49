/*
 * Downloads, checks, unpacks and installs the Vulkan build of llama-server into the `bin` folder,
 * and deletes it again. The machine's platform and processor pick an entry of the table, whose
 * patterns choose the release's archive, the program and the libraries; a machine without an entry
 * can't download. `#download` exists only while a download runs: it carries the abort signal and
 * also keeps a second download or a deletion from working in the folder at the same time.
 */
import { existsSync } from 'node:fs';
import { chmod, copyFile, mkdir, readdir, rename, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { debugLogger } from '../../base/debugLogger.ts';
import {
  checkDiskSpace,
  cleanupStaleDownloads,
  createDownloadSignal,
  type DownloadError,
  type DownloadOptions,
  describeLackOfSpace,
  downloadFile,
} from '../../base/downloadUtils.ts';
import { extractArchive } from '../../base/extractArchive.ts';
import { findFile, findFiles } from '../../base/findFiles.ts';
import type { LlamaVulkanStatus } from '../common/llamaBuildChannels.ts';
import { checkIntegrity, fetchReleaseAssets } from './llamaRelease.ts';

interface VulkanAsset {
  /** Of the release's file. Its name becomes a path, so it may lead nowhere else. */
  assetPattern: RegExp;
  /**
   * The program has one name in the archive and another once installed, so that it can lie beside
   * a `llama-server` of another build.
   */
  binaryName: string;
  outputName: string;
  libPattern: RegExp;
}

const VULKAN_ASSETS: Record<string, VulkanAsset> = {
  'win32-x64': {
    assetPattern: /^llama-[^/\\]*-bin-win-vulkan-x64\.zip$/,
    binaryName: 'llama-server.exe',
    outputName: 'llama-server-vulkan.exe',
    libPattern: /\.dll$/i,
  },
  'linux-x64': {
    assetPattern: /^llama-[^/\\]*-bin-ubuntu-vulkan-x64\.tar\.gz$/,
    binaryName: 'llama-server',
    outputName: 'llama-server-vulkan',
    libPattern: /\.so(\.\d+)*$/,
  },
};

/** Where the release doesn't tell. */
const USUAL_SIZE = 100_000_000;

/** Installs the server's build for graphics cards, from the latest release of llama.cpp. */
export class LlamaVulkanManager {
  readonly #binDir: string;
  /**
   * Undefined where the table has no entry, such as for `darwin-arm64`.
   */
  readonly #build: VulkanAsset | undefined;
  readonly #fetchAssets: typeof fetchReleaseAssets;
  #download?: ReturnType<typeof createDownloadSignal>;

  constructor(
    userDataFolder: string,
    machine = `${process.platform}-${process.arch}`,
    fetchAssets = fetchReleaseAssets,
  ) {
    this.#binDir = join(userDataFolder, 'bin');
    this.#build = VULKAN_ASSETS[machine];
    this.#fetchAssets = fetchAssets;
  }

  getStatus(): LlamaVulkanStatus {
    // The program's file alone counts as proof of an installation, which holds because `#install`
    // places it after its libraries.
    return {
      supported: this.#build !== undefined,
      downloaded: this.#build !== undefined && existsSync(join(this.#binDir, this.#build.outputName)),
      downloading: this.#download !== undefined,
    };
  }

  async download(
    onProgress?: DownloadOptions['onProgress'],
  ): Promise<{ success: true } | { success: false; cancelled: true }> {
    if (this.#download) throw new Error('Download already in progress');
    if (!this.#build) throw new Error('Vulkan not available for this platform');
    // Set before the first `await`, so that of two calls in a row the second already meets the
    // check above.
    this.#download = createDownloadSignal();
    try {
      await this.#fetchAndInstall(this.#build, { onProgress, signal: this.#download.signal });
      return { success: true };
    } catch (error) {
      // A cancelled download is a normal result and not an error; other failures reach the caller.
      if ((error as DownloadError).isAbort) return { success: false, cancelled: true };
      throw error;
    } finally {
      this.#download = undefined;
    }
  }

  /** Says whether there was a download to cancel. */
  cancelDownload(): boolean {
    // A second call while the first cancellation is still winding down gives false.
    if (!this.#download || this.#download.signal.aborted) return false;
    this.#download.abort();
    return true;
  }

  async deleteBinary(): Promise<{ success: true; deletedCount?: number }> {
    if (!this.#build) return { success: true };
    if (this.#download) throw new Error('Download already in progress');
    const { outputName, libPattern } = this.#build;
    // A folder that doesn't exist yet counts as empty.
    const names = await readdir(this.#binDir).catch(() => []);
    // Libraries are known by their ending alone, such as `libllama.so` or `libllama.so.0.1` on
    // Linux, so others of that kind in the folder go as well.
    const installed = names.filter((name) => name === outputName || libPattern.test(name));
    for (const name of installed) await rm(join(this.#binDir, name)).catch(() => {});
    debugLogger.info('Vulkan llama-server deleted', { deletedCount: installed.length });
    return { success: true, deletedCount: installed.length };
  }

  async #fetchAndInstall(build: VulkanAsset, options: DownloadOptions): Promise<void> {
    await mkdir(this.#binDir, { recursive: true });
    await cleanupStaleDownloads(this.#binDir);
    const asset = (await this.#fetchAssets()).find(({ name }) => build.assetPattern.test(name));
    if (!asset) throw new Error('Vulkan binary not found in latest release');

    // The archive, what it holds, and the copy that is installed.
    const required = (asset.size || USUAL_SIZE) * 2.5;
    // An archive of 40,000,000 bytes asks for 100,000,000 free ones; a size that is missing or 0
    // counts as `USUAL_SIZE` and asks for 250,000,000.
    const { ok, availableBytes } = await checkDiskSpace(this.#binDir, required);
    if (!ok) throw new Error(describeLackOfSpace(required, availableBytes));

    const archive = join(this.#binDir, asset.name);
    await downloadFile(asset.browser_download_url, archive, { ...options, expectedSize: asset.size });
    const unpacked = join(this.#binDir, `temp-extract-${Date.now()}`);
    try {
      // Checked before unpacking, so nothing from an archive that fails the check gets into the
      // folder for programs.
      await checkIntegrity(archive, asset);
      await mkdir(unpacked);
      await extractArchive(archive, unpacked);
      await this.#install(build, unpacked);
    } finally {
      // Runs after success and failure alike. Errors are swallowed here, since one thrown from
      // `finally` would replace the outcome of the installation.
      for (const left of [unpacked, archive])
        await rm(left, { recursive: true, force: true }).catch(() => {});
    }
  }

  /** The program comes last: while it is there, so are its libraries. */
  async #install({ binaryName, outputName, libPattern }: VulkanAsset, unpacked: string): Promise<void> {
    // Looked for before anything is copied, so an archive without the program leaves an earlier
    // installation as it was.
    const program = await findFile(unpacked, binaryName);
    if (!program) throw new Error(`${binaryName} not found in archive`);
    // Subfolders of the archive are dropped: each library lands directly beside the program under
    // its bare file name.
    for (const library of await findFiles(unpacked, libPattern))
      await this.#place(library, basename(library));
    await this.#place(program, outputName);
    debugLogger.info('Vulkan llama-server installed', { path: join(this.#binDir, outputName) });
  }

  /** Nobody finds half a file under its name. */
  async #place(file: string, name: string): Promise<void> {
    const path = join(this.#binDir, name);
    // The copy gets its permissions under the temporary name, and only then its real one. Both
    // names are in the same folder, so the rename never has to cross to another disk, where it
    // would fail.
    await copyFile(file, `${path}.tmp`);
    await chmod(`${path}.tmp`, 0o755);
    await rename(`${path}.tmp`, path);
  }
}
