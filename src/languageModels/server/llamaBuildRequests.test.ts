/*
 * Tests the requests about server builds from the handler down to the files, with real archives, a
 * real settings file and a local hub for the download. publish packs an archive and describes it
 * as a release asset, and open builds the handlers around that asset and the temporary folder. The
 * server is a plain object and stopping it is a mock, so tests can see when paths are forgotten
 * and how often a stop is asked for. Programs installed by hand are played by small shell scripts.
 */
import { createHash } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { create } from 'tar';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { startModelHub } from '../../../test/modelHub.ts';
import { EnvironmentManager } from '../../base/environmentManager.ts';
import type { Sender } from '../../shell/contract.ts';
import { llamaBuildRequests } from './llamaBuildRequests.ts';
import { LlamaCppInstaller } from './llamaCppInstaller.ts';
import type { ReleaseAsset } from './llamaRelease.ts';
import { LlamaVulkanManager } from './llamaVulkanManager.ts';
import { findGpu } from './vulkanDetection.ts';

let folder: string;
let hub: Awaited<ReturnType<typeof startModelHub>>;
let asset: ReleaseAsset;
let env: NodeJS.ProcessEnv;
/**
 * With this backend active, the handlers have to stop the server before they touch its files.
 */
const server = { activeBackend: 'vulkan' as const, cachedServerBinaryPaths: {} as object | undefined };
const stopServer = vi.fn(async () => {});

const progress = vi.fn();
const window = { isDestroyed: () => false, page: { send: progress } };
const sender = { window } as unknown as Sender;

/**
 * The list of releases is read from asset when a handler asks for it, so a test may change asset
 * first. A macOS archive stands ahead of the right one, so taking the first entry would be wrong.
 */
const open = (machine = 'linux-x64') =>
  llamaBuildRequests({
    models: { stopServer },
    server,
    vulkan: new LlamaVulkanManager(folder, machine, async () => [
      { ...asset, name: 'llama-b1-bin-macos.zip' },
      asset,
    ]),
    installer: new LlamaCppInstaller(folder),
    settings: new EnvironmentManager(folder, env),
  });
/**
 * Sorted, since the order of a directory listing is not fixed.
 */
const installed = () => readdirSync(join(folder, 'bin')).sort();

/** A release whose archive holds these files. */
async function publish(files: Record<string, string>) {
  const content = mkdtempSync(join(folder, 'content-'));
  mkdirSync(join(content, 'build/bin'), { recursive: true });
  for (const [name, text] of Object.entries(files)) writeFileSync(join(content, 'build/bin', name), text);
  // A link with a relative target, as shared libraries on Linux often have; it must still lead to
  // the library after installation.
  symlinkSync('libggml.so.1.2', join(content, 'build/bin/libggml.so'));
  const archive = join(folder, 'archive.tar.gz');
  await create({ file: archive, cwd: content, gzip: true }, ['build']);
  // The archive has to be complete here, because the hub's content and the digest below are both
  // read from it.
  hub = await startModelHub(readFileSync(archive));
  asset = {
    name: 'llama-b4589-bin-ubuntu-vulkan-x64.tar.gz',
    size: 1000,
    browser_download_url: hub.address,
    digest: `sha256:${createHash('sha256').update(readFileSync(archive)).digest('hex')}`,
  };
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'vorlen-builds-'));
  // Set at first so that tests can tell success, which removes it, from a failed download, which
  // leaves it.
  env = { LLAMA_GPU_BACKEND: 'cpu' };
  server.cachedServerBinaryPaths = {};
  await publish({ 'llama-server': 'program', 'libggml.so.1.2': 'library', 'llama-bench': 'other' });
});

afterEach(() => {
  hub.close();
  rmSync(folder, { recursive: true });
  vi.unstubAllEnvs();
  vi.clearAllMocks();
});

