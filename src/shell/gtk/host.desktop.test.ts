/*
 * Runs the GTK shell on a test desktop and breaks things under it: signals kill or stop the host
 * and WebKit's processes, and the tests watch whether windows, pages and stored data come back.
 * The evidence is the color of a screen pixel, the list of running processes, or a request that a
 * page sends to the application and gets answered. `openStage` sets the desktop up within a test,
 * and `afterEach` closes it.
 */
import { once } from 'node:events';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, expect, test } from 'vitest';
import { openTestShell, type TestShell } from '../../../test/shell.ts';
import { createGtkShell } from './gtkShell.ts';

const PAGE = '<!doctype html><title>Page</title><body style="background: #ff0000">';

let stage: TestShell;
afterEach(() => stage?.close());

const openStage = async (heartbeat?: number) => {
  stage = await openTestShell({ 'index.html': PAGE }, { width: 800, height: 600, heartbeat });
  return stage;
};
/**
 * The NULs stand where Linux separates the arguments of a command line, so `-m` and `host` match
 * as whole arguments.
 */
const hosts = () => stage.processes('\0-m\0host\0');

test('windows outlive a host that dies, and one that hangs', async () => {
  const { shell, desktop } = await openStage(2000);
  const window = shell.windows.create({ ...{ x: 100, y: 100, width: 200, height: 100 }, frame: false });
  const hidden = shell.windows.create({ width: 200, height: 100, show: false, title: 'Hidden' });
  await Promise.all([window.page.load({ view: 'a' }), hidden.page.load()]);
  await expect.poll(() => desktop.pixel(150, 150)).toBe('#ff0000');
  // Moves the window from 100–299 to 300–499 across, so the pixel at 450 below is red only if a
  // new host got the changed bounds and not those of the creation.
  window.setBounds({ x: 300 });

  // A killed host is gone at once, while a stopped one still exists and is noticed only because
  // its signs of life, due every 2000 ms, stay away.
  for (const signal of ['SIGKILL', 'SIGSTOP'] as const) {
    const [host = 0] = hosts();
    // Listens before the signal is sent, or a quick 'loaded' could be missed.
    const loaded = Promise.all([once(window.page, 'loaded'), once(hidden.page, 'loaded')]);
    process.kill(host, signal);
    await loaded;
    await expect.poll(() => desktop.pixel(450, 150)).toBe('#ff0000');
    // Shows two things: the page came back with its query, and its requests reach the listener
    // through the new host.
    expect(await window.page.run('bridge.request("echo", [location.search])')).toBe('?view=a');
    expect([window.isVisible(), hidden.isVisible()]).toEqual([true, false]);
    expect(hosts()).not.toContain(host);
  }
});

test('whatever hangs is found out at once when somebody waits', async () => {
  // A heartbeat of 1e9 ms is more than eleven days, so the regular check cannot help here and only
  // `hurry` can find what hangs.
  const { shell, processes } = await openStage(1e9);
  const { page } = shell.windows.create({ width: 200, height: 100, show: false });
  await page.load();
  // `GtkPage` only reports that its process is gone; loading again is left to the listener.
  page.on('gone', () => page.reload());
  for (const name of ['\0-m\0host\0', 'WebKitNetworkProcess', 'WebKitWebProcess']) {
    const loaded = once(page, 'loaded');
    for (const id of processes(name)) process.kill(id, 'SIGSTOP');
    page.hurry();
    await loaded;
  }
  expect(await page.run('bridge.request("echo", ["heard"])')).toBe('heard');
});

