/*
 * Tries the GTK shell's windows on a desktop of 800 by 600 and compares what they say of
 * themselves with the screen's pixels, the desktop's focused window and what the page noted. The
 * tests share one stage, and most make their window with open(). The last two start a second shell
 * on the same desktop, with a changed window manager promise or text scale. Effects reach the
 * screen late, so they are polled for before anything is checked at once.
 */
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { output } from '../../../test/desktop/programs.ts';
import { shareStage } from '../../../test/shareStage.ts';
import { openTestShell, type TestShell } from '../../../test/shell.ts';
import type { ShellWindow, WindowOptions } from '../contract.ts';
import { createGtkShell } from './gtkShell.ts';

/** The pointer's and the keyboard's doings are noted; a half-transparent red sheet fills the window. */
const PAGE = `<!doctype html><title>Page</title>
<style>body { margin: 0; height: 100vh; background: #ff0000 } body:hover { background: #0000ff }</style>
<input autofocus><script>
  globalThis.seen = [];
  for (const type of ['click', 'keydown']) addEventListener(type, (event) => seen.push(event.key ?? type));
</script>`;

/**
 * A second program whose green window fills the screen, so that one pixel tells it from the red or
 * blue page.
 */
const FULL_SCREEN = `
import gi
gi.require_version('Gtk', '3.0')
from gi.repository import Gtk
window = Gtk.Window(title='Full screen')
style = Gtk.CssProvider()
style.load_from_data(b'window { background: #00ff00 }')
window.get_style_context().add_provider(style, 600)
window.fullscreen()
window.show()
Gtk.main()`;

/** Makes GTK believe that the window manager tells of each frame, as GNOME's does. */
const PROMISE = `
from Xlib import Xatom
from Xlib.display import Display
display = Display()
root, supported = display.screen().root, display.intern_atom('_NET_SUPPORTED')
known = list(root.get_full_property(supported, Xatom.ATOM).value)
root.change_property(supported, Xatom.ATOM, 32, [*known, display.intern_atom('_NET_WM_FRAME_DRAWN')])
display.sync()`;

/**
 * Covers x 100 to 300 and y 100 to 200: the pixel at 150, 150 lies within, those at 50, 50 and
 * 500, 500 outside. It starts hidden, so that a test can set click-through before it is shown.
 */
const overlay: WindowOptions = {
  ...{ x: 100, y: 100, width: 200, height: 100 },
  ...{
    frame: false,
    transparent: true,
    focusable: false,
    inTaskbar: false,
    topLevel: 'screen-saver',
    show: false,
  },
};

let stage: TestShell;
const { renew } = shareStage(
  () => openTestShell({ 'index.html': PAGE }, { width: 800, height: 600 }),
  (opened) => {
    stage = opened;
  },
);

/**
 * Waits for the page to load, so that `seen` exists when a test asks for it. It does not show a
 * window made with `show: false`.
 */
async function open(options: WindowOptions): Promise<ShellWindow> {
  const window = stage.shell.windows.create(options);
  await window.page.load();
  return window;
}

test('an overlay is seen over the editor, which keeps the focus and gets the clicks', async () => {
  const { desktop } = stage;
  const editor = await desktop.openEditor();
  const window = await open(overlay);
  window.setClickThrough('on');
  window.showWithoutFocus();
  await expect.poll(() => desktop.pixel(150, 150)).toBe('#ff0000');

  await desktop.mouse.move(150, 150);
  await desktop.mouse.click();
  await desktop.keys.type('typed');
  // Waited for first: once the editor has the keys, the earlier click has had its time to arrive
  // too, and an empty `seen` below means something.
  await expect.poll(editor.text).toBe('typed');
  // Had the pointer reached the page, body:hover would have turned it blue.
  expect(desktop.pixel(150, 150)).toBe('#ff0000');
  expect(await window.page.run('seen')).toEqual([]);
});

test('an overlay stays above a full-screen window that has the focus', async () => {
  const { desktop } = stage;
  const window = await open(overlay);
  window.showWithoutFocus();
  desktop.start('/usr/bin/python3', ['-c', FULL_SCREEN]);
  // This pixel lies beside the overlay, so green here means that the other window has been drawn.
  await expect.poll(() => desktop.pixel(50, 50)).toBe('#00ff00');
  await expect.poll(async () => (await desktop.focusedWindow())?.title).toBe('Full screen');
  // Clicks the full-screen window itself, beside the overlay, which has to stay on top even then.
  await desktop.mouse.move(500, 500);
  await desktop.mouse.click();
  await expect.poll(() => desktop.pixel(150, 150)).toBe('#ff0000');
  window.hide();
  // Green in the overlay's place shows that the full-screen window really lay beneath it, and that
  // the next red is newly drawn.
  await expect.poll(() => desktop.pixel(150, 150)).toBe('#00ff00');
  window.showWithoutFocus();
  await expect.poll(() => desktop.pixel(150, 150)).toBe('#ff0000');
  expect((await desktop.focusedWindow())?.title).toBe('Full screen');
});