describe('the build for graphics cards', () => {
  test('is installed with its libraries, found by the next start, and deleted again', async () => {
    const requests = open();
    expect(await requests.downloadLlamaVulkanBinary(sender)).toEqual({ success: true });
    // The server has a name of its own here, its libraries keep theirs, and llama-bench is left
    // out.
    expect(installed()).toEqual(['libggml.so', 'libggml.so.1.2', 'llama-server-vulkan']);
    expect(readFileSync(join(folder, 'bin/libggml.so'), 'utf8')).toBe('library');
    expect(progress).toHaveBeenLastCalledWith(
      'llama-vulkan-download-progress',
      expect.objectContaining({ percentage: 100 }),
    );
    expect(env).toEqual({ LLAMA_VULKAN_ENABLED: 'true' });
    expect(readFileSync(join(folder, '.env'), 'utf8')).toContain('LLAMA_VULKAN_ENABLED=true');
    expect(server.cachedServerBinaryPaths).toBeUndefined();
    // Once before the download to free the files, and once after it so that the new build gets
    // started.
    expect(stopServer).toHaveBeenCalledTimes(2);
    expect(await requests.getLlamaVulkanStatus(sender)).toEqual({
      supported: true,
      downloaded: true,
      downloading: false,
    });

    // Filled again because the download has emptied it; otherwise the check after deleting would
    // prove nothing.
    server.cachedServerBinaryPaths = {};
    // Three files: the program and both names of the library.
    expect(await requests.deleteLlamaVulkanBinary(sender)).toEqual({ success: true, deletedCount: 3 });
    expect(installed()).toEqual([]);
    expect(env).toEqual({});
    expect(server.cachedServerBinaryPaths).toBeUndefined();
  });

  test('is downloaded once at a time, and a cancelled download leaves nothing', async () => {
    const requests = open();
    expect(await requests.cancelLlamaVulkanDownload(sender)).toEqual({ success: false });
    hub.holdAt = 100;
    const download = requests.downloadLlamaVulkanBinary(sender);
    // Waits for the first progress, so that the download is surely under way when the next
    // requests come.
    await vi.waitUntil(() => progress.mock.calls.length > 0);
    const refusal = { success: false, error: 'Download already in progress' };
    expect(await requests.downloadLlamaVulkanBinary(sender)).toEqual(refusal);
    // Deleting is refused as well while a download runs.
    expect(await requests.deleteLlamaVulkanBinary(sender)).toEqual(refusal);
    expect(await requests.cancelLlamaVulkanDownload(sender)).toEqual({ success: true });
    expect(await download).toEqual({ success: false, cancelled: true });
    expect(installed()).toEqual([]);
    // Neither the cancelled download nor the refused deletion has touched the settings.
    expect(env).toEqual({ LLAMA_GPU_BACKEND: 'cpu' });
  });

  // Each row changes one field of a good asset and gives a part of the expected error. For the
  // size, 1e15 bytes must be reported as 2,500,000,000 MB, which is two and a half times the
  // archive. The second name begins and ends like a proper one but has path steps in between.
  test.each<[what: string, published: Partial<ReleaseAsset>, error: string]>([
    [
      'another system’s',
      { name: 'llama-b1-bin-win-vulkan-x64.zip' },
      'Vulkan binary not found in latest release',
    ],
    [
      'one that leads elsewhere',
      { name: 'llama-/../../../x-bin-ubuntu-vulkan-x64.tar.gz' },
      'Vulkan binary not found',
    ],
    ['one that is too large', { size: 1e15 }, 'Not enough disk space. Need ~2500000000MB, only '],
    [
      'one that somebody changed',
      { digest: `sha256:${'0'.repeat(64)}` },
      'The archive failed its integrity check',
    ],
  ])('is not taken from an archive like %s', async (_what, published, error) => {
    Object.assign(asset, published);
    const answer = await open().downloadLlamaVulkanBinary(sender);
    expect(answer).toEqual({ success: false, error: expect.stringContaining(error) });
    expect(installed()).toEqual([]);
  });

  test('is not half installed from an archive without it', async () => {
    // publish puts a new hub into the variable, and afterEach closes only the one it finds there.
    hub.close();
    await publish({ 'libggml.so.1.2': 'library' });
    expect(await open().downloadLlamaVulkanBinary(sender)).toEqual({
      success: false,
      error: 'llama-server not found in archive',
    });
    // The library was in the archive, yet it isn't left behind without its program.
    expect(installed()).toEqual([]);
  });

  test('does not exist for every machine', async () => {
    const requests = open('darwin-arm64');
    expect(await requests.getLlamaVulkanStatus(sender)).toEqual({
      supported: false,
      downloaded: false,
      downloading: false,
    });
    expect(await requests.downloadLlamaVulkanBinary(sender)).toEqual({
      success: false,
      error: 'Vulkan not available for this platform',
    });
    expect(await requests.deleteLlamaVulkanBinary(sender)).toEqual({ success: true });
    // Deleting clears the settings even where there was no build to delete.
    expect(env).toEqual({});
  });
});

