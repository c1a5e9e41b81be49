/*
 * Presses keys on a running desktop and checks which messages reach the page, and in what order.
 * All tests share one opened instance, so each starts from F8 in push mode with an empty message
 * list. Every check uses up the messages it has seen, so the next one covers only what came after
 * it. For that reason the tests can't run side by side.
 */
import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import { output } from '../../test/desktop/programs.ts';
import { openHotkeys } from '../../test/hotkeys.ts';
import { resolveBinaryPath } from '../base/processUtils.ts';
import { offerShortcuts, shortcutCommand } from './desktops/offerShortcuts.ts';

let run: Awaited<ReturnType<typeof openHotkeys>>;
beforeAll(async () => {
  run = await openHotkeys();
});
// The run is undefined if opening it failed, and closing must not hide that error.
afterAll(() => run?.close());

/** The page hears this since the last time, and then nothing more. */
async function expectHeard(...events: string[]) {
  const heard = () => run.messages.map((message) => message.channel);
  // Polling alone would pass as soon as the list matches. The second look after the pause catches
  // a message too many, and it is what gives a check for silence its meaning.
  await expect.poll(heard).toEqual(events);
  await pause(250);
  expect(heard()).toEqual(events);
  // Emptied in place, since the instance goes on adding to this same array.
  run.messages.length = 0;
}

async function choose(hotkey: string, mode: 'push' | 'tap') {
  run.hotkeys.requests.notifyActivationModeChanged(mode, run.sender);
  expect(await run.hotkeys.requests.updateHotkey(hotkey, run.sender)).toMatchObject({ success: true });
  // The hotkey is accepted before everything that hears it is ready, so keys wait for that.
  await expect.poll(run.isReady).toBe(true);
  await pause(250); // the desktop looks its keys up anew after a change of the layout
}

/** As long as it takes to be heard. */
async function holdHotkey(...keys: string[]) {
  // The keys stay down until the start is heard; let go sooner, they could count as a quick tap,
  // which records nothing.
  for (const key of keys) await run.desktop.keys.down(key);
  await expectHeard('start-dictation');
  for (const key of keys) await run.desktop.keys.up(key);
  await expectHeard('stop-dictation');
}

beforeEach(async () => {
  // A test that failed halfway may have left the listening mode on, and no hotkey works during it.
  await run.hotkeys.requests.setHotkeyListeningMode(false, null, run.sender);
  await choose('F8', 'push');
  run.messages.length = 0;
});
afterEach(() => run.desktop.reset());

test('a key held for two seconds in another application is one start and one stop', async () => {
  const { keys } = run.desktop;
  await run.desktop.openEditor();
  await keys.down('F8');
  // A held key may repeat within this time, and the repeats must not count as further starts.
  await pause(2000);
  await expectHeard('start-dictation');
  await keys.up('F8');
  await expectHeard('stop-dictation');
});

test('quick taps record nothing', async () => {
  for (let tap = 0; tap < 3; tap++) await run.desktop.keys.tap('F8');
  await expectHeard();
});

test('a shortcut of another program that begins like the hotkey records nothing', async () => {
  await choose('Control+Super', 'push');
  await run.desktop.keys.tap('ctrl+super+d');
  // The same shortcut again, pressed key by key and not let go, so that the hotkey's own keys are
  // down before the last one comes.
  for (const key of ['Control_L', 'Super_L', 'd']) await run.desktop.keys.down(key);
  await expectHeard();
});

test('where a tap toggles, a key that is held toggles once', async () => {
  await choose('F8', 'tap');
  await run.desktop.keys.down('F8');
  await pause(1500);
  await run.desktop.keys.up('F8');
  // One message for the whole press: neither the long hold nor the release may toggle again.
  await expectHeard('toggle-dictation');
});

/** The keys by their places, since no layout has them all. */
test.each([
  ['ru', 'F8', ['74']],
  ['ru', 'Control+Super', ['37', '133']],
  ['ru', 'Control+Shift+K', ['37', '50', '45']],
  ['de', 'Control+Z', ['37', '52']],
  ['us', 'Control+num5', ['37', '84']],
  ['us', 'Control+Plus', ['37', '21']],
  ['us -option ctrl:nocaps', 'Control+Shift+K', ['66', '50', '45']],
])('with the keyboard layout %s, %s starts and stops', async (layout, hotkey, places) => {
  const { desktop } = run;
  // The text may carry options after the layout: "us -option ctrl:nocaps" becomes three arguments.
  // There Caps Lock acts as Ctrl, which is why place 66 stands where the other rows have 37.
  await desktop.setLayout(...layout.split(' '));
  await choose(hotkey, 'push');
  await holdHotkey(...places);
  await choose(hotkey, 'tap');
  for (const place of places) await desktop.keys.down(place);
  await expectHeard('toggle-dictation');
  for (const place of places) await desktop.keys.up(place);
  // In tap mode letting go says nothing, unlike the push mode just before.
  await expectHeard();
});

