/*
 * Makes a package of version 9.1.0, turns the installation that comes out of it into 9.0.0, and
 * lets that one update itself from a feed on this machine. The server has to listen first, because
 * its address goes into the package; it reads the files only when asked for them. The question is
 * answered by keyboard, and then the output, the version folders and the process show what came of
 * it.
 */
import {
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { expect, test, vi } from 'vitest';
import { appFolder } from '../src/base/folders.ts';
import { startDesktop } from './desktop/desktop.ts';
import { output } from './desktop/programs.ts';
import { rememberSetting } from './vorlen.ts';

test('an installed copy offers the next version in the language of its windows, and goes on in it with its settings', async () => {
  await using desktop = await startDesktop();
  const made = join(desktop.home, 'package');
  await using server = createServer((request, response) => {
    response.end(readFileSync(join(made, 'feed', request.url ?? '')));
  });
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready));
  const feed = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const options = [`--feed=${feed}`, '--version=9.1.0', `--to=${made}`];
  await output('node', [join(appFolder, 'scripts/makePackage.ts'), ...options], desktop.env);

  const installation = join(desktop.home, 'Vorlen');
  // Only the installation moves out; the feed stays behind in the package folder, where the server
  // looks for it.
  renameSync(join(made, 'vorlen'), installation);
  // What tells voices apart has a part for each kind of machine, and is loaded only after a meeting.
  const packages = join(installation, 'current/node_modules');
  await output(join(packages, 'node/bin/node'), [join(packages, 'sherpa-onnx-node/sherpa-onnx.js')], {});
  makeOlder(installation);
  await rememberSetting(desktop, 'activationMode', 'tap', 'Vorlen');
  const vorlen = desktop.start(join(installation, 'vorlen'), [], { stdio: ['ignore', 'pipe', 'inherit'] });
  const said: string[] = [];
  createInterface(vorlen.stdout as NodeJS.ReadableStream).on('line', (line) => said.push(line));

  const question = ['search', '--sync', '--onlyvisible', '--name', '^Доступно обновление$'];
  // It gives up when any window goes while it looks.
  const activate = () => output('xdotool', [...question, 'windowactivate', '--sync'], desktop.env);
  await vi.waitFor(activate, { timeout: 60_000 });
  await desktop.keys.tap('Return');
  // The second line on the pipe that was opened at the start, and the stored 'tap' shows in it.
  await expect.poll(() => said[1]).toContain('press it again');
  expect(readlinkSync(join(installation, 'current'))).toBe('versions/9.1.0');
  // The old folder may go later than the link changes, so this one is polled.
  await expect.poll(() => readdirSync(join(installation, 'versions'))).toEqual(['9.1.0']);
  // It is still the process that was started, and the next login will start this version too.
  const environment = readFileSync(`/proc/${vorlen.pid}/environ`, 'utf8').split('\0');
  expect(environment).toContain(`VORLEN_PACKAGED=${join(installation, 'vorlen')}`);
});

/** Makes of an installation one of the version before. */
function makeOlder(installation: string): void {
  const inVersions = (version: string) => join(installation, 'versions', version);
  // No 9.1.0 is left after this, so the one found at the end came with the update.
  renameSync(inVersions('9.1.0'), inVersions('9.0.0'));
  const about = join(inVersions('9.0.0'), 'package.json');
  writeFileSync(about, readFileSync(about, 'utf8').replace('9.1.0', '9.0.0'));
  // A link can't be made where one exists. This removes the link, not the folder it names.
  rmSync(join(installation, 'current'));
  symlinkSync('versions/9.0.0', join(installation, 'current'));
}
