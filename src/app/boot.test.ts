/*
 * Boots the whole application against a fake shell and judges it by the calls that shell has
 * recorded. Each test gets a new temporary user data folder and a new shell, while the application
 * and resources folders are the real ones. The tests cover a normal start up to its quit, a start
 * held back by a due Windows restart, and a start that fails.
 */
import { writeFileSync } from 'node:fs';
import { Socket } from 'node:net';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { bridgeTable } from '../../test/bridge.ts';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { appFolder, resourcesFolder } from '../base/folders.ts';
import { IPCHandlers } from '../bridge/ipcHandlers.ts';
import type { MenuItem } from '../shell/contract.ts';
import { choose, createFakeShell, type FakeShell } from '../shell/fake.ts';
import { getWindowsInstallRebootState } from '../updates/installReboot.ts';
import { boot } from './boot.ts';

// Spying keeps the real functions in place, so a due restart is seen just where a test sets that
// answer.
vi.mock('../updates/installReboot.ts', { spy: true });

let userData: string;
let shell: FakeShell;
beforeEach(() => {
  userData = temporaryFolder();
  shell = createFakeShell({
    folders: { userData, home: userData, app: appFolder, resources: resourcesFolder },
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

// The second row has ru in the file and de in the environment, and the titles expected below are
// still Russian: the file wins.
test.each([
  ['the first time', '', ''],
  ['again', 'UI_LANGUAGE=ru\n', 'de'],
])(
  'started %s, the application has both windows, answers every request, and quits clean without a word to anybody',
  async (_, file, language) => {
    writeFileSync(join(userData, '.env'), file);
    vi.stubEnv('UI_LANGUAGE', language);
    // Both spies call through to the real methods and are set before the boot, so they record from
    // its first step.
    const connect = vi.spyOn(Socket.prototype, 'connect');
    const register = vi.spyOn(IPCHandlers.prototype, 'register');
    await boot(shell, shell.app.start());

    expect(shell.windows.all().map((window) => window.getTitle())).toEqual(['Диктофон', 'Панель управления']);
    expect(shell.trays).toHaveLength(1);
    // What rooms declare for pages must have somebody to answer it.
    const answered = register.mock.calls.flatMap(([table]) => Object.keys(table)).sort();
    // The left list keeps duplicates, so a request registered twice fails here as well as one that
    // nobody answers.
    expect(answered).toEqual(Object.keys(bridgeTable).sort());

    shell.app.emit('desktop-lost', 'Segmentation fault');
    expect(shell.callsTo('dialogs.showMessageAndWait')).toEqual([
      [expect.objectContaining({ detail: 'Segmentation fault' })],
    ]);

    const [menu] = shell.callsTo('window.setMenu').at(-1) as [MenuItem[]];
    choose(menu, 'Проверить обновления…');
    expect(shell.callsTo('dialogs.showMessage').at(-1)).toEqual([
      expect.objectContaining({ title: 'Установлена последняя версия' }),
    ]);

    shell.power.emit('resumed');
    expect(shell.callsTo('page.send')).toContainEqual(['system-resumed']);

    shell.app.quit();
    // The exit code comes some time after quit() returns, so the wait may take ten seconds instead
    // of vitest's usual one.
    await vi.waitUntil(() => shell.app.exitCode === 0, 10_000);
    // Checked last, so that it covers the start, the update check from the menu and the quit.
    expect(connect).not.toHaveBeenCalled();
  },
);

test('as long as Windows must be restarted, that is said and nothing is started', async () => {
  // The answer holds for one call, the one boot makes before it creates any room; hence no window
  // and no tray below.
  vi.mocked(getWindowsInstallRebootState).mockReturnValueOnce({ required: true, markerPath: '' });
  await boot(shell, shell.app.start());
  expect(shell.callsTo('dialogs.showMessageAndWait')).toEqual([
    [expect.objectContaining({ message: expect.stringContaining('Windows') })],
  ]);
  await vi.waitUntil(() => shell.app.exitCode === 0);
  expect([shell.callsTo('windows.create'), shell.trays]).toEqual([[], []]);
});

test('a start that fails says why, and ends without a teardown', async () => {
  await boot(shell, Promise.reject(new Error('no display')));
  expect(shell.callsTo('dialogs.showMessageAndWait')).toEqual([
    [expect.objectContaining({ kind: 'error', message: expect.stringContaining('no display') })],
  ]);
  expect(shell.app.exitCode).toBe(1);
  // This call stands for the teardown: a failed start exits with 1 directly and does not go
  // through quit().
  expect(shell.callsTo('shortcuts.unregisterAll')).toEqual([]);
});
