/*
 * Builds the real page, opens it in GTK shell windows on a desktop started for these tests, and
 * checks what is drawn, stored and asked for. Build, desktop and shell are made once and shared.
 * Windows last for one test, but localStorage outlasts them, so a test may find what an earlier
 * one stored. One handler answers the pages with the current `engine` and notes their calls in
 * `asked`. Tests change `engine`, send events or press keys, then poll, because the results arrive
 * some time later.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { build } from 'vite';
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import { bridgeTable } from '../../../test/bridge.ts';
import { type Desktop, startDesktop } from '../../../test/desktop/desktop.ts';
import { output } from '../../../test/desktop/programs.ts';
import { temporaryFolder } from '../../../test/temporaryFolder.ts';
import { pageScript } from '../../bridge/pageScript.ts';
import { sendEvent } from '../../bridge/sendEvent.ts';
import { hotkeyChannels } from '../../hotkeys/common/hotkeyChannels.ts';
import type { ShellWindow } from '../../shell/contract.ts';
import { createGtkShell, type GtkShell } from '../../shell/gtk/gtkShell.ts';
import type { CorvenaSidecarStatus } from '../../speech/common/corvenaSidecarStatus.ts';
import { sidecarStatusChannels } from '../../speech/common/speechChannels.ts';

/**
 * The state `beforeEach` puts back. Tests that need a ready engine spread it and override
 * `healthStatus`; the download fields then stay as they are here.
 */
const loading: CorvenaSidecarStatus = {
  ...{ available: true, running: true, port: null, apiBaseUrl: 'vorlen-local://corvena/v1' },
  ...{ healthStatus: 'loading', modelStage: 'downloading', modelProgress: 43 },
};

const pages = temporaryFolder();
let desktop: Desktop;
let shell: GtkShell;
/**
 * The handler reads this when a page asks, so a test that needs another answer from the start sets
 * it before `open`.
 */
let engine: CorvenaSidecarStatus;
/** What pages asked for: the channel, and the arguments. */
const asked: [channel: string, ...args: unknown[]][] = [];

beforeAll(async () => {
  await build({ logLevel: 'error', build: { outDir: pages } });
  desktop = await startDesktop({ width: 800, height: 600 });
  // Where people without a desktop's settings say that they like it dark.
  const gtk = join(desktop.home, '.config/gtk-3.0');
  mkdirSync(gtk, { recursive: true });
  // Written before the shell is made, so that it is there when GTK reads its settings. The dark
  // pixel expected further down depends on it.
  writeFileSync(join(gtk, 'settings.ini'), '[Settings]\ngtk-application-prefer-dark-theme=1\n');
  shell = createGtkShell({ pages, environment: desktop.env });
  shell.app.setUserDataFolder(join(desktop.home, 'user-data'));
  shell.channels.setPageScript(pageScript(bridgeTable));
  shell.channels.serve(({ channel, args }) => {
    // Noted before the channel is looked at, so calls answered with `undefined` can be checked
    // too.
    asked.push([channel, ...args]);
    if (channel === sidecarStatusChannels.getCorvenaSidecarStatus.channel) return engine;
    return channel === hotkeyChannels.updateHotkey.channel ? { success: true } : undefined;
  });
  await shell.app.start();
  // localStorage belongs to the page's origin, so a loaded page has to write it. Later windows
  // find the flag there and skip the onboarding, although this window is gone.
  const window = await open();
  await window.page.run("localStorage.setItem('quastelOnboardingCompleted', 'true')");
  window.destroy();
});

beforeEach(() => {
  engine = loading;
});
afterEach(() => {
  for (const window of shell.windows.all()) window.destroy();
  shell.app.setTheme('system');
  // Emptied in place, because the handler keeps pushing to this same array.
  asked.length = 0;
});
afterAll(async () => {
  // Either may still be undefined when `beforeAll` failed early. The shell lets go before the
  // desktop it draws on is closed.
  shell?.disconnect();
  await desktop?.close();
});

