/*
 * Runs the updater against a real folder installation in the temporary directory and a feed served
 * from this machine. Before each test the server, the running version 1.0.0 and an archive of
 * 1.1.0 are made anew, so a test may alter `served` freely. The first test follows an update from
 * check to clean-up; the table then spoils the feed in several ways and expects the installation
 * to stay as it was.
 */
import { createHash } from 'node:crypto';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { create } from 'tar';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createFakeShell } from '../shell/fake.ts';
import { FolderUpdates } from './folderUpdates.ts';

/**
 * The ending matters: `archiveFor` picks the file whose address ends with the architecture and
 * `.tar.gz`.
 */
const ARCHIVE = `vorlen-1.1.0-linux-${process.arch}.tar.gz`;

let installation: string;
let served: Record<string, string | Buffer>;
const server = createServer(({ url = '' }, response) => {
  const content = served[url.slice(1)];
  response.writeHead(content ? 200 : 404).end(content);
});

beforeEach(async () => {
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready));
  // The ampersand and the space put the paths to the test, as they are handed on to `tar` and
  // `sync`.
  installation = mkdtempSync(join(tmpdir(), 'R&D '));
  const running = join(installation, 'versions/1.0.0');
  mkdirSync(running, { recursive: true });
  // Port 0 lets the system choose a free one, so the address is known only once the server
  // listens.
  const updateFeed = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  writeFileSync(join(running, 'package.json'), JSON.stringify({ updateFeed }));
  symlinkSync('versions/1.0.0', join(installation, 'current'));

  const file = join(installation, 'new.tar.gz');
  writeFileSync(join(installation, 'program'), 'new');
  // `cwd` keeps the path in the archive relative, so `program` lands directly in the version's
  // folder.
  await create({ file, cwd: installation, gzip: true }, ['program']);
  const archive = readFileSync(file);
  served = {
    [ARCHIVE]: archive,
    'latest-linux.yml': manifest(createHash('sha512').update(archive).digest('base64')),
  };
});
afterEach(() => {
  // `close` alone would leave connections that are still in use open.
  server.closeAllConnections();
  server.close();
  rmSync(installation, { recursive: true });
});

const manifest = (digest: string) => `version: 1.1.0\nfiles: [{ url: ${ARCHIVE}, sha512: ${digest} }]\n`;
const versions = () => readdirSync(join(installation, 'versions'));

/**
 * Plays the application as it runs from the folder of that version. The start command needn't
 * exist, because only its folder is used.
 */
function start(version: string) {
  const shell = createFakeShell({
    version,
    isPackaged: true,
    folders: { app: join(installation, 'versions', version) },
  });
  return { shell, updates: new FolderUpdates(shell.app, join(installation, 'vorlen')) };
}

test('a new version comes to stand beside the running one, takes its place, and removes it once it runs', async () => {
  const { shell, updates } = start('1.0.0');
  const update = await updates.check('latest');
  await updates.download(update, () => {});
  // The exact list also shows that neither the archive nor the folder for unpacking was left
  // behind.
  expect(versions()).toEqual(['1.0.0', '1.1.0']);
  expect(readlinkSync(join(installation, 'current'))).toBe('versions/1.0.0');

  await updates.install(update);
  expect(readFileSync(join(installation, 'current/program'), 'utf8')).toBe('new');
  expect(shell.callsTo('app.restart')).toHaveLength(1);

  // A second instance, because `removeOlder` compares with the version that is running: seen from
  // 1.0.0 nothing would be older.
  await start('1.1.0').updates.removeOlder();
  expect(versions()).toEqual(['1.1.0']);
});

test.each<[what: string, change: () => void]>([
  ['another digest', () => (served['latest-linux.yml'] = manifest('bm8='))],
  ['no digest', () => (served['latest-linux.yml'] = manifest(''))],
  ['half an archive', () => (served[ARCHIVE] = served[ARCHIVE]?.slice(0, 50) ?? '')],
  ['no archive', () => delete served[ARCHIVE]],
])('a feed with %s changes nothing', async (_, change) => {
  change();
  const { updates } = start('1.0.0');
  // `check` is awaited first and has to succeed in each case; only the rejection of `download`
  // satisfies the expectation.
  await expect(updates.download(await updates.check('latest'), () => {})).rejects.toThrow();
  expect(versions()).toEqual(['1.0.0']);
});
