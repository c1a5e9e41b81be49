/*
 * Checks where the dictation panel sits, when it is seen and how it recovers, on two fake displays
 * placed side by side. The panel is created hidden; tests show or hide it, move the fake pointer
 * and advance fake timers, then read bounds and recorded calls. Timers are mocked throughout,
 * because raising, reloading and dragging all depend on exact delays.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Display } from '../shell/contract.ts';
import { createFakeShell, type FakeWindow } from '../shell/fake.ts';
import { WindowManager } from './windowManager.ts';

/**
 * The work area equals the full bounds, so no taskbar shifts the expected positions.
 */
const display = (id: number, x: number): Display => {
  const bounds = { x, y: 0, width: 1600, height: 900 };
  return { id, bounds, workArea: bounds };
};

async function openPanel(platform: NodeJS.Platform = 'linux') {
  const shell = createFakeShell({ displays: [display(1, 0), display(2, 1600)] });
  const windows = new WindowManager(shell, platform, {});
  await windows.createMainWindow();
  const panel = windows.dictationPanel;
  return { shell, windows, panel, window: panel.window as FakeWindow };
}

/**
 * The panel is 168 wide, so it is centred at (1600 - 168) / 2 = 716; the second display starts at
 * 1600, which gives 2316.
 */
const bottomOf = { first: { x: 716, y: 666 }, second: { x: 2316, y: 666 } };

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('the panel starts out of everybody’s way', async () => {
  const { window } = await openPanel();
  expect(window.isVisible()).toBe(false);
  expect(window).toMatchObject({
    clickThrough: 'moves-reach-page',
    topLevel: 'screen-saver',
    inTaskbar: false,
  });
  expect(window.isFocusable()).toBe(false);
});

test('it moves to the pointer’s display only while nobody sees it', async () => {
  const { shell, panel, window } = await openPanel();
  shell.screen.pointerAt = { x: 2000, y: 10 };
  panel.showDictationPanel();
  expect(window.getBounds()).toMatchObject(bottomOf.second);
  // The pointer has gone back to the first display, but a visible panel must not jump after it.
  shell.screen.pointerAt = { x: 10, y: 10 };
  panel.showDictationPanel();
  expect(window.getBounds()).toMatchObject(bottomOf.second);
  // Minimised counts as unseen, so the next show may move the panel again.
  window.minimize();
  panel.showDictationPanel();
  expect(window.isMinimized()).toBe(false);
  expect(window.getBounds()).toMatchObject(bottomOf.first);
});

test('it is raised again after the desktop has restacked its windows, until it is hidden', async () => {
  const { shell, panel } = await openPanel();
  panel.showDictationPanel();
  // Lets the raise with delay 0 run, so that the count below starts after it.
  await vi.advanceTimersByTimeAsync(0);
  const raised = () => shell.callsTo('window.raiseWithoutFocus').length;
  const atOnce = raised();
  // The second raise is due at 75 ms. The third, due at 250, is cancelled by hiding.
  vi.advanceTimersByTime(75);
  expect(raised()).toBe(atOnce + 1);
  panel.hideDictationPanel();
  vi.advanceTimersByTime(1000);
  expect(raised()).toBe(atOnce + 1);
  expect(shell.callsTo('window.focus')).toEqual([]);
});

