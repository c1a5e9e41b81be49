/*
 * Drives the control panel through a fake shell, with real window and tray managers on top. Tests
 * emit the events a desktop would send (closing, tray clicks, visibility changes, failed loads)
 * and then read the fake window's state or the recorded shell calls. Handlers finish
 * asynchronously, so a test has to let pending work run before it asserts. Tests about waiting
 * switch to fake timers and move the clock themselves.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { changeLanguage } from '../base/i18nMain.ts';
import type { MenuItem, ShellMac } from '../shell/contract.ts';
import { choose, createFakeShell, type FakeWindow } from '../shell/fake.ts';
import { oncePageEnds } from './oncePageEnds.ts';
import { TrayManager } from './trayManager.ts';
import { WindowManager } from './windowManager.ts';

/**
 * Waits one turn of the event loop, by which time chains of already resolved promises have run.
 * Under fake timers it would wait for the mocked clock, so those tests advance the timers instead.
 */
const settled = () => new Promise(setImmediate);

async function openPanel(platform: NodeJS.Platform = 'linux', mac?: ShellMac) {
  const shell = createFakeShell({ mac });
  const windows = new WindowManager(shell, platform, {});
  const tray = new TrayManager(shell, windows, platform);
  // Without this handler the panel finds no way back on Linux, and closing would minimise it
  // instead of hiding it.
  windows.controlPanel.ensureTrayHandler = () => tray.ensureTray();
  await windows.createControlPanelWindow();
  await settled();
  return { shell, windows, tray, window: windows.controlPanelWindow as FakeWindow };
}

afterEach(() => {
  vi.useRealTimers();
  // The language is shared by the whole module, so a test that switches to Russian would otherwise
  // leak into the next.
  changeLanguage('en');
});

test('closing hides it, the tray icon brings it back, and quitting ends it', async () => {
  const { shell, windows, window } = await openPanel();
  expect(window.isFocused()).toBe(true);
  window.close();
  // Closing is cancelled at once, but the hiding comes only after the tray has been awaited.
  await settled();
  expect([window.isVisible(), window.isDestroyed()]).toEqual([false, false]);

  shell.trays[0]?.emit('clicked');
  expect(window.isFocused()).toBe(true);
  window.close();
  await settled();
  choose(shell.trays[0]?.menu ?? [], 'Open Control Panel');
  expect(window.isFocused()).toBe(true);

  choose(shell.trays[0]?.menu ?? [], 'Quit Vorlen');
  expect(shell.app.exitCode).toBe(0);
  // The quit request sets `isQuitting` first, so this time the closing is not cancelled and the
  // window really ends.
  await settled();
  expect(windows.controlPanelWindow).toBeNull();
});

test('it is only minimised when no tray icon would lead back to it', async () => {
  const { shell, window, tray } = await openPanel();
  await tray.ensureTray();
  // The tray object still exists but reports that nobody sees it, which has to count as having no
  // tray.
  shell.trays[0]?.emit('visibility-changed', false);
  window.close();
  await settled();
  expect([window.isVisible(), window.isMinimized()]).toEqual([true, true]);

  shell.trays[0]?.emit('visibility-changed', true);
  window.close();
  await settled();
  expect(window.isVisible()).toBe(false);
  // The icon that came back is the first one; hiding again created no second.
  expect(shell.trays).toHaveLength(1);
});

test('a failing tray is no tray, and is tried again', async () => {
  const { shell, tray } = await openPanel();
  const create = vi.spyOn(shell, 'createTray').mockRejectedValueOnce(new Error('no bus'));
  expect(await tray.ensureTray()).toBe(false);
  // Two calls at once share one attempt: with the failed one before, that makes two creations, not
  // three.
  expect(await Promise.all([tray.ensureTray(), tray.ensureTray()])).toEqual([true, true]);
  expect(create).toHaveBeenCalledTimes(2);
});

test('it fits its page from its top, and not while maximised', async () => {
  const { windows, window } = await openPanel();
  const before = window.getBounds();
  const { bounds } = windows.controlPanel.resizeControlPanelToContent(700, 500) as { bounds: object };
  expect(window.getBounds()).toEqual(bounds);
  // Only the height follows the content here; position and width stay, although a content width of
  // 500 was passed.
  expect(bounds).toEqual({ ...before, height: 700 });
  expect(windows.controlPanel.resizeControlPanelToContent(0)).toMatchObject({ success: false });
  window.maximize();
  // A maximised window answers with success and its current bounds, so 400 changes nothing.
  expect(windows.controlPanel.resizeControlPanelToContent(400)).toEqual({ success: true, bounds });
});