/** Shown when it has loaded, as in the application. */
async function open(query?: Record<string, string>): Promise<ShellWindow> {
  // Tests rely on these numbers: without a frame, the pixel at 110, 110 lies ten inside the page's
  // corner, and 500 is the width the control panel reports.
  const window = shell.windows.create({ x: 100, y: 100, width: 500, height: 360, frame: false, show: false });
  await window.page.load(query);
  window.show();
  return window;
}

const stored = (window: ShellWindow, key: string) => window.page.run(`localStorage.getItem('${key}')`);

test('the overlay has prepared its capsule when it first answers: from then on the hotkey works', async () => {
  // Not shown and not polled: the capsule has to be ready by the time `load` resolves. A canvas
  // that already has a context of another kind answers null when asked for '2d'.
  const { page } = shell.windows.create({ width: 168, height: 119, transparent: true, show: false });
  await page.load();
  // Only a canvas that the graphics card draws refuses this.
  expect(await page.run(`document.querySelector('canvas')?.getContext('2d')`)).toBeNull();
});

test('two windows of the one page show their own views and agree on the settings', async () => {
  const overlay = await open();
  const controlPanel = await open({ panel: 'true' });
  const text = () => controlPanel.page.run('document.body.innerText');
  // The engine reports 43, so the share on the page is not the bare `modelProgress`.
  await expect.poll(text).toContain('32%');
  expect(await overlay.page.run('document.body.innerText')).toBe('');
  await expect.poll(() => desktop.pixel(110, 110)).toBe('#262626');
  await expect
    .poll(() => asked)
    .toContainEqual(['resize-control-panel-to-content', expect.any(Number), 500, false]);

  // Changed along with the event, so that a page which asks again hears the same as the one that
  // was told.
  engine = { ...loading, apiBaseUrl: 'http://127.0.0.1:8765/v1', healthStatus: 'ok' };
  sendEvent(controlPanel, sidecarStatusChannels.onCorvenaSidecarStatus, engine);
  await expect.poll(text).toContain('Всё готово');
  // The event went to the control panel, yet the address is read through the overlay: both windows
  // share one storage.
  await expect.poll(() => stored(overlay, 'remoteTranscriptionUrl')).toBe('http://127.0.0.1:8765/v1');

  // The window that hears of a pinned setting's change puts it back.
  await overlay.page.run("localStorage.setItem('theme', 'dark')");
  // A storage event reaches the other windows of an origin, not the one that wrote, so the control
  // panel has to do this.
  await expect.poll(() => stored(overlay, 'theme')).toBe('auto');

  shell.app.setTheme('light');
  await expect.poll(() => desktop.pixel(110, 110)).toBe('#f5f5f5');
});

test('the control panel asks for more room when its user enlarges what it shows', async () => {
  const window = await open({ panel: 'true' });
  window.setMenu([{ kind: 'submenu', label: 'View', items: [{ kind: 'standard', item: 'zoom-in' }] }]);
  window.focus();
  // Keys go to the window that has the focus, which arrives some time after it was asked for.
  await expect.poll(() => window.page.run('document.hasFocus()')).toBe(true);
  await desktop.keys.tap('ctrl+plus');
  // The width is the third entry of a resize call. Calls without one give NaN, which is not above
  // 500 and is passed over. A precision of -1 accepts less than 5 either way, so 596 would do.
  const widths = () => asked.map(([, , width]) => Number(width));
  // A fifth more than 500; pixels are rounded on the way.
  await expect.poll(() => widths().find((width) => width > 500)).toBeCloseTo(600, -1);
});