test('it makes way for the Start menu, unless it was hidden meanwhile', async () => {
  const { panel, window } = await openPanel('win32');
  const probe = Promise.withResolvers<boolean>();
  panel.isStartSurfaceForeground = () => probe.promise;
  panel.showDictationPanel();
  // Hiding changes the show generation, so the answer that arrives next belongs to an outdated
  // show and moves nothing.
  panel.hideDictationPanel();
  probe.resolve(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(window.getBounds()).toMatchObject(bottomOf.first);

  // The probe is already resolved with true; this time the panel is still shown when the answer is
  // read, and it goes to the top.
  panel.showDictationPanel();
  await vi.advanceTimersByTimeAsync(0);
  expect(window.getBounds()).toMatchObject({ x: 716, y: 115 });
  // 'constructor' exists on every plain object by inheritance, so a bare lookup would find
  // something that is no size. Resizing also takes the panel back to the bottom.
  for (const size of ['EXPANDED', 'constructor']) {
    expect(panel.resizeMainWindow(size)).toMatchObject({ success: true, bounds: bottomOf.first });
  }
});

test('after sleep it waits hidden at its place for its page to ask for it', async () => {
  const { shell, panel, window } = await openPanel();
  panel.showDictationPanel();
  // Makes the panel take clicks, so that the return to click-through after sleep can be seen.
  panel.setMainWindowInteractivity(true);
  shell.screen.pointerAt = { x: 2000, y: 10 };
  panel.recoverAfterSystemResume();
  expect(window.isVisible()).toBe(false);
  expect(window.clickThrough).toBe('moves-reach-page');
  expect(window.getBounds()).toMatchObject(bottomOf.second);
  // The page is told, and nothing else; showing the panel again is left to it.
  expect(shell.callsTo('page.send')).toEqual([['system-resumed']]);
});

test('a page that died comes back, and shows nothing meanwhile', async () => {
  const { shell, panel, window } = await openPanel();
  panel.showDictationPanel();
  window.page.emit('gone', { reason: 'crashed', exitCode: 11 });
  // Hidden at once, well before the reload, which follows after 500 ms.
  expect(window.isVisible()).toBe(false);
  await vi.advanceTimersByTimeAsync(499);
  expect(shell.callsTo('page.reload')).toHaveLength(0);
  await vi.advanceTimersByTimeAsync(1);
  expect(shell.callsTo('page.reload')).toHaveLength(1);
});

test('a page that dies at every start is told of once, and tried ever less often', async () => {
  const { shell, window } = await openPanel();
  // Each pause is four times the one before. Checking one millisecond early and then on time pins
  // down both ends.
  for (const pause of [500, 2000, 8000, 32_000]) {
    const before = shell.callsTo('page.reload').length;
    window.page.emit('gone', { reason: 'oom', exitCode: -1 });
    await vi.advanceTimersByTimeAsync(pause - 1);
    expect(shell.callsTo('page.reload')).toHaveLength(before);
    await vi.advanceTimersByTimeAsync(1);
    expect(shell.callsTo('page.reload')).toHaveLength(before + 1);
  }
  expect(shell.callsTo('dialogs.showMessage')).toEqual([
    [expect.objectContaining({ detail: expect.stringContaining('oom') })],
  ]);
});

test('dragging follows the pointer within the screen, and ends with the window', async () => {
  const { shell, windows, panel, window } = await openPanel();
  // Ten pixels right of and below the panel's corner at 716, 666. The drag keeps this offset, so a
  // pointer at 800, 300 puts the corner at 790, 290.
  shell.screen.pointerAt = { x: 726, y: 676 };
  expect(windows.dragManager.startWindowDrag(window)).toEqual({ success: true });
  shell.screen.pointerAt = { x: 800, y: 300 };
  vi.advanceTimersByTime(16);
  expect(window.getBounds()).toMatchObject({ x: 790, y: 290 });
  shell.screen.pointerAt = { x: 3199, y: 0 };
  vi.advanceTimersByTime(16);
  // The offset alone would give 3189 and -10; both are held back so that the whole panel stays on
  // screen.
  expect(window.getBounds()).toMatchObject({ x: 3200 - 168, y: 0 });

  window.maximize();
  expect(windows.dragManager.startWindowDrag(window)).toMatchObject({ success: false });
  window.unmaximize();
  expect(windows.dragManager.startWindowDrag(window)).toEqual({ success: true });
  window.destroy();
  // The drag notices the destroyed window at its next tick, 16 ms later.
  await vi.advanceTimersByTimeAsync(16);
  expect(windows.dragManager.isDragActive()).toBe(false);
  expect(panel.window).toBeNull();
  expect(windows.dragManager.startWindowDrag(window)).toEqual({
    success: false,
    message: 'Window not available',
  });
});