test('hidden for a minute it gives up its page, unless something is under way there', async () => {
  vi.useFakeTimers();
  const shell = createFakeShell();
  const windows = new WindowManager(shell, 'linux', {});
  await windows.createControlPanelWindow();
  const window = windows.controlPanelWindow as FakeWindow;
  await vi.advanceTimersByTimeAsync(0);
  const restsAfter = async (minutes: number) => {
    await vi.advanceTimersByTimeAsync(minutes * 60_000);
    return window.page.isResting;
  };
  // Stands for the result of `dispatchEvent`: true means no listener in the page objected to
  // resting.
  window.page.answerScript = () => true;
  expect(await restsAfter(2)).toBe(false);
  window.hide();
  // Registers something that ends with the page; until `letGo` is called, the panel must not rest.
  const letGo = oncePageEnds(window, () => {});
  expect(await restsAfter(2)).toBe(false);
  letGo();
  // Now nothing is registered, but the page itself cancels the event, which keeps it as well.
  window.page.answerScript = () => false;
  expect(await restsAfter(2)).toBe(false);
  window.page.answerScript = () => true;
  // The panel was hidden four minutes ago and is asked at every full minute. At 4.9 minutes the
  // fifth question is still to come; at 5.1 it has been asked and answered with yes.
  expect(await restsAfter(0.9)).toBe(false);
  expect(await restsAfter(0.2)).toBe(true);
  // Showing the panel stops the minute timer, so two more minutes leave the page alone.
  await windows.createControlPanelWindow();
  expect(await restsAfter(2)).toBe(false);
});

test('a page that never gets ready is shown all the same', async () => {
  vi.useFakeTimers();
  const shell = createFakeShell();
  const windows = new WindowManager(shell, 'linux', {});
  // Nothing here waits, so the page has no chance to load.
  void windows.createControlPanelWindow();
  // One millisecond short of the ten seconds after which the window is shown regardless.
  vi.advanceTimersByTime(9999);
  expect(windows.controlPanelWindow?.isVisible()).toBe(false);
  vi.advanceTimersByTime(1);
  expect(windows.controlPanelWindow?.isFocused()).toBe(true);
});

test.each([
  ['https://example.com/', true],
  ['file:///etc/passwd', false],
  ['http://example.com/', false],
])('a page that wants to go to %s stays; the browser opens it: %s', async (address, isOpened) => {
  const { shell, window } = await openPanel();
  const cancel = vi.fn();
  window.page.emit('navigating', { address, cancel });
  window.page.emit('window-refused', address);
  expect(cancel).toHaveBeenCalledOnce();
  // One call comes from the navigation and one from the refused window. Only the https address
  // reaches the browser, yet the navigation is cancelled in all three cases.
  expect(shell.callsTo('opener.openAddress')).toEqual(isOpened ? [[address], [address]] : []);
});

test('a reload of the own page is no navigation away', async () => {
  const { window } = await openPanel();
  const cancel = vi.fn();
  // The target equals the page's present address, which is what tells a reload from leaving.
  window.page.emit('navigating', { address: window.page.address, cancel });
  expect(cancel).not.toHaveBeenCalled();
});

test('people hear once that the pages can’t be loaded', async () => {
  const { shell, windows, window } = await openPanel();
  await windows.createMainWindow();
  const failure = { code: 7, description: 'no such file', address: 'vorlen://app/index.html' };
  window.page.emit('load-failed', failure);
  // The second window fails in the same way, but one message box has to do for both.
  windows.mainWindow?.page.emit('load-failed', failure);
  const boxes = shell.callsTo('dialogs.showMessage');
  expect(boxes).toEqual([
    [expect.objectContaining({ detail: expect.stringContaining('Error 7: no such file') })],
  ]);
});

test('settings open from the menu, and all texts follow the interface language', async () => {
  const { shell, windows, tray, window } = await openPanel();
  await windows.createMainWindow();
  await tray.ensureTray();
  changeLanguage('ru');
  windows.refreshLocalizedUi();
  // Texts are set when they are built, so after the language change the windows and the tray each
  // need a refresh.
  await tray.updateTrayMenu();
  expect([window.getTitle(), windows.mainWindow?.getTitle()]).toEqual(['Панель управления', 'Диктофон']);
  expect(shell.trays[0]?.tooltip).toBe('Vorlen — голосовая диктовка');
  expect(shell.callsTo('app.enterMenu').at(-1)).toEqual(['Закрыть Vorlen']);
  choose(window.menu, 'Настройки…');
  await settled();
  // The panel was already open and loaded, so the event goes out directly, and once.
  expect(shell.callsTo('page.send')).toEqual([['show-settings']]);
});

test('on macOS the menu bar is the application’s, and the last wish decides about the dock icon', async () => {
  const dock: string[] = [];
  const mac = {
    showDock: async () => void dock.push('shown'),
    hideDock: () => void dock.push('hidden'),
  } as ShellMac;
  const { shell, windows } = await openPanel('darwin', mac);
  const menus = shell.callsTo('menus.setApplicationMenu') as [MenuItem[]][];
  // Separators have no label, hence the check before reading it.
  expect(menus.at(-1)?.[0].map((item) => 'label' in item && item.label)).toEqual([
    'Vorlen',
    'Edit',
    'View',
    'Window',
    'Help',
  ]);
  // Drops whatever opening the panel did to the dock, so that only the two calls below count.
  dock.length = 0;
  // Both wishes are recorded before either change runs. Each change reads the latest wish when its
  // turn comes, so the first call also hides the icon and answers false.
  const both = [windows.dockIcon.setShowDockIcon(true), windows.dockIcon.setShowDockIcon(false)];
  expect(await Promise.all(both)).toEqual([false, false]);
  expect(dock).toEqual(['hidden', 'hidden']);
});
