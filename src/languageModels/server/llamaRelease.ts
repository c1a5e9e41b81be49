import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { rm } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import { fetchJson } from '../../base/downloadUtils.ts';

const LATEST_RELEASE = 'https://api.github.com/repos/vessardin/llama.cpp/releases/latest';

export interface ReleaseAsset {
  name: string;
  size?: number;
  browser_download_url: string;
  /** `sha256:` and the digest in hexadecimal. */
  digest?: string | null;
}

/** What the makers of llama.cpp have published last. */
export async function fetchReleaseAssets(
  env = process.env,
  address = LATEST_RELEASE,
): Promise<ReleaseAsset[]> {
  const token = env.GITHUB_TOKEN || env.GH_TOKEN;
  const headers = {
    accept: 'application/vnd.github+json',
    ...(token && { authorization: `Bearer ${token}` }),
  };
  const release = (await fetchJson(address, { headers })) as { assets?: ReleaseAsset[] } | null;
  if (!Array.isArray(release?.assets)) throw new Error('Could not fetch llama.cpp release info');
  return release.assets;
}

/** Deletes an archive that isn't the published one, and fails. Without a digest nobody can tell. */
export async function checkIntegrity(archive: string, asset: ReleaseAsset | undefined): Promise<void> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(archive), hash);
  if (asset?.digest === `sha256:${hash.digest('hex')}`) return;
  await rm(archive, { force: true });
  throw new Error('The archive failed its integrity check');
}
