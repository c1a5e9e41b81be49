/*
 * Checks that the hotkey works through the desktop itself when the keyboard can't be read. `start`
 * builds the hotkeys with a listener that reports no permission; the tests then change settings
 * through the same requests as the pages, press keys or run the stored commands, and read which
 * channels the dictation page was sent. The first two tests run on a whole desktop of their own.
 * The later ones share one that is reset after each, and the environment variables given to
 * `start` decide which desktop it is taken for. An app must quit before the next one starts,
 * because both want the same name on the bus.
 */
import { once } from 'node:events';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, describe, expect, onTestFailed, onTestFinished, test } from 'vitest';
import { type Desktop, startDesktop } from '../../../test/desktop/desktop.ts';
import { firstLine, output } from '../../../test/desktop/programs.ts';
import type { EnvironmentManager } from '../../base/environmentManager.ts';
import { openSessionBus } from '../../base/sessionBus.ts';
import { createFakeShell } from '../../shell/fake.ts';
import { WindowManager } from '../../windows/windowManager.ts';
import { createHotkeys } from '../createHotkeys.ts';
import { LinuxKeyManager } from '../listeners/linuxKeyManager.ts';

let desktop: Desktop;
beforeAll(async () => {
  desktop = await startDesktop();
});
// The question mark matters when the desktop failed to start: there is nothing to close then, and
// a second error would hide the first.
afterAll(() => desktop?.close());
afterEach(() => desktop.reset());

/** The hotkeys of a person who presses once to start and may not read the keyboard, in a session of this desktop. */
async function start(session: Record<string, string>, savedHotkey = 'F8', on = desktop) {
  // The session's variables come last, so they win over those of the desktop, such as PATH in the
  // Hyprland test.
  const env = { ...on.env, ...session };
  const shell = createFakeShell();
  const windowManager = new WindowManager(shell);
  let mode = 'tap';
  const settings = {
    getActivationMode: () => mode,
    saveActivationMode(to: string) {
      mode = to;
    },
    getDictationKey: () => savedHotkey,
    saveDictationKey: () => {},
  } as unknown as EnvironmentManager;
  // This little program takes the place of the real key listener. It has to be executable, hence
  // the mode, and its one line of output is what makes the hotkeys turn to the desktop.
  const noPermission = join(on.home, 'listener');
  writeFileSync(noPermission, '#!/bin/sh\necho NO_PERMISSION\n', { mode: 0o755 });
  const listener = new LinuxKeyManager(() => noPermission);
  const hotkeys = createHotkeys(shell, settings, windowManager, { env, listener });
  const quit = () => hotkeys.sidecars.hotkeys();
  onTestFailed(quit); // or the next test would find its name taken
  // The window comes after createHotkeys, which puts its own initializeHotkey on the window
  // manager. That function registers nothing as long as the panel has no window.
  await windowManager.createMainWindow();
  await hotkeys.ready;
  const window = shell.windows.create({ width: 300, height: 300 });
  const sender = { window, address: '' };
  // Other messages to the page are left out: `toggle-dictation` and `cancel-hotkey-pressed` pass
  // the filter, a status message doesn't. The list grows until a test empties the shell's calls.
  const heard = () =>
    shell
      .callsTo('page.send')
      .map(([channel]) => String(channel))
      .filter((channel) => /-dictation$|^cancel/.test(channel));
  return {
    env,
    shell,
    listener,
    changeMode: (to: 'tap' | 'push') => hotkeys.requests.notifyActivationModeChanged(to, sender),
    current: () => hotkeys.requests.getActiveDictationKey(sender),
    info: () => hotkeys.requests.getHotkeyModeInfo(sender),
    change: (hotkey: string) => hotkeys.requests.updateHotkey(hotkey, sender),
    capture: (enabled: boolean, hotkey?: string) =>
      hotkeys.requests.setHotkeyListeningMode(enabled, hotkey, sender),
    holdEscape: (isHeld: boolean) =>
      isHeld
        ? hotkeys.requests.registerCancelHotkey('Escape', sender)
        : hotkeys.requests.unregisterCancelHotkey(sender),
    /** What the dictation page was told. */
    heard,
    toggles: () => heard().filter((event) => event === 'toggle-dictation').length,
    quit,
  };
}

