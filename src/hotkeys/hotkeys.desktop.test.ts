import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { openHotkeys } from '../../test/hotkeys.ts';
import { offerShortcuts, shortcutCommand } from './offerShortcuts.ts';

let run: Awaited<ReturnType<typeof openHotkeys>>;
beforeAll(async () => {
  run = await openHotkeys();
});
afterAll(() => run?.close());

/** What the page heard since the last time, once everything is quiet. */
async function heard() {
  await pause(250);
  return run.messages.splice(0).map((message) => message.channel);
}

async function setMode(mode: 'push' | 'tap') {
  run.settings.saveActivationMode(mode);
  run.hotkeys.activationModeChanged();
  await pause(300);
}

beforeEach(async () => {
  await setMode('push');
  await heard();
});

test('a key held for two seconds in another application is one start and one stop', async () => {
  const { keys } = run.desktop;
  const editor = await run.desktop.openEditor();
  await keys.down('F8');
  await pause(2000);
  expect(await heard()).toEqual(['start-dictation']);
  await keys.up('F8');
  expect(await heard()).toEqual(['stop-dictation']);
  await editor.close();
});

test('quick taps record nothing', async () => {
  for (let tap = 0; tap < 3; tap++) await run.desktop.keys.tap('F8');
  expect(await heard()).toEqual([]);
});

test('where a tap toggles, a key that is held toggles once', async () => {
  await setMode('tap');
  await run.desktop.keys.down('F8');
  await pause(1500);
  await run.desktop.keys.up('F8');
  expect(await heard()).toEqual(['toggle-dictation']);
});

/** The keys by their places, since no layout has them all. */
test.each([
  ['ru', 'F8', ['74']],
  ['ru', 'Control+Super', ['37', '133']],
  ['ru', 'Control+Shift+K', ['37', '50', '45']],
  ['de', 'Control+Z', ['37', '52']],
  ['us', 'Control+num5', ['37', '84']],
  ['us -option ctrl:nocaps', 'Control+Shift+K', ['66', '50', '45']],
])('with the keyboard layout %s, %s starts and stops', async (layout, hotkey, places) => {
  const { desktop, hotkeys, sender } = run;
  const setLayout = (...args: string[]) => once(desktop.start('setxkbmap', ['-option', '', ...args]), 'exit');
  const pressHotkey = async () => {
    for (const place of places) await desktop.keys.down(place);
    await pause(300);
    for (const place of places) await desktop.keys.up(place);
  };
  await setLayout(...layout.split(' '));
  expect(await hotkeys.requests.updateHotkey(hotkey, sender)).toMatchObject({ success: true });
  await heard();
  await pressHotkey();
  expect(await heard()).toEqual(['start-dictation', 'stop-dictation']);
  await setMode('tap');
  await pressHotkey();
  expect(await heard()).toEqual(['toggle-dictation']);

  await setLayout('us');
  await hotkeys.requests.updateHotkey('F8', sender);
});

test('a key that another program holds is refused with others to try, and the old key still works', async () => {
  const { desktop, hotkeys, settings, sender } = run;
  const holder = desktop.start('/usr/bin/python3', ['-c', HOLD_F9], { stdio: ['ignore', 'pipe', 'inherit'] });
  if (holder.stdout) await once(holder.stdout, 'data');
  expect(await hotkeys.requests.updateHotkey('F9', sender)).toEqual({
    success: false,
    message: 'Could not register "F9". It may be in use by another application. Try: F8, F10, Pause',
    suggestions: ['F8', 'F10', 'Pause'],
  });
  expect(settings.getDictationKey()).toBe('F8');

  await setMode('tap');
  await desktop.keys.tap('F8');
  expect(await heard()).toEqual(['toggle-dictation']);
  await setMode('push');
  await desktop.keys.down('F8');
  await pause(400);
  await desktop.keys.up('F8');
  expect(await heard()).toEqual(['start-dictation', 'stop-dictation']);
});

const HOLD_F9 = `
from Xlib import X, XK, display
d = display.Display()
key = d.keysym_to_keycode(XK.string_to_keysym('F9'))
d.screen().root.grab_key(key, 0, False, X.GrabModeAsync, X.GrabModeAsync)
d.sync()
print('held', flush=True)
while True: d.next_event()
`;

test('while a page catches a new hotkey none works; when the page is gone the old one does again', async () => {
  const { desktop, hotkeys, sender } = run;
  const { keys } = desktop;
  await keys.down('F8');
  await pause(400);
  await hotkeys.requests.setHotkeyListeningMode(true, null, sender);
  expect(await heard()).toEqual(['start-dictation', 'stop-dictation']);
  await keys.up('F8');
  await keys.down('F8');
  await pause(400);
  await keys.up('F8');
  expect(await heard()).toEqual([]);

  sender.window.page.reload();
  await once(sender.window.page, 'loaded');
  await pause(300);
  await keys.down('F8');
  await pause(400);
  await keys.up('F8');
  expect(await heard()).toEqual(['start-dictation', 'stop-dictation']);
});

test('a desktop that holds the hotkey itself reaches us over the session bus', async () => {
  const { desktop } = run;
  const busAddress = desktop.env.DBUS_SESSION_BUS_ADDRESS;
  const pressed: string[] = [];
  const first = await offerShortcuts({ Toggle: () => pressed.push('first') }, busAddress);
  const second = await offerShortcuts({ Toggle: () => pressed.push('second') }, busAddress);

  const press = async () => {
    const [command = '', ...args] = shortcutCommand('Toggle').split(' ');
    await once(desktop.start(command, args), 'exit');
  };
  await press();
  await expect.poll(() => pressed).toEqual(['first']);
  first?.close();
  await pause(100);
  await press();
  await expect.poll(() => pressed).toEqual(['first', 'second']);
  second?.close();
  expect(await offerShortcuts({}, 'unix:path=/nowhere')).toBeUndefined();
});
