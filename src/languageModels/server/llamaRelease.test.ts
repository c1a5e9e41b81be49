/*
 * Checks two steps of a download without the network: that an archive is kept or deleted by its
 * digest, and that the list of assets is requested with the right token. Archives are small files
 * in a temporary folder, and a local HTTP server plays the release service.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { checkIntegrity, fetchReleaseAssets } from './llamaRelease.ts';

/**
 * Taken from the text `server`, so only an archive with exactly that content matches it.
 */
const digest = `sha256:${createHash('sha256').update('server').digest('hex')}`;

test.each([
  ['the published archive stays', 'server', digest, true],
  ['another one goes', 'malware', digest, false],
  ['one without a digest goes', 'server', null, false],
])('%s', async (_what, content, published, stays) => {
  const archive = join(mkdtempSync(join(tmpdir(), 'vorlen-release-')), 'llama.zip');
  writeFileSync(archive, content);
  const check = checkIntegrity(archive, { name: '', browser_download_url: '', digest: published });
  if (stays) await check;
  else await expect(check).rejects.toThrow('integrity');
  expect(existsSync(archive)).toBe(stays);
});

test('the release is asked for with the token that the environment may have', async () => {
  const assets = [{ name: 'llama.zip', browser_download_url: '' }];
  const tokens: unknown[] = [];
  const server = createServer(({ headers }, response) => {
    tokens.push(headers.authorization);
    // Without a token the reply is valid JSON that has no `assets`, which must fail as well.
    response.end(JSON.stringify(headers.authorization ? { assets } : { message: 'Who are you?' }));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // The empty `GITHUB_TOKEN` counts as absent, so `GH_TOKEN` is the one sent.
  expect(await fetchReleaseAssets({ GITHUB_TOKEN: '', GH_TOKEN: 'mine' }, address)).toEqual(assets);
  await expect(fetchReleaseAssets({}, address)).rejects.toThrow('Could not fetch llama.cpp release info');
  expect(tokens).toEqual(['Bearer mine', undefined]);
  server.close();
});