test('the pointer over a click-through window is shown to its page if asked for', async () => {
  const { desktop } = stage;
  // Out of the overlay's place, so that the page begins without hover and red.
  await desktop.mouse.move(500, 500);
  const window = await open(overlay);
  window.setClickThrough('moves-reach-page');
  window.showWithoutFocus();
  await expect.poll(() => desktop.pixel(250, 150)).toBe('#ff0000');
  await desktop.mouse.move(150, 150);
  // The pixel is 100 to the right of the pointer; it turns blue as well because the body fills the
  // window.
  await expect.poll(() => desktop.pixel(250, 150)).toBe('#0000ff');
  await desktop.mouse.move(500, 500);
  await expect.poll(() => desktop.pixel(250, 150)).toBe('#ff0000');

  window.setClickThrough('off');
  await desktop.mouse.move(250, 150);
  await desktop.mouse.click();
  // Exactly one entry: the moves before are not noted, and the click arrives now that
  // click-through is off.
  await expect.poll(() => window.page.run('seen')).toEqual(['click']);
});

test('an overlay made focusable gets the keys, and gives them back', async () => {
  const { desktop } = stage;
  const editor = await desktop.openEditor();
  const window = await open(overlay);
  window.showWithoutFocus();
  // Must do nothing while the window is not focusable, so the "a" still goes to the editor.
  window.focus();
  await desktop.keys.type('a');
  await expect.poll(editor.text).toBe('a');

  window.setFocusable(true);
  window.focus();
  await expect.poll(() => window.isFocused()).toBe(true);
  await desktop.keys.type('b');
  await expect.poll(() => window.page.run('seen')).toEqual(['b']);

  window.setFocusable(false);
  await expect.poll(() => window.isFocused()).toBe(false);
  await desktop.keys.type('c');
  // The "b" is missing because the page got it. The "c" shows that the editor has the focus again
  // without being clicked.
  await expect.poll(editor.text).toBe('ac');
  expect(window.isVisible()).toBe(true);
});

test('a window that gives up the focus leaves it to the one before', async () => {
  const { desktop } = stage;
  // Opened first, so that there is a window for the focus to return to.
  await desktop.openEditor();
  const window = await open({ width: 300, height: 200, title: 'Panel' });
  window.focus();
  await expect.poll(async () => (await desktop.focusedWindow())?.title).toBe('Panel');
  window.blur();
  await expect.poll(async () => (await desktop.focusedWindow())?.title).toBe('Editor');
  expect(window.isVisible()).toBe(true);
});

test.each([
  ['decorated', {}],
  ['frameless', { frame: false }],
  ['not resizable', { frame: false, resizable: false }],
  ['unmanaged', overlay],
])('what is said of the bounds of a %s window holds on the screen', async (_, options) => {
  const { desktop } = stage;
  // The far corner lies outside all the places where the window is shown below; under the pointer
  // the page would be blue, not red.
  await desktop.mouse.move(799, 599);
  const smallest = { minWidth: 150, minHeight: 80 };
  const window = await open({ ...options, width: 400, height: 300, ...smallest, show: false });
  const look = () => window.page.run('[innerWidth, innerHeight]');
  // The inner size equals the size asked for in the decorated case too, so bounds do not count the
  // decorations.
  await expect.poll(look).toEqual([400, 300]);

  // Set while the window is hidden: its page has to take the new size before it is shown.
  window.setBounds({ x: 420, y: 310, width: 200, height: 100 });
  await expect.poll(look).toEqual([200, 100]);
  window.showWithoutFocus();
  // The window reaches from 420 to 620 and from 310 to 410, so this pixel near its lower right
  // corner checks place and size together.
  await expect.poll(() => desktop.pixel(600, 400)).toBe('#ff0000');
  expect(window.getBounds()).toEqual({ x: 420, y: 310, width: 200, height: 100 });

  // The width of 50 is below the minimum and becomes 150; the height of 120 is above its minimum
  // of 80 and stays.
  window.setBounds({ x: 310, y: 220, width: 50, height: 120 });
  const said = new Set<string>();
  // Asks again and again for half a second, pausing with the promise form of setTimeout so that
  // events come in between. The set may end with one entry only: neither the old bounds nor the
  // width of 50 may be reported on the way.
  for (const end = Date.now() + 500; Date.now() < end; await setTimeout(1)) {
    said.add(Object.values(window.getBounds()).join(' '));
  }
  expect([...said]).toEqual(['310 220 150 120']);
  await expect.poll(look).toEqual([150, 120]);
  await expect.poll(() => desktop.pixel(450, 330)).toBe('#ff0000');
  expect(window.getBounds()).toEqual({ x: 310, y: 220, width: 150, height: 120 });

  window.hide();
  // What is left out stays as it was, here y at 220 and the height at 120. The window then covers
  // 10 to 310 and 220 to 340, which holds the pixel at 20, 330.
  window.setBounds({ x: 10, width: 300 });
  window.showWithoutFocus();
  await expect.poll(look).toEqual([300, 120]);
  await expect.poll(() => desktop.pixel(20, 330)).toBe('#ff0000');
});

