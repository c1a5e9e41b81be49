import { createHash } from 'node:crypto';
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { checkIntegrity } from './llamaRelease.ts';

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
