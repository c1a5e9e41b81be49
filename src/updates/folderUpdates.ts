import { createHash } from 'node:crypto';
import { createReadStream, existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, rm, symlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { compareVersions } from '../base/compareVersions.ts';
import { checkDiskSpace, downloadFile } from '../base/downloadUtils.ts';
import { runTool } from '../base/runTool.ts';
import type { ShellApp } from '../shell/contract.ts';
import type { UpdateFile, UpdateInfo, UpdateProgress } from './common/updateChannels.ts';
import type { UpdateEngine } from './updateEngine.ts';

const READING = { limitMs: 30_000, what: 'The update feed' };

/** An archive and what it becomes take four times its size, and the person needs some room too. */
const ROOM_FACTOR = 5;

/** A slow disk takes its time. */
const UNPACKING = { limitMs: 10 * 60 * 1000 };

/**
 * Updates an installation that is a folder:
 *
 *   vorlen            the start command
 *   current           leads to the version that it starts
 *   versions/1.4.0    the whole application
 *
 * A new version is made ready beside the running one and changes places with it in one step, so whatever goes wrong
 * before leaves the installation as it was.
 */
export class FolderUpdates implements UpdateEngine {
  readonly #app: ShellApp;
  readonly #installation: string;

  constructor(app: ShellApp, startCommand = process.env.VORLEN_PACKAGED ?? '') {
    this.#app = app;
    this.#installation = dirname(startCommand);
  }

  async check(channel: string): Promise<UpdateInfo> {
    const address = new URL(`${channel}-linux.yml`, await this.#feed());
    const program = join(import.meta.dirname, 'readFeed.ts');
    const answer = await runTool(process.execPath, [program, address.href], READING);
    const { update, error } = JSON.parse(answer);
    if (error) throw new Error(error);
    return update;
  }

  async download(update: UpdateInfo, onProgress: (progress: UpdateProgress) => void): Promise<void> {
    const folder = this.#folderOf(update);
    if (existsSync(folder)) return; // since an earlier run
    const { url, sha512, size = 0 } = archiveFor(update);
    const { ok } = await checkDiskSpace(dirname(folder), ROOM_FACTOR * size);
    if (!ok) throw new Error('The disk has no room for the update');
    const archive = `${folder}.tar.gz`;
    await downloadFile(new URL(url, await this.#feed()).href, archive, {
      expectedSize: size,
      onProgress: (transferred, total) =>
        onProgress({ percent: total ? (100 * transferred) / total : 0, transferred, total }),
    });
    try {
      if ((await digestOf(archive)) !== sha512)
        throw new Error('The update is not the one that was published');
      await unpack(archive, folder);
    } finally {
      await rm(archive);
    }
  }

  async install(update: UpdateInfo): Promise<void> {
    const current = join(this.#installation, 'current');
    const next = `${current}.next`;
    await rm(next, { force: true });
    await symlink(join('versions', update.version), next);
    await rename(next, current);
    this.#app.restart();
  }

  /** Removes the versions before this one, which has proved that it starts. */
  async removeOlder(): Promise<void> {
    if (!this.#app.isPackaged) return; // what lies around a source folder isn't ours
    const versions = join(this.#installation, 'versions');
    for (const name of await readdir(versions).catch(() => [])) {
      if (compareVersions(name, this.#app.version) < 0) await rm(join(versions, name), { recursive: true });
    }
  }

  #folderOf = ({ version }: UpdateInfo) => join(this.#installation, 'versions', version);

  /** It was written into the application when that was packaged. */
  async #feed(): Promise<string> {
    const about = JSON.parse(await readFile(join(this.#app.getFolder('app'), 'package.json'), 'utf8'));
    if (!about.updateFeed) throw new Error('This copy of Vorlen knows no update feed');
    return about.updateFeed;
  }
}

/** The archive for this machine. One without a digest is as good as none: anybody could have made it. */
export function archiveFor({ version, files }: UpdateInfo, arch: string = process.arch): UpdateFile {
  const file = files.find(({ url }) => url.endsWith(`-${arch}.tar.gz`));
  if (!file?.sha512)
    throw new Error(`The update feed has no archive of ${version} with a digest for ${arch}`);
  return file;
}

async function digestOf(file: string): Promise<string> {
  const hash = createHash('sha512');
  await pipeline(createReadStream(file), hash);
  return hash.digest('base64');
}

/** The folder is there only once it is complete. */
async function unpack(archive: string, folder: string): Promise<void> {
  const unpacked = `${folder}.unpacked`;
  await rm(unpacked, { recursive: true, force: true });
  await mkdir(unpacked);
  try {
    // Beside this process, where it would hold up a dictation.
    const options = ['--no-same-owner', '--file', archive, '--directory', unpacked];
    await runTool('tar', ['--extract', ...options], UNPACKING);
    // Or a power cut would leave empty files in a complete folder.
    await runTool('sync', ['--file-system', unpacked], UNPACKING);
    await rename(unpacked, folder);
  } finally {
    await rm(unpacked, { recursive: true, force: true });
  }
}
