/*
 * Registers vitest cases that run against whatever shell `open` yields. One stage is opened before
 * the first case and shared by them all, and only the windows are cleared away between cases.
 * State is checked right after a command, while events are polled for or awaited, since they may
 * come later.
 */
import { once } from 'node:events';
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest';
import type { PageMessage, Shell, ShellWindow } from './contract.ts';

/** One desktop, real or not, and a page's way of asking the main process. */
export interface ContractStage {
  shell: Shell;
  ask(window: ShellWindow, channel: string, ...args: unknown[]): Promise<unknown>;
  close(): unknown;
}

/** What every shell must do alike, so that tests with the fake one tell the truth about the real one. */
export function contractCases(open: () => Promise<ContractStage>): void {
  // Set only once `beforeAll` has run, so `stage` and `shell` may be read inside cases and hooks,
  // not while the cases are being registered.
  let stage: ContractStage;
  let shell: Shell;
  beforeAll(async () => {
    stage = await open();
    shell = stage.shell;
  });
  afterEach(() => {
    for (const window of shell.windows.all()) window.destroy();
  });
  // If `open` fails, `stage` is still undefined, and the optional call keeps the teardown from
  // adding an error of its own.
  afterAll(() => stage?.close());

  describe('windows', () => {
    const size = { width: 300, height: 200 };

    test('one without a position stands in the middle, and moves by parts', () => {
      const { x, y, width, height } = shell.screen.primaryDisplay().workArea;
      const window = shell.windows.create({ ...size, minWidth: 100, show: false });
      // The middle is that of the work area, not of the whole display: one of 1920 by 1080 at 0, 0
      // puts the window at 810, 440.
      const centered = { x: x + (width - 300) / 2, y: y + (height - 200) / 2, ...size };
      expect(window.getBounds()).toEqual(centered);
      window.setBounds({ x: 5, width: 50 });
      // The width of 50 is raised to `minWidth`, while `y` and `height`, left out of the call,
      // stay as they were.
      expect(window.getBounds()).toEqual({ ...centered, x: 5, width: 100 });
      window.setBounds({ width: 300 });
      window.center();
      expect(window.getBounds()).toEqual(centered);
    });

    test('what was asked for holds at once, and the events follow', async () => {
      const window = shell.windows.create({ ...size, title: 'One', show: false });
      const seen: string[] = [];
      for (const event of ['shown', 'hidden', 'focused', 'blurred'] as const) {
        window.on(event, () => seen.push(event));
      }
      window.setTitle('Two');
      expect([window.getTitle(), window.isVisible()]).toEqual(['Two', false]);
      window.showWithoutFocus();
      expect(window.isVisible()).toBe(true);
      // The window is visible already, yet no listener has run: events must not be emitted inside
      // the call that causes them.
      expect(seen).toEqual([]);
      await expect.poll(() => seen).toEqual(['shown']);
      window.focus();
      await expect.poll(() => seen).toEqual(['shown', 'focused']);
      expect(shell.windows.focused()).toBe(window);
      window.hide();
      expect(window.isVisible()).toBe(false);
      // Hiding a focused window gives both 'hidden' and 'blurred', in either order, so a sorted
      // copy is compared.
      await expect.poll(() => seen.toSorted()).toEqual(['blurred', 'focused', 'hidden', 'shown']);
      expect(shell.windows.focused()).toBeUndefined();
    });

    test('one that may not have the focus never gets it', async () => {
      const window = shell.windows.create({ ...size, focusable: false, topLevel: 'floating' });
      window.focus();
      // Subscribing this late works because 'shown' is emitted only after the current code has
      // yielded.
      await once(window, 'shown');
      expect([window.isFocusable(), window.isFocused()]).toEqual([false, false]);
    });

    test('closing one can be refused; the last one closed is told of', async () => {
      const [one, two] = [shell.windows.create(size), shell.windows.create(size)];
      const seen: string[] = [];
      // With `once` the refusal covers the first `close` only, and the second goes through.
      one.once('closing', (request) => {
        seen.push('closing');
        request.cancel();
      });
      one.on('closed', () => seen.push('closed'));
      one.close();
      await expect.poll(() => seen).toEqual(['closing']);
      expect(one.isDestroyed()).toBe(false);
      one.close();
      await once(one, 'closed');
      expect(shell.windows.all()).toEqual([two]);

      // Subscribed before `destroy`, so that the event can't slip by unheard.
      const empty = once(shell.app, 'all-windows-closed');
      // Unlike `close`, `destroy` must not ask; if it did, this entry would show up in the last
      // comparison.
      two.on('closing', () => seen.push('never asked'));
      two.destroy();
      expect([two.isDestroyed(), two.isVisible()]).toEqual([true, false]);
      await empty;
      // Calls on a destroyed window must do nothing rather than throw.
      two.show();
      two.setTitle('harmless');
      expect(seen).toEqual(['closing', 'closed']);
    });
  });

  describe('pages', () => {
    test('one is loaded with its query, and drawn for the first time only once', async () => {
      const window = shell.windows.create({ width: 300, height: 200, show: false });
      let drawn = 0;
      window.on('ready-to-show', () => drawn++);
      const loaded = once(window.page, 'loaded');
      // The `&` shows whether the query is encoded: left raw, it would end the value after 'notes
      // '.
      const loading = window.page.load({ view: 'notes & more' });
      expect(window.page.isLoading).toBe(true);
      await loading;
      await loaded;
      expect(window.page.isLoading).toBe(false);
      expect(new URL(window.page.address).searchParams.get('view')).toBe('notes & more');
      await expect.poll(() => drawn).toBe(1);
      await Promise.all([once(window.page, 'loaded'), window.page.reload()]);
      // Polling would pass at once on a count that is already 1, so a second 'ready-to-show' gets
      // 400 ms to turn up.
      await new Promise((resolve) => setTimeout(resolve, 400));
      expect(drawn).toBe(1);
    });

    test('one that rests is loaded again when its window is shown', async () => {
      const window = shell.windows.create({ width: 300, height: 200, show: false });
      await window.page.load({ view: 'notes' });
      const seen: string[] = [];
      window.page.on('gone', () => seen.push('gone'));
      window.page.on('loaded', () => seen.push('loaded'));
      window.page.rest();
      // A resting page counts as loading, although nothing is loaded until its window is shown;
      // changing the title doesn't wake it.
      expect(window.page.isLoading).toBe(true);
      window.setTitle('Notes');
      await new Promise((resolve) => setTimeout(resolve, 400));
      expect(seen).toEqual([]);
      window.show();
      await expect.poll(() => seen).toEqual(['loaded']);
      expect(new URL(window.page.address).searchParams.get('view')).toBe('notes');
    });

    test('what one asks is answered, or fails with the message of the failure', async () => {
      const window = shell.windows.create({ width: 300, height: 200, show: false });
      await window.page.load();
      const heard: PageMessage[] = [];
      shell.channels.serve((message) => {
        heard.push(message);
        // Thrown directly, while the other answer is a promise: the handler may do either.
        if (message.channel === 'fail') throw new Error('no such note');
        return Promise.resolve(message.args);
      });
      // JSON would turn `undefined` into null and the bytes into a plain object, so these
      // arguments demand a structured copy.
      const args = [undefined, null, { title: 'ä' }, new Uint8Array([1, 255]), undefined];
      expect(await stage.ask(window, 'get-note', ...args)).toEqual(args);
      await expect(stage.ask(window, 'fail')).rejects.toThrow('no such note');
      expect(heard[0]).toEqual({
        kind: 'request',
        channel: 'get-note',
        args,
        sender: { window, address: window.page.address },
      });
    });
  });

  test('the display nearest to a point holds it', () => {
    const display = shell.screen.primaryDisplay();
    expect(shell.screen.displayNearest({ x: -500, y: 10 })).toEqual(display);
    expect(shell.screen.displays()).toContainEqual(display);
  });

  test('a fixed theme holds whatever the desktop prefers', async () => {
    shell.app.setTheme('dark');
    // Both themes are tried, so whichever the desktop prefers, one of them has to override it.
    await expect.poll(() => shell.app.prefersDark).toBe(true);
    shell.app.setTheme('light');
    await expect.poll(() => shell.app.prefersDark).toBe(false);
  });

  test('a request to quit can be refused', () => {
    // The listener is used up by this one request and won't hold up a later quit.
    shell.app.once('quit-requested', (request) => request.cancel());
    shell.app.quit();
    expect(shell.app.isReady).toBe(true);
  });
}
