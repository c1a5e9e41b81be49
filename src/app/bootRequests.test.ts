/*
 * Sends the boot requests as a page would, through the real bridge and a fake shell with one
 * window. What outlasts a start lives in the user data folder, so calling the helper twice within
 * a test plays two starts of the same installation. A new folder for each test keeps the tests
 * apart.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { EnvironmentManager } from '../base/environmentManager.ts';
import { IPCHandlers } from '../bridge/ipcHandlers.ts';
import type { ShellMac } from '../shell/contract.ts';
import { createFakeShell } from '../shell/fake.ts';
import { bootRequests } from './bootRequests.ts';
import { bootChannels } from './common/bootChannels.ts';

let userData: string;
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'vorlen-boot-requests-'));
});
afterEach(() => rmSync(userData, { recursive: true }));

/** A start of the application, with a page that asks. */
async function start(mac?: Partial<ShellMac>) {
  // Without an argument the shell has no macOS part, which is how a test plays another platform.
  const shell = createFakeShell({ folders: { userData }, mac: mac as ShellMac });
  const window = shell.windows.create({ width: 1, height: 1 });
  await window.page.load();
  // The empty environment keeps variables of the test process out of the settings.
  const settings = new EnvironmentManager(userData, {});
  const handlers = bootRequests({
    shell,
    environmentManager: settings,
    windowManager: { controlPanel: { window } } as never,
    hotkeys: { activationModeChanged() {} },
  });
  new IPCHandlers(shell).register(bootChannels, handlers);
  const ask = (channel: string) => shell.ask(window, channel);
  const justMigrated = async () =>
    ((await ask('get-post-migration-state')) as { justMigrated: boolean }).justMigrated;
  return { shell, window, settings, ask, justMigrated };
}

test('who comes from another bundle is told so at every start until it is settled', async () => {
  const old = { bundleId: 'com.example.old' };
  const present = { bundleId: 'com.example.new' };
  // Starting twice under the old id shows that a repeated start alone does not count as a move.
  expect(await (await start(old)).justMigrated()).toBe(false);
  expect(await (await start(old)).justMigrated()).toBe(false);

  const first = await start(present);
  expect(await first.justMigrated()).toBe(true);
  // A dismissal silences this start only: the second one below is told true again. Marking it
  // migrated lasts, so the start after that is told false.
  await first.ask('mark-bundle-migration-dismissed');
  expect(await first.justMigrated()).toBe(false);

  const second = await start(present);
  expect(await second.justMigrated()).toBe(true);
  await second.ask('mark-bundle-migrated');
  expect(await second.justMigrated()).toBe(false);
  expect(await (await start(present)).justMigrated()).toBe(false);
});

test('only macOS tells of its accessibility permission, and the control panel hears when it is missing', async () => {
  const { shell, ask } = await start({ bundleId: 'com.example', isAccessibilityTrusted: () => false });
  expect(await ask('check-accessibility-trusted')).toBe(false);
  // The question has a side effect: asking it also sends the notice to the control panel.
  expect(shell.callsTo('page.send')).toEqual([['accessibility-missing']]);

  await expect((await start()).ask('check-accessibility-trusted')).rejects.toThrow();
});

test('any activation mode but "tap" is kept as "push"', async () => {
  const { shell, window, settings } = await start();
  shell.tell(window, 'activation-mode-changed', 'tap');
  expect(settings.getActivationMode()).toBe('tap');
  shell.tell(window, 'activation-mode-changed', 'Tap');
  // "Tap" differs from "tap" only in its capital and still becomes "push". Reading it with a
  // second manager on the same folder shows that the mode was written to disk, not just held in
  // memory.
  expect(new EnvironmentManager(userData, {}).getActivationMode()).toBe('push');
});
