import { parse } from 'yaml';
import type { UpdateFile, UpdateInfo } from './common/updateChannels.ts';

/** The version becomes the name of a folder, so nothing in it may lead elsewhere. */
const VERSION = /^\d[\w.-]*$/;

export function readManifest(text: string): UpdateInfo {
  const { version, files = [], releaseDate, releaseNotes } = parse(text) ?? {};
  if (typeof version !== 'string' || !VERSION.test(version))
    throw new Error('The update feed names no version');
  return { version, files, releaseDate, releaseNotes };
}

/** The archive for this machine. One without a digest is as good as none: anybody could have made it. */
export function archiveFor({ version, files }: UpdateInfo, arch: string = process.arch): UpdateFile {
  const file = files.find(({ url }) => url.endsWith(`-${arch}.tar.gz`));
  if (!file?.sha512)
    throw new Error(`The update feed has no archive of ${version} with a digest for ${arch}`);
  return file;
}