test('a window is minimised, maximised and brought back', async () => {
  const window = await open({ width: 300, height: 200 });
  window.maximize();
  await expect.poll(() => window.isMaximized()).toBe(true);
  // The full width of the stage's desktop.
  await expect.poll(() => window.getBounds().width).toBe(800);
  window.unmaximize();
  await expect.poll(() => window.getBounds().width).toBe(300);
  window.minimize();
  await expect.poll(() => window.isMinimized()).toBe(true);
  window.restore();
  await expect.poll(() => window.isMinimized()).toBe(false);
});

test('the window manager asks before it closes a window', async () => {
  const window = await open({ width: 300, height: 200 });
  window.focus();
  // Alt+F4 goes to the window with the focus, so it must not be pressed earlier.
  await expect.poll(() => window.isFocused()).toBe(true);
  const asked: string[] = [];
  // Listens once: the first request is cancelled, and the second finds no listener and closes the
  // window.
  window.once('closing', (request) => {
    asked.push('closing');
    request.cancel();
  });
  await stage.desktop.keys.tap('alt+F4');
  await expect.poll(() => asked).toEqual(['closing']);
  expect(window.isDestroyed()).toBe(false);
  await stage.desktop.keys.tap('alt+F4');
  await expect.poll(() => window.isDestroyed()).toBe(true);
});

test('a page goes on where the compositor never says that it has shown a frame', async () => {
  const { desktop, folder } = stage;
  await output('/usr/bin/python3', ['-c', PROMISE], desktop.env);
  // The property belongs to the shared desktop and would outlast this test. Vitest runs these
  // hooks in reverse order, so the shell below disconnects before the renewal.
  onTestFinished(renew);
  const shell = createGtkShell({ pages: folder, environment: desktop.env });
  onTestFinished(() => shell.disconnect());
  shell.app.setUserDataFolder(join(desktop.home, 'forgetful'));
  await shell.app.start();
  const window = shell.windows.create({ x: 100, y: 100, width: 200, height: 100 });
  await window.page.load();
  // Each colour differs from the one before, and the first from the page's red, so each poll can
  // only be met by a newly shown frame. An inline style also outranks body:hover, wherever the
  // pointer is.
  for (const color of ['#00ff00', '#0000ff', '#00ff00']) {
    await window.page.run(`void (document.body.style.background = '${color}')`);
    await expect.poll(() => desktop.pixel(250, 180)).toBe(color);
  }
});

test('windows and their places grow with the desktop’s text, as their pages do', async () => {
  const { desktop, folder } = stage;
  const shell = createGtkShell({ pages: folder, environment: { ...desktop.env, GDK_DPI_SCALE: '1.5' } });
  onTestFinished(() => shell.disconnect());
  shell.app.setUserDataFolder(join(desktop.home, 'large-text'));
  await shell.app.start();
  // 800 / 1.5 is 533.3 and 600 / 1.5 is 400; the width is given as a whole number.
  expect(shell.screen.primaryDisplay().bounds).toEqual({ x: 0, y: 0, width: 533, height: 400 });

  // On the screen the left edge is 100 × 1.5 = 150 and the width 168 × 1.5 = 252, so the columns
  // 150 to 401 are red and 149 and 402 are not. The height comes to 178.5 pixels, yet page and
  // window must both still say 119.
  const bounds = { x: 100, y: 100, width: 168, height: 119 };
  const window = shell.windows.create({ ...bounds, frame: false });
  await window.page.load();
  await expect
    .poll(() => [149, 150, 401, 402].map((x) => desktop.pixel(x, 200) === '#ff0000'))
    .toEqual([false, true, true, false]);
  expect(await window.page.run('[innerWidth, innerHeight]')).toEqual([168, 119]);
  expect(window.getBounds()).toEqual(bounds);
});