test('a page whose process died is told of, and comes back; the other one goes on', async () => {
  const { shell } = await openStage();
  const pages = [1, 2].map(() => shell.windows.create({ width: 200, height: 100, show: false }).page);
  const ends: string[] = [];
  for (const page of pages) page.on('gone', (end) => ends.push(end.reason));
  await Promise.all(pages.map((page) => page.load()));
  // Which page the last process belongs to is not known here, so the page to reload is found by
  // `isCrashed` below.
  process.kill(stage.processes('WebKitWebProcess').at(-1) as number, 'SIGKILL');
  await expect.poll(() => ends).toEqual(['crashed']);
  for (const page of pages.filter((page) => page.isCrashed)) {
    page.reload();
    await once(page, 'loaded');
  }
  expect(await Promise.all(pages.map((page) => page.run('document.title')))).toEqual(['Page', 'Page']);
  // Checked again at the end, since the second page could have been taken down while the first
  // came back.
  expect(ends).toEqual(['crashed']);
});

test('a page that hangs counts as dead once its window is shown', async () => {
  const { shell } = await openStage();
  const window = shell.windows.create({ width: 200, height: 100, show: false });
  const { page } = window;
  await page.load();
  const gone = once(page, 'gone');
  // The loop never ends, so the result is not awaited; the empty `catch` keeps a rejection from
  // counting as an unhandled error.
  page.run('(() => { for (;;); })()').catch(() => {});
  window.show();
  await gone;
  page.reload();
  await once(page, 'loaded');
});

test('a page that rests has no process, and its window still shows it', async () => {
  const { shell, desktop } = await openStage();
  const window = shell.windows.create({ ...{ x: 100, y: 100, width: 200, height: 100 }, frame: false });
  // The color at this spot before the page has drawn, to tell later whether the window is gone
  // from the screen.
  const behind = desktop.pixel(150, 150);
  await window.page.load();
  await expect.poll(() => desktop.pixel(150, 150)).toBe('#ff0000');
  const running = stage.processes('WebKitWebProcess').length;
  window.hide();
  await expect.poll(() => desktop.pixel(150, 150)).toBe(behind);
  window.page.rest();
  await expect.poll(() => stage.processes('WebKitWebProcess').length).toBeLessThan(running);
  window.show();
  // Looks every millisecond to catch the first color that replaces the background. It has to be
  // the page's red at once, not that of an empty window.
  while (desktop.pixel(150, 150) === behind) await pause(1);
  expect(desktop.pixel(150, 150)).toBe('#ff0000');
  // Waited for only now: the picture has to be on the screen before the page has finished loading
  // again.
  await once(window.page, 'loaded');
});

test('pages reach the application again after their network process has died', async () => {
  const { shell } = await openStage();
  const { page } = shell.windows.create({ width: 200, height: 100 });
  await page.load();
  // Nobody calls `reload` in this test, so the 'loaded' awaited next has to come about by itself.
  process.kill(stage.processes('WebKitNetworkProcess')[0] as number, 'SIGKILL');
  await once(page, 'loaded');
  expect(await page.run('bridge.request("echo", ["heard"])')).toBe('heard');
});

test('a session that ends asks all programs at once, and the host stays until the application has ended', async () => {
  const { shell } = await openStage();
  const running = hosts();
  for (const host of running) process.kill(host, 'SIGTERM');
  // That a process does not end gives no event to wait for, so the host gets some time in which it
  // could have ended.
  await pause(200);
  expect(await shell.clipboard.readText()).toBe('');
  expect(hosts()).toEqual(running);
  shell.disconnect();
  await expect.poll(hosts).toEqual([]);
});

test('what pages keep outlives the application, however it ends', async () => {
  const { shell, desktop, folder } = await openStage();
  const { page } = shell.windows.create({ width: 200, height: 100 });
  await page.load();
  await page.run(`localStorage.setItem('language', 'ru')`);
  // Follows the write directly, without a pause in which the data could be stored at leisure.
  shell.disconnect();

  const again = createGtkShell({ pages: folder, environment: desktop.env });
  try {
    // The second shell must use the folder of the first, and be told so before it starts, to find
    // the same storage.
    again.app.setUserDataFolder(shell.app.getFolder('userData'));
    await again.app.start();
    const next = again.windows.create({ width: 200, height: 100 });
    await next.page.load();
    expect(await next.page.run(`localStorage.getItem('language')`)).toBe('ru');
  } finally {
    again.disconnect();
  }
});

