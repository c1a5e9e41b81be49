import { parse } from 'yaml';
import type { UpdateInfo } from './common/updateChannels.ts';

/** The version becomes the name of a folder, so nothing in it may lead elsewhere. */
const VERSION = /^\d[\w.-]*$/;

export function readManifest(text: string): UpdateInfo {
  const { version, files = [], releaseDate, releaseNotes } = parse(text) ?? {};
  if (typeof version !== 'string' || !VERSION.test(version))
    throw new Error('The update feed names no version');
  return { version, files, releaseDate, releaseNotes };
}
