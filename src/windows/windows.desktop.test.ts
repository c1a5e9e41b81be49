/*
 * Runs the windows on a private desktop and judges them by what a person would meet there: pixels,
 * focus, bounds and clicks. One shell, window manager and tray serve all the tests, so the windows
 * and what their pages remember outlast a test, while programs started on the desktop and held
 * keys are cleared after each. Tests act through the bridge by running code in a page, and the
 * router takes the request to its handler. What arrives in its own time is polled for.
 */
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { stripTypeScriptTypes } from 'node:module';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { type Desktop, startDesktop } from '../../test/desktop/desktop.ts';
import { signalAll } from '../../test/shell.ts';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { debugLogger } from '../base/debugLogger.ts';
import { event, request } from '../bridge/channels.ts';
import { IPCHandlers } from '../bridge/ipcHandlers.ts';
import { pageScript } from '../bridge/pageScript.ts';
import type { ShellWindow } from '../shell/contract.ts';
import { createGtkShell, type GtkShell } from '../shell/gtk/gtkShell.ts';
import { windowChannels } from './common/windowChannels.ts';
import { TrayManager } from './trayManager.ts';
import { WindowManager } from './windowManager.ts';
import { windowRequests } from './windowRequests.ts';

/**
 * The source of the drag layer goes into the page as an inline script, which is why its types are
 * stripped first.
 */
const dragLayer = readFileSync(join(import.meta.dirname, 'ui/dragLayer.ts'), 'utf8');

/** Both windows in one page, as in the application: a green pill on nothing, or a white sheet to its edges. */
const PAGE = `<!doctype html>
<style>
  html, body { height: 100%; margin: 0; }
  .pill { position: absolute; inset: 40px 24px; border-radius: 20px; background: #00ff00; }
  .sheet { box-sizing: border-box; height: 100%; border: 4px solid #ff0000; background: #ffffff; }
</style>
<body>
<script>
  const isPanel = location.search.includes('panel=true');
  document.body.innerHTML = '<div class="' + (isPanel ? 'sheet zovudude-window-drag-layer' : 'pill') + '"></div>';
  window.heard = [];
  bridge.onNoteAdded((note) => heard.push(note));
  ${stripTypeScriptTypes(dragLayer)}
</script>`;

/**
 * A small table for these tests alone: one request and one event that the router serves, and one
 * request that it doesn't.
 */
const noteChannels = {
  addNote: request<(title: string) => string>('add-note', 1),
  onNoteAdded: event<string>('note-added'),
  /** Nobody serves it. */
  forged: request<() => void>('run-anything'),
};

const pages = temporaryFolder();
let desktop: Desktop;
let shell: GtkShell;
let windows: WindowManager;
let tray: TrayManager;

beforeAll(async () => {
  writeFileSync(join(pages, 'index.html'), PAGE);
  // A page from the same folder that isn't the application's own, for the test of senders.
  writeFileSync(join(pages, 'other.html'), '<!doctype html>');
  desktop = await startDesktop({ width: 800, height: 600 });
  // The desktop must have started by now, because only then does its environment name the display
  // on which the windows are to open.
  shell = createGtkShell({ pages, environment: desktop.env });
  shell.app.setUserDataFolder(join(desktop.home, 'user-data'));
  await shell.app.start();

  windows = new WindowManager(shell);
  tray = new TrayManager(shell, windows);
  // The tray needs the window manager to be made, so the control panel can get its way to the tray
  // only afterwards.
  windows.controlPanel.ensureTrayHandler = () => tray.ensureTray();
  const router = new IPCHandlers(shell);
  router.register(windowChannels, windowRequests(windows));
  const { addNote, onNoteAdded } = noteChannels;
  // `forged` is left out here but is in the page script below, so pages have a member for it that
  // no handler answers.
  router.register(
    { addNote, onNoteAdded },
    {
      addNote(title) {
        // Broadcasting at once would send the note before this handler has returned its reply.
        // `setImmediate` puts it after the reply.
        setImmediate(() => router.broadcastToWindows(onNoteAdded, title));
        return `added ${title}`;
      },
    },
  );
  // This must come before the first window, since the page uses `bridge` while it loads.
  shell.channels.setPageScript(pageScript({ ...windowChannels, ...noteChannels }));
  await windows.createMainWindow();
});