// The second row presses Shift first and still expects Alt+Shift: the name doesn't follow the
// order of pressing.
test.each([
  ['Control_L', 'Super_L', 'Control+Super'],
  ['Shift_L', 'Alt_L', 'Alt+Shift'],
])('%s and %s, held in the settings, are the new hotkey %s', async (first, second, hotkey) => {
  engine = { ...loading, healthStatus: 'ok' };
  const window = await open({ panel: 'true' });
  window.focus();
  await expect.poll(() => window.page.run('document.hasFocus()')).toBe(true);
  const text = () => window.page.run('document.body.innerText');
  await expect.poll(text).toContain('Хоткей');
  const { keys } = desktop;
  // Counts on the hotkey field being the first stop of the Tab key in a freshly opened page.
  await keys.tap('Tab');
  await keys.tap('Return');
  await expect.poll(text).toContain('Нажмите клавиши');
  await keys.down(first);
  await keys.down(second);
  // Both keys stay down together for a while, so that they are seen as one combination before the
  // first is let go.
  await pause(250);
  await keys.up(second);
  await keys.up(first);
  // `false` ends the listening, and the same call carries the hotkey that was heard.
  await expect.poll(() => asked).toContainEqual(['set-hotkey-listening-mode', false, hotkey]);
});

test('the settings name the hotkey as soon as it is known, and how to use it', async () => {
  engine = { ...loading, healthStatus: 'ok' };
  const window = await open({ panel: 'true' });
  await window.page.run(`localStorage.setItem('activationMode', 'push')`); // a second try finds what the first chose
  // Loaded again so that the page starts with the stored mode instead of the one it had already
  // read.
  await window.page.load({ panel: 'true' });
  const text = () => window.page.run('document.body.innerText');
  await expect.poll(text).toContain('удерживайте хоткей');
  expect(await text()).toContain('Хоткей\nСпособ диктовки'); // no key yet
  sendEvent(window, hotkeyChannels.onHotkeyStatus, { hotkey: 'F8' });
  await expect.poll(text).toContain('Хоткей\nF8');

  window.focus();
  await expect.poll(() => window.page.run('document.hasFocus()')).toBe(true);
  await window.page.run(`document.querySelector('[aria-label="Способ диктовки"]').focus()`);
  // The open list is a desktop window of its own. A change in the visible windows therefore tells
  // that it is there and can take the arrow key.
  const windows = () => output('xdotool', ['search', '--onlyvisible', '--class', '.'], desktop.env);
  const withoutList = await windows();
  await desktop.keys.tap('space');
  await expect.poll(windows).not.toBe(withoutList);
  await desktop.keys.tap('Down');
  await desktop.keys.tap('Return');
  await expect.poll(text).toContain('нажмите хоткей');

  // `as const` keeps 'notHeard' a literal type instead of a plain string.
  const problem = { hotkey: null, problem: 'notHeard', command: 'call Vorlen' } as const;
  sendEvent(window, hotkeyChannels.onHotkeyStatus, problem);
  await expect.poll(text).toContain('call Vorlen');
  // An engine that is ready is not enough: without a working hotkey the page must not say that
  // everything is.
  expect(await text()).not.toContain('Всё готово');
});

test('a page reaches a transcription server of the own network, which knows nothing of browsers', async () => {
  // Sends no CORS headers, without which a browser normally keeps a reply from a page of another
  // origin. The body has to be drained with `resume`, or 'end' would not come and the request
  // would hang.
  const server = createServer((request, response) => {
    request.resume().on('end', () => response.end('{"text":"hello"}'));
  });
  // Any address but those that everyone calls local.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.2', resolve));
  // Registered before the request is made, so the server is closed even when the expectation
  // fails.
  onTestFinished(() => void server.close());
  const address = `http://127.0.0.2:${(server.address() as AddressInfo).port}/v1/audio/transcriptions`;
  const { page } = await open();
  const answer = `fetch('${address}', { method: 'POST', body: new FormData() }).then((reply) => reply.json())`;
  expect(await page.run(answer)).toEqual({ text: 'hello' });
});