test('a graphics card is told from a processor that plays one', () => {
  const device = (type: string, name: string) =>
    `GPU0:\n\tapiVersion         = 1.3.255\n\tdeviceType         = PHYSICAL_DEVICE_TYPE_${type}\n\tdeviceName         = ${name}\n\tdriverID           = 1\n`;
  // llvmpipe draws on the processor and reports itself as a CPU device, so it doesn't count as a
  // graphics card.
  const processor = device('CPU', 'llvmpipe (LLVM 15.0.6, 256 bits)');
  expect(findGpu(processor)).toEqual({ available: false, reason: expect.any(String) });
  const card = device('DISCRETE_GPU', 'Some Card 7');
  // The processor comes first in the list, so the search must go on past it.
  expect(findGpu(processor + card)).toEqual({ available: true, deviceName: 'Some Card 7' });
});

describe('a llama.cpp that was installed by hand', () => {
  // Writes a shell script under the program's name; the mode decides whether it can be run.
  const addProgram = (place: string, script: string, mode = 0o755) => {
    mkdirSync(join(folder, place), { recursive: true });
    writeFileSync(join(folder, place, 'llama-server'), `#!/bin/sh\n${script}\n`, { mode });
  };

  // The version is found on either output stream. A program that fails without naming one still
  // counts as installed, with an unknown version, while one outside both the folder and PATH isn't
  // found.
  test.each([
    ['llama-cpp', 'echo "version: 4589 (a1b2c3)"', { isInstalled: true, version: '4589' }],
    ['llama-cpp', 'echo "version: 0.4.0 (build 1)" >&2', { isInstalled: true, version: '0.4.0' }],
    ['path', 'echo Hello; exit 1', { isInstalled: true, version: 'unknown' }],
    ['elsewhere', 'echo "version: 1"', { isInstalled: false, version: null }],
  ])('in %s, where %s, is %j', async (place, script, answer) => {
    // The system folders stay in PATH, as the scripts and the search for a command need their
    // tools.
    vi.stubEnv('PATH', `${folder}/path:/usr/bin:/bin`);
    addProgram(place, script);
    expect(await open().llamaCppCheck(sender)).toEqual(answer);
  });

  test('is deleted where it is ours; nothing is ever installed', async () => {
    vi.stubEnv('PATH', '/usr/bin:/bin');
    const requests = open();
    expect(await requests.llamaCppInstall(sender)).toMatchObject({
      success: false,
      error: /^Please install/,
    });
    expect(readdirSync(join(folder, 'llama-cpp'))).toEqual([]);
    // Without the right to execute, the file doesn't count as installed, but uninstalling still
    // removes it.
    addProgram('llama-cpp', '', 0o644);
    expect(await requests.llamaCppCheck(sender)).toEqual({ isInstalled: false, version: null });
    expect(await requests.llamaCppUninstall(sender)).toEqual({ success: true });
    expect(existsSync(join(folder, 'llama-cpp/llama-server'))).toBe(false);
    // The file is gone by now, so the second attempt reports the missing file instead of success.
    expect(await requests.llamaCppUninstall(sender)).toEqual({
      success: false,
      error: expect.stringMatching(/^Uninstall failed: ENOENT/),
    });
  });
});