afterEach(async () => {
  vi.restoreAllMocks();
  // Ends the tray's panel and any editor and releases a mouse button that a failed test left down.
  // The shell wasn't started with `desktop.start`, so it goes on running.
  await desktop.reset();
});
afterAll(async () => {
  // If the setup failed early, either may be undefined; an error here would only hide the first
  // one.
  shell?.disconnect();
  await desktop?.close();
});

const panel = () => windows.mainWindow as ShellWindow;
const controlPanel = () => windows.controlPanelWindow as ShellWindow;

async function openControlPanel() {
  await windows.createControlPanelWindow();
  // Being created isn't enough: later steps rely on the window being in front, which the window
  // manager settles in its own time.
  await expect.poll(async () => (await desktop.focusedWindow())?.title).toBe('Control Panel');
}

test('the panel is seen while the editor keeps focus and clicks', async () => {
  const editor = await desktop.openEditor();
  await desktop.keys.type('hello');
  await panel().page.run('bridge.showDictationPanel()');
  // The panel is 168 by 119 at (316, 366), and the pill is inset by 24 and 40 pixels. It thus
  // spans 340 to 460 across and 406 to 445 down, with this point in its middle.
  await expect.poll(() => desktop.pixel(400, 425)).toBe('#00ff00');
  const { x, y } = panel().getBounds();
  expect([x, y]).toEqual([316, 366]);
  expect((await desktop.focusedWindow())?.title).toBe('Editor');
  // Here the panel's window is transparent, so the white of the editor behind it shows.
  expect(desktop.pixel(x + 5, y + 5)).toBe('#ffffff');

  await desktop.keys.tap('ctrl+Home');
  // This point is inside the panel's window but 6 pixels above the pill. Ctrl+Home has put the
  // caret before the text, and only a click that reaches the editor moves it to the end. Were the
  // click lost, the text would be `!hello`.
  await desktop.mouse.move(400, 400);
  await desktop.mouse.click();
  await desktop.keys.type('!');
  await expect.poll(editor.text).toBe('hello!');

  await panel().page.run('bridge.hideDictationPanel()');
  await expect.poll(() => desktop.pixel(400, 425)).toBe('#ffffff');
});

test('the control panel opens before everything and fits its page', async () => {
  await openControlPanel();
  // A fraction of a pixel is rounded up, so 420.2 becomes 421 and nothing of the content is cut
  // off.
  const answer = await controlPanel().page.run('bridge.resizeControlPanelToContent(420.2, 380)');
  expect(answer).toMatchObject({ success: true, bounds: { width: 380, height: 421 } });
  await expect.poll(() => controlPanel().page.run('[innerWidth, innerHeight]')).toEqual([380, 421]);
  const { x, y, width, height } = controlPanel().getBounds();
  // The last row of the window is at y + height - 1; one further would already be outside.
  const [middle, bottom] = [x + width / 2, y + height - 1];
  // The sheet's red border must show at the top and bottom, which proves that the page fills the
  // window. The pixel in the corner is the black desktop.
  const edges = () => [desktop.pixel(middle, y), desktop.pixel(middle, bottom), desktop.pixel(x + 1, y + 1)];
  // Its corners are round.
  await expect.poll(edges).toEqual(['#ff0000', '#ff0000', '#000000']);
});

test('its background moves it, as long as the button is held', async () => {
  await openControlPanel();
  const { mouse } = desktop;
  const bounds = () => controlPanel().getBounds();
  const { x, y } = bounds();
  const moved = { x: x + 40, y: y + 30 };
  await mouse.move(x + 50, y + 50);
  await mouse.down();
  // The press travels through the page and the bridge before the drag begins. A move made earlier
  // could be missed.
  await expect.poll(() => windows.dragManager.isDragActive()).toBe(true);
  // The pointer goes from (50, 50) to (90, 80) within the first bounds, so the window must follow
  // by 40 and 30.
  await mouse.move(x + 90, y + 80);
  await expect.poll(bounds).toMatchObject(moved);
  await mouse.up();
  await expect.poll(() => windows.dragManager.isDragActive()).toBe(false);
  await mouse.move(10, 10);
  // A window that still followed the pointer would need a moment to do so, and polling would pass
  // before it had.
  await pause(200);
  expect(bounds()).toMatchObject(moved);
});