test('a key that another program holds is refused with others to try, and the old key still works', async () => {
  const { desktop, hotkeys, settings, sender } = run;
  const holder = desktop.start('/usr/bin/python3', ['-c', HOLD_F9], { stdio: ['ignore', 'pipe', 'inherit'] });
  // Waits until the other program says that it has the key; asked earlier, F9 might still be free.
  if (holder.stdout) await once(holder.stdout, 'data');
  // The answer has no reason in it, because updateHotkey passes one on only for a conflict between
  // slots.
  expect(await hotkeys.requests.updateHotkey('F9', sender)).toEqual({
    success: false,
    message: 'Could not register "F9". It may be in use by another application. Try: F8, F10, Pause',
    suggestions: ['F8', 'F10', 'Pause'],
  });
  expect(settings.getDictationKey()).toBe('F8');

  await choose('F8', 'tap');
  await desktop.keys.tap('F8');
  await expectHeard('toggle-dictation');
  await choose('F8', 'push');
  await holdHotkey('F8');
});

/**
 * Grabs F9 without modifiers. The sync makes sure the grab has reached the X server before "held"
 * is printed, and the endless loop keeps the connection open, since the grab would end with it.
 */
const HOLD_F9 = `
from Xlib import X, XK, display
d = display.Display()
key = d.keysym_to_keycode(XK.string_to_keysym('F9'))
d.screen().root.grab_key(key, 0, False, X.GrabModeAsync, X.GrabModeAsync)
d.sync()
print('held', flush=True)
while True: d.next_event()
`;

test.each([
  ['F8', 'person', ['F8']],
  ['Control+Super', 'person', ['Control_L', 'Super_L']],
  ['F8', 'program for remote control', ['F8']],
  ['Control+Super', 'program for remote control', ['Control_L', 'Super_L']],
])(
  'a paste, which releases all keys and presses Ctrl, does not end the dictation of %s, held by a %s',
  async (hotkey, who, keys) => {
    const { desktop } = run;
    // A person moves the keys one at a time, the program all in one call, such as "xdotool keydown
    // Control_L Super_L".
    const move = async (direction: 'down' | 'up') => {
      if (who === 'person') for (const key of keys) await desktop.keys[direction](key);
      else await output('xdotool', [`key${direction}`, ...keys], desktop.env);
    };
    await choose(hotkey, 'push');
    await move('down');
    await expectHeard('start-dictation');
    await once(desktop.start(resolveBinaryPath('linux-fast-paste') ?? ''), 'exit');
    // The keys are still meant to be held here, so the releases that the paste sends must not pass
    // for the user's own.
    await expectHeard();
    await move('up');
    await expectHeard('stop-dictation');
  },
);

test('while a page catches a new hotkey none works; when the page is gone the old one does again', async () => {
  const { desktop, hotkeys, sender } = run;
  const { keys } = desktop;
  await keys.down('F8');
  await expectHeard('start-dictation');
  await hotkeys.requests.setHotkeyListeningMode(true, null, sender);
  await expectHeard('stop-dictation');
  await keys.up('F8');
  await keys.down('F8');
  // Held for a while rather than tapped, because a quick tap would record nothing in any case.
  await pause(400);
  await keys.up('F8');
  await expectHeard();

  // Nobody switches the listening mode off here; the reload alone has to bring the hotkey back.
  sender.window.page.reload();
  await once(sender.window.page, 'loaded');
  await expect.poll(run.isReady).toBe(true);
  await holdHotkey('F8');
});

test('a desktop that holds the hotkey itself reaches us over the session bus', async () => {
  const { desktop } = run;
  const pressed: string[] = [];
  const first = await offerShortcuts({ Toggle: () => pressed.push('first') }, desktop.env);
  // Both offer the same name. The first gets the presses, and the second takes over once the first
  // has closed.
  const second = await offerShortcuts({ Toggle: () => pressed.push('second') }, desktop.env);
  onTestFinished(() => {
    first?.close();
    second?.close();
  });

  const press = async () => {
    const [command = '', ...args] = shortcutCommand('Toggle').split(' ');
    await once(desktop.start(command, args), 'exit');
    return pressed;
  };
  await press();
  await expect.poll(() => pressed).toEqual(['first']);
  first?.close();
  // Each poll presses again, since the name may take a moment to pass on; several presses may
  // therefore arrive.
  await expect.poll(press).toContain('second');
  // A bus that can't be reached gives undefined, not an exception.
  expect(await offerShortcuts({}, { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' })).toBeUndefined();
});
