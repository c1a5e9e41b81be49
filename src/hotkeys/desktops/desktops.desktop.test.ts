import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type Desktop, startDesktop } from '../../../test/desktop/desktop.ts';
import { output } from '../../../test/desktop/programs.ts';
import type { EnvironmentManager } from '../../base/environmentManager.ts';
import { createFakeShell } from '../../shell/fake.ts';
import { WindowManager } from '../../windows/windowManager.ts';
import { createHotkeys } from '../createHotkeys.ts';

let desktop: Desktop;
beforeAll(async () => {
  desktop = await startDesktop();
});
afterAll(() => desktop?.close());
afterEach(() => desktop.reset());

/** The hotkeys of a person who presses once to start, in a session of this desktop. */
async function start(session: Record<string, string>, savedHotkey = 'F8') {
  const env = { ...desktop.env, ...session };
  const shell = createFakeShell();
  const windowManager = new WindowManager(shell);
  const settings = {
    getActivationMode: () => 'tap',
    getDictationKey: () => savedHotkey,
    saveDictationKey: () => {},
  } as unknown as EnvironmentManager;
  const hotkeys = createHotkeys(shell, settings, windowManager, { env });
  await windowManager.createMainWindow();
  await hotkeys.ready;
  const window = shell.windows.create({ width: 300, height: 300 });
  const sender = { window, address: '' };
  return {
    env,
    shell,
    current: () => hotkeys.requests.getActiveDictationKey(sender),
    info: () => hotkeys.requests.getHotkeyModeInfo(sender),
    change: (hotkey: string) => hotkeys.requests.updateHotkey(hotkey, sender),
    capture: (enabled: boolean, hotkey?: string) =>
      hotkeys.requests.setHotkeyListeningMode(enabled, hotkey, sender),
    toggles: () => shell.callsTo('page.send').filter(([channel]) => channel === 'toggle-dictation').length,
    quit: () => hotkeys.sidecars.hotkeys(),
  };
}

const MEDIA_KEYS = 'org.gnome.settings-daemon.plugins.media-keys';
const FOLDER = '/org/gnome/settings-daemon/plugins/media-keys/custom-keybindings';

test('on GNOME the hotkey is one of the person’s own shortcuts, and gone after the quit', async () => {
  const session = { XDG_CURRENT_DESKTOP: 'ubuntu:GNOME', GSETTINGS_BACKEND: 'keyfile' };
  const gsettings = (...args: string[]) => output('gsettings', args, { ...desktop.env, ...session });
  const read = (path: string, key: string) =>
    gsettings('get', `${MEDIA_KEYS}.custom-keybinding:${FOLDER}/${path}/`, key);
  const list = () => gsettings('get', MEDIA_KEYS, 'custom-keybindings');
  await gsettings(
    'set',
    `${MEDIA_KEYS}.custom-keybinding:${FOLDER}/custom0/`,
    'binding',
    '<Shift><Primary>K',
  );
  await gsettings('set', MEDIA_KEYS, 'custom-keybindings', `['${FOLDER}/custom0/']`);
  const before = await list();

  const app = await start(session);
  expect(app.info()).toMatchObject({ isUsingGnome: true, isUsingNativeShortcut: true });
  expect(await list()).toBe(`['${FOLDER}/custom0/', '${FOLDER}/halvora/']`);
  expect(await read('halvora', 'binding')).toBe("'F8'");
  const [command = '', ...args] = (await read('halvora', 'command')).slice(1, -1).split(' ');
  await output(command, args, app.env);
  await expect.poll(app.toggles).toBe(1);

  expect(await app.change('Control+Shift+K')).toEqual({
    success: false,
    message: 'Failed to update GNOME hotkey to "Control+Shift+K". Check the format is valid.',
  });
  expect([app.current(), await read('halvora', 'binding')]).toEqual(['F8', "'F8'"]);
  expect(await app.change('Alt+R')).toEqual({
    success: true,
    message: 'Hotkey updated to: Alt+R (via GNOME native shortcut)',
  });
  expect(await read('halvora', 'binding')).toBe("'<Alt>r'");

  await app.capture(true);
  expect([await list(), app.current()]).toEqual([before, 'Alt+R']);
  await app.capture(false, 'F9');
  expect([await read('halvora', 'binding'), app.current()]).toEqual(["'F9'", 'F9']);

  await app.quit();
  expect([await list(), await read('custom0', 'binding')]).toEqual([before, "'<Shift><Primary>K'"]);
  expect(await read('halvora', 'binding')).toBe("''");
});