/** An application of its own, because this one's process has to live on. */
const APPLICATION = `
  import { createGtkShell } from '${join(import.meta.dirname, 'gtkShell.ts')}';
  const shell = createGtkShell({ pages: '.' });
  await shell.app.start();
  console.log('started');
  setInterval(() => {}, 1000);`;

test('the application ends when its host dies three times within a minute', async () => {
  const { desktop } = await openStage();
  // Ends the stage's own host first, so that `hosts` lists only the one of the application started
  // below.
  stage.shell.disconnect();
  await expect.poll(hosts).toEqual([]);
  const application = desktop.start(process.execPath, ['--input-type=module-typescript', '-e', APPLICATION], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const ended = once(application, 'exit');
  // The first output is 'started', printed after `start` has succeeded; a kill before that would
  // test a failed start instead.
  await once(application.stdout as Readable, 'data');
  for (let killed = 0; killed < 3; killed++) {
    // Waits for the replacement before the next kill, so the three deaths are those of three
    // different hosts.
    await expect.poll(hosts).toHaveLength(1);
    const [host = 0] = hosts();
    process.kill(host, 'SIGKILL');
    await expect.poll(hosts).not.toContain(host);
  }
  // Exit code 1 and no signal: the application ended by itself, although its timer would have kept
  // it running.
  expect(await ended).toEqual([1, null]);
});

test('without a display the start fails and says so', async () => {
  // Passing only `PATH` leaves out the variables that name a display, while programs can still be
  // found.
  const shell = createGtkShell({ pages: '.', environment: { PATH: process.env.PATH } });
  await expect(shell.app.start()).rejects.toThrow('desktop');
});

test('where the compositor ends, a transparent window is cut to what its page shows, and others lose their round corners', async () => {
  const { shell, desktop } = await openStage();
  const place = { x: 100, y: 100, width: 200, height: 100, frame: false };
  const ground = shell.windows.create(place);
  await ground.page.load();
  const overlay = { transparent: true, focusable: false, topLevel: 'screen-saver' } as const;
  const { page } = shell.windows.create({ ...place, ...overlay });
  await page.load();
  /** Shows a green bar in the middle of nothing. */
  const draw = (width: number) =>
    page.run(`void (document.body.style.background =
      'linear-gradient(#00ff00, #00ff00) center / ${width}px 20px no-repeat fixed')`);
  // At 110 the ground shows for every width used here, at 150 only the wide bar is green, and at
  // 200 both bars are.
  const look = () => [110, 150, 200].map((x) => desktop.pixel(x, 150));
  await draw(40);
  await expect.poll(look).toEqual(['#ff0000', '#ff0000', '#00ff00']);
  const cornerOfGround = () => desktop.pixel(101, 101);
  // One pixel inside the window, yet the black desktop shows, because the corner is cut round
  // while the compositor runs.
  expect(cornerOfGround()).toBe('#000000');

  desktop.start('xfwm4', ['--replace', '--compositor=off'], { stdio: 'ignore' });
  // The pixels prove nothing about the new state until the window manager with the compositor is
  // gone.
  await expect.poll(() => stage.processes('--compositor=on')).toEqual([]);
  await expect.poll(look).toEqual(['#ff0000', '#ff0000', '#00ff00']);
  await expect.poll(cornerOfGround).toBe('#ff0000');
  // With no bar nothing of the overlay may remain, and the wider one drawn next shows that the cut
  // also grows again.
  await draw(0);
  await expect.poll(look).toEqual(['#ff0000', '#ff0000', '#ff0000']);
  await draw(120);
  await expect.poll(look).toEqual(['#ff0000', '#00ff00', '#00ff00']);
});