describe.each(['gnome', 'plasma'] as const)('on %s', (kind) => {
  test('holding the hotkey, tapping it and cancelling need no right', async () => {
    await using whole = await startDesktop({ kind });
    const { keys } = whole;
    const app = await start({}, 'F8', whole);
    await whole.openEditor();
    // Polling alone would miss a surplus event that comes late, for example from a repeating key.
    // So the list must still be the same a second later, and is then emptied for the next step.
    const expectHeard = async (...events: string[]) => {
      await expect.poll(app.heard).toEqual(events);
      await pause(1000);
      expect(app.heard()).toEqual(events);
      app.shell.calls.length = 0;
    };

    // Presses anew at each poll, as presses made before the desktop has taken the key are lost.
    // Several may have got through by the end, so the test waits for stragglers and forgets them
    // all.
    const tap = async () => {
      await keys.tap('F8');
      return app.heard();
    };
    await expect.poll(tap).not.toEqual([]); // the desktop takes its time to take the key
    await pause(1000);
    app.shell.calls.length = 0;

    // Two seconds are long enough for the keyboard to repeat the key many times, yet in tap mode
    // this must count as one press.
    await keys.down('F8');
    await pause(2000);
    await keys.up('F8');
    await expectHeard('toggle-dictation');
    // Two short taps, 100 ms down each and 200 ms apart, must count as two and not be merged into
    // one long press. Nothing needs to be waited for after the second.
    for (const rest of [200, 0]) {
      await keys.down('F8');
      await pause(100);
      await keys.up('F8');
      await pause(rest);
    }
    await expectHeard('toggle-dictation', 'toggle-dictation');

    app.changeMode('push');
    await keys.down('F8');
    await expectHeard('start-dictation');
    await keys.up('F8');
    await expectHeard('stop-dictation');
    await app.holdEscape(true);
    // F8 stays down to the end, so the stop expected here comes from the cancelling and not from a
    // release.
    await keys.down('F8');
    await pause(1000);
    await keys.tap('Escape');
    await expectHeard('start-dictation', 'cancel-hotkey-pressed', 'stop-dictation');
    await app.quit();
  });

  test('other programs have our keys again when we are killed', async () => {
    await using whole = await startDesktop({ kind });
    // A process of its own holds the keys, since it has to be killed without ending the test run.
    const program = whole.start('node', ['--input-type=module', '-e', HOLD_KEYS], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    await firstLine(program, /held/);
    const editor = await whole.openEditor();
    const { keys } = whole;
    /** Those of these keys that the editor gets. */
    const type = async () => {
      // The editor keeps its text between calls, so what was there before is cut off. Nobody holds
      // x, and it is typed last: once it has arrived, a and b have either arrived too or been kept
      // by the desktop.
      const before = await editor.text();
      for (const key of 'abx') await keys.tap(key);
      const typed = async () => (await editor.text()).replace(before, '');
      await expect.poll(typed).toContain('x');
      return typed();
    };
    await expect.poll(type).toBe('x');
    // SIGKILL leaves the program no moment to tidy up. The keys come back with some delay: KWin's
    // script looks every two seconds, and on GNOME it takes another press. That is why the typing
    // is repeated until all three letters arrive.
    program.kill('SIGKILL');
    await expect.poll(type).toBe('abx');
  });
});

const HOLD_KEYS = `
import { openDesktopShortcuts } from '${import.meta.dirname}/openDesktopShortcuts.ts';
const desktop = await openDesktopShortcuts(process.env);
for (const [key, slot] of [['A', 'dictation'], ['B', 'cancel']]) await desktop.registerKeybinding(key, slot, () => {});
console.log('held');
`;

const MEDIA_KEYS = 'org.gnome.settings-daemon.plugins.media-keys';
const FOLDER = '/org/gnome/settings-daemon/plugins/media-keys/custom-keybindings';

test('on GNOME the hotkey is one of the person’s own shortcuts, and gone after the quit', async () => {
  // With the keyfile backend the settings live in a file under the home folder. The app and the
  // test's own gsettings calls must share this, or they would not see each other's changes.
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
  // The command contains single quotes, so gsettings prints it in double quotes with backslashes,
  // which can be read as JSON. Running it in a shell does what GNOME does at a press.
  const command = JSON.parse(await read('halvora', 'command'));
  await output('/bin/sh', ['-c', command], app.env);
  await expect.poll(app.toggles).toBe(1);

  // The person's `<Shift><Primary>K` is the same shortcut in another spelling. Ours becomes
  // `<Control><Shift>k`, and both are compared as `control+shift+k`. The refusal comes before
  // anything is written, so F8 stays.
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

  // While the person picks a new hotkey, ours must leave the list, or pressing the old one would
  // start a dictation. It is still reported as the current one, so that it can be returned to.
  await app.capture(true);
  expect([await list(), app.current()]).toEqual([before, 'Alt+R']);
  await app.capture(false, 'F9');
  expect([await read('halvora', 'binding'), app.current()]).toEqual(["'F9'", 'F9']);

  await app.quit();
  expect([await list(), await read('custom0', 'binding')]).toEqual([before, "'<Shift><Primary>K'"]);
  // Leaving the list is not enough: the entry's own values are reset too, so no stale key remains
  // at its path.
  expect(await read('halvora', 'binding')).toBe("''");
});

/** Fulfilled when somebody on the session bus has this name. */
async function waitForName(name: string) {
  const ask = [
    '--session',
    '--print-reply',
    '--dest=org.freedesktop.DBus',
    '/',
    'org.freedesktop.DBus.ListNames',
  ];
  await expect.poll(() => output('dbus-send', ask, desktop.env), { timeout: 30_000 }).toContain(name);
}

/** KDE's own service, whose program has another name in each version. */
const unit = readFileSync('/usr/lib/systemd/user/plasma-kglobalaccel.service', 'utf8');
const kglobalaccel = /^ExecStart=(.*)$/m.exec(unit)?.[1] ?? '';

/** It remembers whose a key was in the test before. */
const forgetKeys = () => rmSync(join(desktop.home, '.config/kglobalshortcutsrc'), { force: true });

test('on KDE a held hotkey is one press, and other programs get it back at the quit', async () => {
  forgetKeys();
  desktop.start(kglobalaccel);
  await waitForName('org.kde.kglobalaccel');
  const bus = await openSessionBus(desktop.env);
  const kde = await bus
    ?.getService('org.kde.kglobalaccel')
    .getInterface('/kglobalaccel', 'org.kde.KGlobalAccel');
  onTestFinished(() => void bus?.connection.end());
  const other = ['other', 'play', 'Other', 'Play'];
  // Acts as another program that wants a key. The service answers with the keys it really
  // assigned, so getting the same code back means that the key was free. Registering afresh drops
  // what an earlier claim got.
  const claim = async (code: number) => {
    await kde?.unRegister(other);
    await kde?.doRegister(other);
    return kde?.setShortcut(other, [code], 2);
  };
  const [f8, f9] = [0x01000037, 0x01000038];
  expect(await claim(f9)).toEqual([f9]);

  const app = await start({ XDG_CURRENT_DESKTOP: 'KDE' });
  expect(app.info()).toMatchObject({ isUsingKDE: true });
  await desktop.keys.down('F8');
  await pause(1500);
  await desktop.keys.up('F8');
  expect(app.toggles()).toBe(1);

  expect(await app.change('F9')).toEqual({
    success: false,
    message: '"F9" is already registered by another application.',
  });
  expect(await app.change('Control+Super')).toEqual({
    success: false,
    message: '"Control+Super" may be reserved by your desktop environment.',
  });
  await pause(100); // no person presses it again sooner
  await desktop.keys.tap('F8');
  await expect.poll(app.toggles).toBe(2);
  expect(await app.change('Alt+R')).toEqual({
    success: true,
    message: 'Hotkey updated to: Alt+R (via KDE D-Bus shortcut)',
  });
  // F8 must be free as soon as the hotkey is Alt+R, not only after the quit.
  expect(await claim(f8)).toEqual([f8]);
  await desktop.keys.tap('alt+r');
  await expect.poll(app.toggles).toBe(3);

  await app.quit();
  const altR = 0x08000052;
  expect(await claim(altR)).toEqual([altR]);
});

test('on KDE the hotkey still works when its service has been started anew', async () => {
  forgetKeys();
  const service = desktop.start(kglobalaccel);
  await waitForName('org.kde.kglobalaccel');
  const app = await start({ XDG_CURRENT_DESKTOP: 'KDE' });
  service.kill('SIGKILL');
  // The old service has to be gone before the new one starts, or both would compete for the name
  // on the bus.
  await once(service, 'exit');
  desktop.start(kglobalaccel);
  // Taps until one is heard, as the app needs time to notice the new service and register again.
  // How many get through is left open, hence more than zero and not exactly one.
  const press = async () => {
    await desktop.keys.tap('F8');
    return app.toggles();
  };
  await expect.poll(press, { timeout: 30_000 }).toBeGreaterThan(0);
  await app.quit();
});

/** KDE's service as newer versions are: it tells whose a key is. */
async function standInForKDE(owners: Record<number, string>) {
  const bus = await openSessionBus(desktop.env);
  if (!bus) throw new Error('no session bus');
  onTestFinished(() => void bus.connection.end());
  const assigned: number[] = [];
  const service = {
    doRegister() {},
    unRegister() {},
    setShortcut(_: string[], [code = 0]: number[]) {
      assigned.push(code);
      return [code];
    },
    globalShortcutsByKey: ([code = 0]: number[]) => (owners[code] ? [[owners[code], 'play']] : []),
  };
  bus.exportInterface(service, '/kglobalaccel', {
    name: 'org.kde.KGlobalAccel',
    methods: {
      doRegister: ['as', '', ['id'], []],
      unRegister: ['as', '', ['id'], []],
      setShortcut: ['asaiu', 'ai', ['id', 'keys', 'flags'], ['keys']],
      globalShortcutsByKey: ['aii', 'a(ss)', ['keys', 'type'], ['owners']],
    },
  });
  const component = { name: 'org.kde.kglobalaccel.Component', signals: {} };
  bus.exportInterface({}, '/component/halvora', component);
  // The name is requested last, so whoever finds it on the bus finds the objects behind it as
  // well.
  await bus.requestName('org.kde.kglobalaccel', 0);
  // No key is touched: this sends the signal by which the service tells of a press.
  const press = () =>
    bus.sendSignal('/component/halvora', component.name, 'globalShortcutPressed', 'ssx', [
      'halvora',
      'Vorlen dictation',
      0,
    ]);
  return { assigned, press };
}

test('on KDE a key of another program is left alone', async () => {
  const f9 = 0x01000038;
  const kde = await standInForKDE({ [f9]: 'player' });
  const app = await start({ XDG_CURRENT_DESKTOP: 'KDE' });
  const assigned = [...kde.assigned];
  expect(await app.change('F9')).toMatchObject({ success: false });
  expect([kde.assigned, app.current()]).toEqual([assigned, 'F8']);
  kde.press();
  await expect.poll(app.toggles).toBe(1);
  await app.quit();
});

/** Keeps its binds in a file, a line each, and refuses F9. */
const HYPRCTL = `#!/bin/sh
binds=$HOME/binds
case "$2 $3" in
  'bind , F9,'*) exit 1 ;;
  bind*) echo "$3" >> "$binds" ;;
  unbind*) grep -v "^$3, exec" "$binds" > "$binds.new"; mv "$binds.new" "$binds" ;;
esac
`;

test('on Hyprland the hotkey is a bind of the running compositor', async () => {
  const tools = join(desktop.home, 'tools');
  mkdirSync(tools, { recursive: true });
  writeFileSync(join(tools, 'hyprctl'), HYPRCTL, { mode: 0o755 });
  const binds = join(desktop.home, 'binds');
  writeFileSync(binds, 'SUPER, Q, exec, xterm\n');
  // Leaves out the first line, the person's own bind. Without the trim, the newline at the end
  // would count as one more, empty bind.
  const read = () => readFileSync(binds, 'utf8').trim().split('\n').slice(1);

  const app = await start(
    {
      HYPRLAND_INSTANCE_SIGNATURE: 'v1',
      XDG_SESSION_TYPE: 'wayland',
      PATH: `${tools}:${desktop.env.PATH}`,
    },
    'Control+Super',
  );
  expect(app.info()).toMatchObject({ isUsingHyprland: true });
  const [bind = ''] = read();
  expect(app.shell.notifications).toEqual([]);
  expect(bind).toMatch(/^CTRL, Super_L, exec, /);
  // Takes the command out of the bind and runs it as the compositor would at a press: what follows
  // `, exec, ` is split at spaces into the program and its arguments.
  const [command = '', ...args] = bind.split(', exec, ')[1]?.split(' ') ?? [];
  await output(command, args, app.env);
  await expect.poll(app.toggles).toBe(1);

  // Holding to talk can't be served by this bind, so it is removed and the person is told once.
  // Back in tap mode the very same bind returns without a further notice.
  app.changeMode('push');
  await expect.poll(read).toEqual([]);
  expect(app.shell.notifications).toHaveLength(1);
  app.changeMode('tap');
  await expect.poll(read).toEqual([bind]);
  expect(app.shell.notifications).toHaveLength(1);

  expect(await app.change('Alt+R')).toMatchObject({ success: true });
  await app.capture(true);
  expect(read()).toEqual([]);
  await app.capture(false);
  expect(read()).toEqual([expect.stringMatching(/^ALT, R, exec, /)]);
  expect(await app.change('F9')).toMatchObject({ success: false });
  expect([read(), app.current()]).toEqual([[], 'Alt+R']);
  expect(await app.change('F8')).toMatchObject({ success: true });
  await app.quit();
  expect(readFileSync(binds, 'utf8')).toBe('SUPER, Q, exec, xterm\n');
});
