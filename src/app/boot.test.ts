import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { bridgeTable } from '../../test/bridge.ts';
import { appFolder, resourcesFolder } from '../base/folders.ts';
import { IPCHandlers } from '../bridge/ipcHandlers.ts';
import { createFakeShell, type FakeShell } from '../shell/fake.ts';
import { boot } from './boot.ts';

let userData: string;
let shell: FakeShell;
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'vorlen-boot-'));
  shell = createFakeShell({ folders: { userData, app: appFolder, resources: resourcesFolder } });
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  rmSync(userData, { recursive: true });
});

test.each([
  ['the first time', '', ''],
  ['again', 'UI_LANGUAGE=ru\n', 'de'],
])(
  'started %s, the application has both windows, answers every request, and quits clean without a word to anybody',
  async (_, file, language) => {
    writeFileSync(join(userData, '.env'), file);
    vi.stubEnv('UI_LANGUAGE', language);
    const connect = vi.spyOn(Socket.prototype, 'connect');
    const register = vi.spyOn(IPCHandlers.prototype, 'register');
    await boot(shell, shell.app.start());

    expect(shell.windows.all().map((window) => window.getTitle())).toEqual(['Диктофон', 'Панель управления']);
    expect(shell.trays).toHaveLength(1);
    // What rooms declare for pages must have somebody to answer it.
    const answered = register.mock.calls.flatMap(([table]) => Object.keys(table)).sort();
    expect(answered).toEqual(Object.keys(bridgeTable).sort());

    shell.app.emit('desktop-lost', 'Segmentation fault');
    expect(shell.callsTo('dialogs.showMessageAndWait')).toEqual([
      [expect.objectContaining({ detail: 'Segmentation fault' })],
    ]);

    shell.power.emit('resumed');
    expect(shell.callsTo('page.send')).toContainEqual(['system-resumed']);

    shell.app.quit();
    await vi.waitUntil(() => shell.app.exitCode === 0, 10_000);
    expect(connect).not.toHaveBeenCalled();
  },
);

test('a start that fails says why, and ends without a teardown', async () => {
  await boot(shell, Promise.reject(new Error('no display')));
  expect(shell.callsTo('dialogs.showMessageAndWait')).toEqual([
    [expect.objectContaining({ kind: 'error', message: expect.stringContaining('no display') })],
  ]);
  expect(shell.app.exitCode).toBe(1);
  expect(shell.callsTo('shortcuts.unregisterAll')).toEqual([]);
});