test('closing hides it only while a tray shows its icon, which brings it back', async () => {
  await openControlPanel();
  await controlPanel().page.run('bridge.windowClose()');
  // With no tray to bring it back, a hidden window would be out of reach, so closing leaves it
  // minimized.
  await expect.poll(() => controlPanel().isMinimized()).toBe(true);
  expect(controlPanel().isVisible()).toBe(true);

  // This panel provides the tray. It takes a while to appear, so the next line asks until the icon
  // has its place.
  desktop.start('xfce4-panel', ['--disable-wm-check'], { stdio: 'ignore' });
  await expect.poll(() => tray.ensureTray()).toBe(true);
  await controlPanel().page.run('bridge.windowClose()');
  await expect.poll(() => controlPanel().isVisible()).toBe(false);
  await tray.showControlPanelFromTray();
  await expect.poll(async () => (await desktop.focusedWindow())?.title).toBe('Control Panel');
});

test('every window hears of a change, after whoever asked has its reply', async () => {
  await openControlPanel();
  // The pages live on between tests, so notes from an earlier one could still be in the list.
  for (const { page } of [panel(), controlPanel()]) await page.run('heard.length = 0');
  // The list is copied at the moment the reply arrives. A note that came before it would stand
  // beside `added Milk`.
  const heardWithReply = await controlPanel().page.run(
    'bridge.addNote("Milk").then((reply) => [reply, ...heard])',
  );
  expect(heardWithReply).toEqual(['added Milk']);
  await expect.poll(() => controlPanel().page.run('heard')).toEqual(['Milk']);
  await expect.poll(() => panel().page.run('heard')).toEqual(['Milk']);
});

test('a page gets nothing on a channel of its own choice, and goes nowhere', async () => {
  await openControlPanel();
  const warn = vi.spyOn(debugLogger, 'warn');
  await expect(controlPanel().page.run('bridge.forged()')).rejects.toThrow('unknown channel');
  expect(warn).toHaveBeenCalledWith(
    expect.any(String),
    { channel: 'run-anything', senderUrl: 'vorlen://app/index.html?panel=true' },
    'security',
  );

  await controlPanel().page.run('void (location.href = "http://example.com/away")');
  await expect
    .poll(() => warn.mock.calls)
    .toContainEqual(['Blocked unsafe external URL', { url: 'http://example.com/away' }, 'security']);
  expect(await controlPanel().page.run('location.href')).toBe('vorlen://app/index.html?panel=true');
});

test('a page beside the application’s own gets nothing, should one ever open', async () => {
  const warn = vi.spyOn(debugLogger, 'warn');
  // Nobody guards this window's navigation.
  const window = shell.windows.create({ width: 200, height: 200 });
  onTestFinished(() => window.destroy());
  const { page } = window;
  await page.load();
  // Listening starts before the navigation, or the event could pass unheard and the test would
  // wait until it times out.
  const loaded = once(page, 'loaded');
  await page.run('void (location.href = "other.html")');
  await loaded;
  await expect(page.run('bridge.addNote("Milk")')).rejects.toThrow('untrusted sender');
  const context = { channel: 'add-note', senderUrl: 'vorlen://app/other.html' };
  expect(warn).toHaveBeenCalledWith('Blocked IPC call from untrusted sender', context, 'security');
});

test('windows whose page processes are killed come back to life', async () => {
  await openControlPanel();
  // Both promises are made before the kill, so that neither reload can be missed.
  const loaded = Promise.all([once(panel().page, 'loaded'), once(controlPanel().page, 'loaded')]);
  signalAll(desktop, 'WebKitWebProcess', 'SIGKILL');
  await loaded;
  // A request from each page shows that the bridge came back too, not just the picture.
  await panel().page.run('bridge.showDictationPanel()');
  expect(await controlPanel().page.run('bridge.addNote("Bread")')).toBe('added Bread');
});
