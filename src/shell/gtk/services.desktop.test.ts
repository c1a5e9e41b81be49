/*
 * Tries the shell's services against real programs: xclip for the clipboard, xdotool for keys and
 * windows, a panel for the tray and mocked D-Bus services for the rest. The cases shared through
 * serviceCases come first, each with a shell opened for it; those in the describe block use one
 * stage together. Callbacks push words into a list called seen, and expectSeen compares that list
 * and empties it, so every step starts afresh. Several tests kill the host process and expect its
 * successor to carry on with what was set up.
 */
import { type ChildProcess, execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { describe, expect, onTestFinished, test } from 'vitest';
import { shareStage } from '../../../test/shareStage.ts';
import { openTestShell, type TestShell } from '../../../test/shell.ts';
import type { MenuItem, StandardItem } from '../contract.ts';
import { serviceCases } from '../serviceCases.ts';
import { HostConnection } from './hostConnection.ts';
import { createPower } from './power.ts';

// Tells the shared cases how to get a shell here, how to press keys and how to answer a dialog.
serviceCases(async ({ hasKeyring }) => {
  const { shell, desktop, close } = await openTestShell({});
  if (hasKeyring) {
    const options = { env: desktop.env, input: 'password' };
    // The daemon reads the password from its standard input and then goes to the background, so
    // this call returns while the keyring stays open.
    execFileSync('gnome-keyring-daemon', ['--unlock', '--components=secrets', '--daemonize'], options);
  }
  let person: ChildProcess | undefined;
  return {
    shell,
    press: desktop.keys.tap,
    // A program of its own, because some dialogs hold this process. It goes on until the dialog is gone, or a key
    // that came too early would hold it for ever.
    answerDialog: (title, key) => {
      // One program at a time answers dialogs; an earlier one may still be waiting for a window
      // that never came.
      person?.kill();
      // The title goes into a regular expression and between single quotes of a shell command, so
      // it must hold no character that means something to either.
      const search = (option = '') => `xdotool search ${option} --onlyvisible --name '^${title}$'`;
      const answer = `while ${search()} windowactivate --sync; do xdotool key ${key}; sleep 1; done`;
      // The search with --sync waits until the dialog appears. After that the key is pressed about
      // once a second for as long as a window with exactly this title is visible.
      person = desktop.start('/bin/sh', ['-c', `${search('--sync')}; ${answer}`], { stdio: 'ignore' });
    },
    close,
  };
});

/**
 * The page keeps Ctrl+K for itself and leaves other keys alone, which the menu test relies on. The
 * text is there to be selected and cut, and clicks can be read with page.run.
 */
const PAGE = `<!doctype html><title>Page</title><textarea autofocus>text</textarea><script>
  addEventListener('keydown', (event) => event.ctrlKey && event.key === 'k' && event.preventDefault());
  let clicks = 0;
  addEventListener('click', () => clicks++);
</script>`;
const ICON = join(import.meta.dirname, '../../../resources/icons/tray.png');

let stage: TestShell;

/**
 * Waits for the command to end, returns its output and throws if it fails. The raised maxBuffer is
 * needed for the clipboard image of five million bytes, which is beyond Node's default limit.
 */
const run = (command: string, args: string[], input?: string | Buffer) =>
  execFileSync(command, args, { env: stage.desktop.env, input, maxBuffer: 1e9, stdio: 'pipe' });

/** Exactly this was seen, in this order; and now something new may come. */
async function expectSeen(seen: string[], ...expected: string[]) {
  await expect.poll(() => seen).toEqual(expected);
  // Emptied in place, because the callbacks hold this same array.
  seen.length = 0;
}

describe('on a Linux desktop', () => {
  const { renew } = shareStage(
    () => openTestShell({ 'index.html': PAGE }, { width: 1000, height: 700 }),
    (opened) => {
      stage = opened;
    },
  );

  // Kills the host and returns once another process has taken its place. The new host may still be
  // setting things up then, so callers poll for what they expect of it.
  async function restartHost() {
    onTestFinished(renew); // no shell puts up with this very often
    const [host = 0] = stage.processes('\0-m\0host\0');
    process.kill(host, 'SIGKILL');
    // While no host is running the old number is used, so the poll ends only when a different
    // process is there.
    await expect.poll(() => stage.processes('\0-m\0host\0')[0] ?? host).not.toBe(host);
  }

  test('other programs read our clipboard, and we read theirs', async () => {
    const { clipboard } = stage.shell;
    const paste = (...args: string[]) => run('xclip', ['-o', '-selection', 'clipboard', ...args]);
    const copy = (content: string | Buffer, ...args: string[]) =>
      // xclip lives on with its outputs, which would keep this waiting.
      execFileSync('xclip', ['-selection', 'clipboard', ...args], {
        env: stage.desktop.env,
        input: content,
        stdio: ['pipe', 'ignore', 'ignore'],
      });

    // A repeated word and not a real picture, so it comes back equal only if the bytes are passed
    // on unread.
    const image = Buffer.alloc(5_000_000, 'picture');
    await clipboard.write({
      text: 'Größe ✓',
      formats: { 'text/html': Buffer.from('<b>'), 'image/png': image },
    });
    expect(paste().toString()).toBe('Größe ✓');
    expect(paste('-t', 'text/html').toString()).toBe('<b>');
    expect(paste('-t', 'image/png').equals(image)).toBe(true);

    copy('von außen');
    await expect.poll(() => clipboard.readText()).toBe('von außen'); // xclip ends before it has the clipboard
    expect(await clipboard.readAll()).toEqual({ text: 'von außen', formats: {} });
    copy(image, '-t', 'image/png');
    // Gives an empty buffer until the image is offered, so the poll can go on comparing.
    const readImage = async () => Buffer.from((await clipboard.readAll())?.formats?.['image/png'] ?? []);
    await expect.poll(async () => (await readImage()).equals(image)).toBe(true);
  });

  test('what we have on the clipboard outlives the host, and the application', async () => {
    const { clipboard } = stage.shell;
    const keepers = () => stage.processes('clipboard_keeper');
    await clipboard.write({ text: 'copied' });
    await restartHost();
    await expect.poll(() => run('xclip', ['-o', '-selection', 'clipboard']).toString()).toBe('copied');

    // A stopped host can not take the clipboard, so the write is still open when that host is
    // killed. It has to be completed with the next one, and the promise must not fail in between.
    for (const host of stage.processes('\0-m\0host\0')) process.kill(host, 'SIGSTOP');
    const writing = clipboard.write({ text: 'on its way' });
    await restartHost();
    await writing;
    expect(run('xclip', ['-o', '-selection', 'clipboard']).toString()).toBe('on its way');

    const formats = { 'text/html': new TextEncoder().encode('<table>') };
    // Text alone, formats alone and both, since the keeper has to offer each combination just as
    // it was written.
    for (const content of [{ text: 'a', formats: {} }, { formats }, { text: 'a\tb', formats }]) {
      await clipboard.write(content);
      await clipboard.outlive();
      // Still one in the second and third round, so the keeper of the round before is gone.
      expect(keepers()).toHaveLength(1);
      // toBe compares identity, so this waits until the answer is no longer the very object that
      // was written.
      await expect.poll(() => clipboard.readAll()).not.toBe(content); // but what the keeper offers
      expect(await clipboard.readAll()).toEqual(content);
    }
    // A new write by the shell makes the kept content obsolete, and the keeper has to end.
    await clipboard.write({ text: 'something else' });
    await expect.poll(keepers).toEqual([]);
  });

  test('a held key is one press, whatever the lock keys and the layout say', async () => {
    const { shell, desktop } = stage;
    const { keys } = desktop;
    const seen: string[] = [];
    for (const key of ['F8', 'Control+Q', 'Control+Super']) {
      expect(await shell.shortcuts.register(key, () => seen.push(key))).toBe(true);
    }
    // Held for 900 ms the key has begun to repeat, yet it counts once. With the tap that follows,
    // that makes two entries.
    await keys.down('F8');
    await setTimeout(900); // a key begins to repeat after 660 ms
    await keys.up('F8');
    await keys.tap('F8');
    await expectSeen(seen, 'F8', 'F8');

    // Caps Lock is a modifier to X11, so a shortcut has to be heard with it as well. The second
    // tap turns it off again for the steps that follow.
    await keys.tap('Caps_Lock');
    await keys.tap('F8');
    await keys.tap('Caps_Lock');
    // Two modifiers without another key, pressed in the other order than they were registered in.
    await keys.tap('super+ctrl');
    await expectSeen(seen, 'F8', 'Control+Super');

    await desktop.setLayout('fr'); // which types an A where others have Q
    const placeOfQ = '24';
    // The shortcut follows the letter, not the place of the key. The new layout may take effect a
    // moment later, so each try presses the key again, and splice hands over what was seen and
    // clears it for the next try.
    await expect
      .poll(async () => {
        run('xdotool', ['keydown', 'ctrl', 'key', placeOfQ, 'keyup', 'ctrl']);
        return seen.splice(0);
      })
      .toContain('Control+Q');
  });

  const file: StandardItem[] = ['reload', 'select-all', 'cut', 'toggle-full-screen', 'close'];
  // Builds a menu whose actions report into the given list. The entry under Ctrl+K must never run
  // while the page handles that key; "stolen" in the list would make the next comparison fail.
  const menuOf = (seen: string[]): MenuItem[] => [
    {
      kind: 'submenu',
      label: 'File',
      items: [
        { kind: 'action', label: 'Settings…', accelerator: 'Ctrl+,', run: () => seen.push('settings') },
        { kind: 'action', label: "The page's", accelerator: 'Ctrl+K', run: () => seen.push('stolen') },
        { kind: 'separator' },
        ...file.map((item): MenuItem => ({ kind: 'standard', item })),
      ],
    },
  ];

  test("a window's menu hears the keys that its page leaves, and does what is standard", async () => {
    const { shell, desktop } = stage;
    const window = shell.windows.create({ width: 500, height: 300 });
    const seen: string[] = [];
    window.setMenu(menuOf(seen));
    window.on('closing', (request) => {
      seen.push('closing');
      // Cancelled, so the window stays open for the steps after Ctrl+W.
      request.cancel();
    });
    await window.page.load();
    // The keys go to whichever window has the focus, so pressing them earlier could miss this one.
    await expect.poll(() => window.isFocused()).toBe(true);
    await window.page.run('document.querySelector("textarea").focus()');

    for (const key of ['ctrl+k', 'ctrl+comma', 'ctrl+w']) await desktop.keys.tap(key);
    await expectSeen(seen, 'settings', 'closing');
    // Select all and cut act on the textarea, so its content, "text", ends up on the clipboard.
    for (const key of ['ctrl+a', 'ctrl+x']) await desktop.keys.tap(key);
    await expect.poll(() => shell.clipboard.readText()).toBe('text');
    await desktop.keys.tap('F11');
    await expect.poll(() => window.isFullScreen()).toBe(true);
    await desktop.keys.tap('F11');
    await expect.poll(() => window.isFullScreen()).toBe(false);

    // The first entry, by the menu itself.
    for (const key of ['F10', 'Down', 'Return']) await desktop.keys.tap(key);
    await expectSeen(seen, 'settings');
  });

  test('a window without a frame has its menu under F10, and under the right mouse button', async () => {
    const { shell, desktop } = stage;
    const { keys, mouse } = desktop;
    const window = shell.windows.create({ width: 500, height: 300, frame: false });
    const seen: string[] = [];
    window.setMenu(menuOf(seen));
    await window.page.load();
    await expect.poll(() => window.isFocused()).toBe(true);

    // Lists the visible windows. An open menu is a window of its own, so the list differs from the
    // one taken before for as long as the menu is there.
    const visible = () => run('xdotool', ['search', '--onlyvisible', '--class', '.']).toString();
    const withoutMenu = visible();
    // Waits until the menu is open, walks to its first entry and waits until it is closed again,
    // so the next way of opening it starts from the same state.
    const chooseFirst = async (...keysToIt: string[]) => {
      await expect.poll(visible).not.toBe(withoutMenu);
      for (const key of keysToIt) await keys.tap(key);
      await expectSeen(seen, 'settings');
      await expect.poll(visible).toBe(withoutMenu);
    };
    await keys.tap('F10');
    await chooseFirst('Right', 'Return');
    // The point has to lie on the window, which is 500 by 300 on a desktop of 1000 by 700. Opened
    // from here, the menu takes one more Down than it does under F10.
    await mouse.move(500, 400);
    await mouse.click(3);
    await chooseFirst('Down', 'Right', 'Return');
  });

  test('a page is enlarged by every plus of the keyboard, to where it can still be read', async () => {
    const { shell, desktop } = stage;
    const window = shell.windows.create({ width: 600, height: 300, fullScreenable: false });
    const items: StandardItem[] = ['zoom-in', 'zoom-out', 'reset-zoom', 'toggle-full-screen'];
    window.setMenu(items.map((item): MenuItem => ({ kind: 'standard', item })));
    await window.page.load();
    await expect.poll(() => window.isFocused()).toBe(true);
    // The window is 600 wide, so the zoom is 600 divided by the width that the page sees: at 1.2
    // the page measures 500. The comparison allows a difference of less than 0.05.
    const expectZoom = async (zoom: number, ...keys: string[]) => {
      for (const key of keys) await desktop.keys.tap(key);
      await expect.poll(() => window.page.run('600 / innerWidth')).toBeCloseTo(zoom, 1);
    };

    await expectZoom(1.2, 'ctrl+equal');
    // Two more steps, from 1.2 to about 1.73, with the plus of the main keys and that of the
    // number pad.
    await expectZoom(1.2 ** 3, 'ctrl+plus', 'ctrl+KP_Add');
    await expectZoom(1.2, 'ctrl+minus', 'ctrl+KP_Subtract');
    // Ten steps up from 1.2 would come to more than 7, so the zoom has to stop at 3.
    await expectZoom(3, ...Array(10).fill('ctrl+equal'));
    // Twelve steps down from 3 would come to about 0.34, so it has to stop at 0.5.
    await expectZoom(0.5, ...Array(12).fill('ctrl+minus'));
    // This window may not fill the screen, so F11 must leave its width alone. Otherwise the page
    // would be wider and the result would not be 1.
    await expectZoom(1, 'F11', 'ctrl+0');
    expect(window.isFullScreen()).toBe(false);
  });

  test('what was set up is there again after the host has died', async () => {
    const { shell, desktop } = stage;
    const seen: string[] = [];
    await shell.shortcuts.register('F7', () => seen.push('F7'));
    const window = shell.windows.create({ width: 500, height: 300 });
    window.setMenu(menuOf(seen));
    await window.page.load();
    // Listened for before the host is killed, so that the load by the new host can not be missed.
    const loaded = once(window.page, 'loaded');
    await restartHost();
    await loaded;
    window.focus();
    await expect.poll(() => window.isFocused()).toBe(true);
    await desktop.keys.tap('F7');
    await desktop.keys.tap('ctrl+comma');
    await expectSeen(seen, 'F7', 'settings');
  });

  test('a dialog keeps the person from its parent, and from no other window', async () => {
    const { shell, desktop } = stage;
    const size = { width: 100, height: 100, frame: false };
    // Two windows, each 100 wide, at 0 and at 200. The clicks at 50 and 250 therefore hit the
    // middle of each, and only the second, which is not the dialog's parent, may count one.
    const windows = [0, 200].map((x) => shell.windows.create({ ...size, x, y: 0 }));
    const clicks = () => Promise.all(windows.map(({ page }) => page.run('clicks')));
    for (const { page } of windows) await page.load();
    const answer = shell.dialogs.showMessage({ title: 'Ask', message: 'Really?', parent: windows[0] });
    await expect.poll(async () => (await desktop.focusedWindow())?.title).toBe('Ask');
    for (const x of [50, 250]) {
      await desktop.mouse.move(x, 50);
      await desktop.mouse.click();
    }
    await expect.poll(clicks).toEqual([0, 1]);
    // The click has gone to another window, so the dialog needs the focus back before Escape can
    // reach it.
    run('xdotool', ['search', '--name', '^Ask$', 'windowactivate', '--sync']);
    await desktop.keys.tap('Escape');
    expect(await answer).toBe(0);
  });

  test('a dialog that nobody expects leaves the keyboard to whoever is typing', async () => {
    const { shell, desktop } = stage;
    const editor = await desktop.openEditor();
    const answer = shell.dialogs.showMessage({ title: 'News', message: 'Now?', isUnexpected: true });
    const search = ['search', '--sync', '--onlyvisible', '--name', '^News$'];
    // Typing begins only when the dialog is visible. Otherwise the text could reach the editor
    // before there was anything to take the keyboard away.
    run('xdotool', search);
    await desktop.keys.type('on');
    await expect.poll(editor.text).toBe('on');
    run('xdotool', [...search, 'windowactivate', '--sync']);
    await desktop.keys.tap('Escape');
    expect(await answer).toBe(0);
  });

  test('a dialog stops nothing else, and offers the files that were asked for', async () => {
    const { shell, desktop } = stage;
    const folder = join(desktop.home, 'recordings');
    mkdirSync(folder);
    // The filter names "wav" in small letters and must find B.WAV too, but not the notes.
    for (const name of ['a.wav', 'B.WAV', 'notes.txt']) writeFileSync(join(folder, name), '');
    const filters = [{ name: 'Sound', extensions: ['wav'] }];
    const chosen = shell.dialogs.openFiles({ title: 'Sounds', startIn: folder, filters, several: true });
    await expect.poll(async () => (await desktop.focusedWindow())?.title).toBe('Sounds');
    // The dialog is still open here, as its answer has not been awaited, and the clipboard has to
    // work all the same.
    await shell.clipboard.write({ text: 'meanwhile' });
    expect(await shell.clipboard.readText()).toBe('meanwhile');
    // Keys pressed before the list is filled choose nothing, so they are pressed again in each
    // round. The race gives undefined after 300 ms for as long as the dialog has no answer.
    await expect
      .poll(async () => {
        await desktop.keys.tap('ctrl+a'); // the list fills a moment later
        await desktop.keys.tap('Return');
        return Promise.race([chosen, setTimeout(300)]);
      })
      .toEqual([join(folder, 'B.WAV'), join(folder, 'a.wav')]);
  });

  /** In the right half of the panel, which is grey, our icon is the one thing with a colour. */
  async function findIcon() {
    const y = 13;
    // Reads a colour written as #rrggbb and compares its strongest and weakest part. Grey such as
    // #808080 gives 0, while #2060c0 gives 192 - 32 = 160 and counts as coloured.
    const isColored = (color: string) => {
      const parts = [1, 3, 5].map((start) => Number.parseInt(color.slice(start, start + 2), 16));
      return Math.max(...parts) - Math.min(...parts) > 60;
    };
    // Looks at every fourth pixel of one row, from 500 to 996.
    const places = Array.from({ length: 125 }, (_, step) => 500 + step * 4);
    const find = () => places.find((x) => isColored(stage.desktop.pixel(x, y)));
    await expect.poll(find).toBeDefined();
    return { x: find() ?? 0, y };
  }

  test('a tray icon is one when a panel shows it, and takes clicks and choices', async () => {
    const { shell, desktop } = stage;
    const seen: string[] = [];
    const menu: MenuItem[] = [{ kind: 'action', label: 'Quit_now', run: () => seen.push('quit') }];
    // A missing picture and an empty menu must not make the creation fail.
    (await shell.createTray({ icon: 'missing.png', tooltip: 'Gone', menu: [] })).destroy();
    const tray = await shell.createTray({ icon: ICON, tooltip: 'Vorlen', menu });
    tray.on('clicked', () => seen.push('clicked'));
    // No panel is running yet, so there is nowhere for the icon to appear.
    expect(tray.isVisibleToPeople()).toBe(false);

    const panel = desktop.start('xfce4-panel', ['--disable-wm-check'], { stdio: 'ignore' });
    await expect.poll(() => tray.isVisibleToPeople()).toBe(true);
    // The new host has to offer the icon to the panel again, and the clicks below then go to that
    // icon.
    await restartHost();
    await expect.poll(() => tray.isVisibleToPeople()).toBe(true);

    const { x, y } = await findIcon();
    await desktop.mouse.move(x, y);
    await desktop.mouse.click();
    await expectSeen(seen, 'clicked');
    await desktop.mouse.click(3);
    await expect
      .poll(async () => {
        for (const key of ['Down', 'Return']) await desktop.keys.tap(key); // the menu opens a moment later
        return seen;
      })
      .toContain('quit');

    // Without a panel the icon has to count as invisible again, although the tray still exists.
    panel.kill();
    await expect.poll(() => tray.isVisibleToPeople()).toBe(false);
  });

  /** Plays a service of the desktop, from one of the templates that there are. */
  function mock(template: string, bus: 'session' | 'system', name: string, parameters = {}) {
    const args = [
      '-m',
      'dbusmock',
      `--${bus}`,
      '--template',
      template,
      '--parameters',
      JSON.stringify(parameters),
    ];
    const program = stage.desktop.start('/usr/bin/python3', args, { stdio: ['ignore', 'pipe', 'inherit'] });
    const asked: string[] = [];
    // The mock prints the calls that it gets. They arrive in pieces of any length, so the tests
    // join them before searching.
    program.stdout?.on('data', (data) => asked.push(String(data)));
    // The object's path is made from its name: org.freedesktop.Notifications becomes
    // /org/freedesktop/Notifications. The signal itself comes as JSON on standard input, so its
    // values need no quoting inside the program.
    const emitter = `
import dbus, json, sys
service = dbus.${bus === 'system' ? 'SystemBus' : 'SessionBus'}().get_object('${name}', '/${name.replaceAll('.', '/')}')
dbus.Interface(service, 'org.freedesktop.DBus.Mock').EmitSignal(*json.load(sys.stdin))`;
    return {
      asked,
      // Throws when the service does not answer, which lets a test poll it to learn when the mock
      // is ready.
      emit: (target: string, signal: string, signature: string, ...values: unknown[]) =>
        run('/usr/bin/python3', ['-c', emitter], JSON.stringify([target, signal, signature, values])),
    };
  }

  test('a notification is shown as it was written, and can be clicked', async () => {
    const { notify } = stage.shell;
    expect(await notify({ title: 'Nobody shows it' })).toBe(false);
    const seen: string[] = [];
    const name = 'org.freedesktop.Notifications';
    const service = mock('notification_daemon', 'session', name, {
      capabilities: 'body body-markup actions',
    });
    const notification = { title: 'Meeting', body: '<b> & co', onClick: () => seen.push('clicked') };
    // The mock takes a moment to start, and until then nobody shows the notification and the
    // answer is false.
    await expect.poll(() => notify(notification)).toBe(true);
    // The service says that it reads markup in the body, so the signs have to arrive escaped to be
    // seen as they were written. The action "default" is there because of onClick.
    await expect.poll(() => service.asked.join()).toContain('"&lt;b&gt; &amp; co" ["default", ');
    // The types are an unsigned number and a string: notification 1, the first that was accepted,
    // and the action that was chosen.
    service.emit(name, 'ActionInvoked', 'us', 1, 'default');
    await expectSeen(seen, 'clicked');
    for (const title of ['Asked', 'Answered']) await notify({ title, about: 'question' });
    // Both are about the same question, so the first of them, which got the number 2, has to be
    // closed before the second is shown.
    await expect.poll(() => service.asked.join()).toMatch(/"Asked".*CloseNotification 2\b.*"Answered"/s);
  });

  test.each([
    ['a screen locker that tells nobody', true],
    ['a viewer of another desktop that fills the screen', false],
  ])('%s keeps all keys to itself: locked is %s', async (_, isLocker) => {
    const { shell, desktop } = stage;
    expect(await shell.power.isLocked()).toBe(false);
    // The number becomes override_redirect, which takes a window out of the window manager's
    // hands. It is the one difference between the two programs; both cover the screen and hold the
    // keyboard.
    const program = desktop.start('/usr/bin/python3', ['-c', KEEP_KEYBOARD, `${Number(isLocker)}`], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    // The program prints a word once it has the keyboard. Asking earlier could find the desktop
    // still free.
    if (program.stdout) await once(program.stdout, 'data');
    expect(await shell.power.isLocked()).toBe(isLocker);
  });

  // First waits until its window is the one at the point 20, 20, then asks for the keyboard until
  // the grab returns 0, which means success. Afterwards it keeps both until it is ended.
  const KEEP_KEYBOARD = `
import sys, time
from Xlib import X, display
d = display.Display()
root = d.screen().root
size = root.get_geometry()
window = root.create_window(0, 0, size.width, size.height, 0, 0, override_redirect=int(sys.argv[1]))
window.map()
while root.translate_coords(root, 20, 20).child == X.NONE: time.sleep(0.01)
while root.grab_keyboard(False, X.GrabModeAsync, X.GrabModeAsync, X.CurrentTime): time.sleep(0.01)
print('kept', flush=True)
while True: d.next_event()
`;

  test('waking up, locking and unlocking are told once each', async () => {
    const { desktop } = stage;
    const login = 'org.freedesktop.login1';
    // The test starts a bus of its own at the address that the desktop's programs take for the
    // system bus, so the mocked login service can live there.
    const systemBus = `--address=${desktop.env.DBUS_SYSTEM_BUS_ADDRESS}`;
    desktop.start('dbus-daemon', ['--session', '--nofork', systemBus], { stdio: 'ignore' });
    const service = mock('logind', 'system', login);
    const wake = (asleep: boolean) => service.emit(`${login}.Manager`, 'PrepareForSleep', 'b', asleep);
    // Throws until the mock is on the bus. The signals sent here are not counted, because the host
    // that listens is created afterwards.
    await expect.poll(() => wake(false)).toBeDefined();

    const host = new HostConnection(desktop.env);
    const power = createPower(host);
    const seen: string[] = [];
    power.on('resumed', () => seen.push('resumed'));
    power.on('locked', () => seen.push('locked'));
    power.on('unlocked', () => seen.push('unlocked'));
    // Listened for before the start. createPower has added its own listener earlier, so the
    // request to watch has been sent by the time this resolves.
    const started = new Promise((resolve) => host.on('started', resolve));
    host.start();
    await started;
    await power.isLocked(); // it listens now

    // Falling asleep is not reported, so the two signals make one "resumed".
    wake(true);
    wake(false);
    await expectSeen(seen, 'resumed');
    // Each change is told twice, by the login service and by the screen saver, and must be passed
    // on once.
    for (const locked of [true, false]) {
      const values = [`${login}.Session`, { LockedHint: locked }, ['nothing else']];
      service.emit('org.freedesktop.DBus.Properties', 'PropertiesChanged', 'sa{sv}as', ...values);
      const screenSaver = [
        '/org/xfce/ScreenSaver',
        'org.xfce.ScreenSaver.ActiveChanged',
        `boolean:${locked}`,
      ];
      run('dbus-send', ['--session', '--type=signal', ...screenSaver]);
    }
    wake(false);
    await expectSeen(seen, 'locked', 'unlocked', 'resumed');
    host.end();
  });

  test('what is opened reaches the chosen program whole, and no shell', async () => {
    const { shell, desktop } = stage;
    const { opener } = shell;
    // A shell would split this name at its spaces and run the command inside it. It has to arrive
    // as one argument, letter for letter.
    const note = join(desktop.home, `a 'note' $(touch oops).txt`);
    writeFileSync(note, 'text');
    const log = join(desktop.home, 'opened');
    const program = join(desktop.home, 'open-it');
    // Writes each argument on a line of its own, so a name that had been split would show up as
    // several lines.
    writeFileSync(program, `#!/bin/sh\nprintf '%s\\n' "$@" >> ${log}\n`, { mode: 0o755 });
    const types = ['x-scheme-handler/https', 'text/plain', 'inode/directory'];
    // A desktop entry for that program, which the list of default applications below chooses for
    // web addresses, text files and folders.
    const entry = ['[Desktop Entry]', 'Type=Application', 'Name=Open it', `Exec=${program} %u`];
    mkdirSync(join(desktop.home, '.local/share/applications'), { recursive: true });
    writeFileSync(join(desktop.home, '.local/share/applications/open-it.desktop'), entry.join('\n'));
    mkdirSync(join(desktop.home, '.config'), { recursive: true });
    const choices = types.map((type) => `${type}=open-it.desktop`);
    writeFileSync(
      join(desktop.home, '.config/mimeapps.list'),
      ['[Default Applications]', ...choices].join('\n'),
    );

    await opener.openAddress('https://vorlen.example/?a=1&b=;reboot');
    await opener.openPath(note);
    await opener.showInFolder(note);
    // Showing a file in its folder opens the folder, so the third entry is the home of the desktop
    // and not the note.
    const opened = ['https://vorlen.example/?a=1&b=;reboot', note, desktop.home];
    // The three programs run independently and may write in any order, so both sides are sorted.
    // Until the first has written, reading the log throws and the poll tries again.
    await expect
      .poll(() => readFileSync(log, 'utf8').trim().split('\n').toSorted())
      .toEqual(opened.toSorted());

    // Three ways to fail that the caller must hear of: an address of a kind that no program was
    // chosen for, text that is no address at all, and a file that does not exist.
    await expect(opener.openAddress('unheard-of://place')).rejects.toThrow();
    await expect(opener.openAddress('no address')).rejects.toThrow('Invalid URL');
    await expect(opener.openPath(join(desktop.home, 'none'))).rejects.toThrow('no such file');
  });
});
