/*
 * Drives the hotkeys through a fake shell, a scripted key listener and fake timers, and judges
 * them by the signals sent to pages, the key the listener holds and whether the shell still
 * catches a press. A test calls `start`, which builds the hotkeys and fills the shared variables,
 * then speaks for the keyboard or the desktop and moves the clock on. The shell keeps its calls
 * for the whole test, so later checks slice off what was seen before. In push mode the tests let
 * 200 ms pass before they expect a dictation to start.
 */
import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ActivationMode, EnvironmentManager } from '../base/environmentManager.ts';
import { createFakeShell, type FakeShell, type FakeWindow } from '../shell/fake.ts';
import { WindowManager } from '../windows/windowManager.ts';
import { createHotkeys } from './createHotkeys.ts';
import { CAPTURE, type KeyListener, type KeyListenerEvents } from './listeners/keyListener.ts';

/** A keyboard listener that a test speaks for. */
class Keyboard extends EventEmitter<KeyListenerEvents> implements KeyListener {
  /**
   * Undefined while stopped, so a test reads from it both whether the listener was started and for
   * which key.
   */
  hotkey: string | undefined;
  isAvailable = () => true;
  canHear = async () => true;
  /**
   * A stopped listener serves no key, not even the one it had before.
   */
  serves = (hotkey: string | null) => hotkey !== null && hotkey === this.hotkey;
  start(hotkey: string) {
    this.hotkey = hotkey;
  }
  stop() {
    this.hotkey = undefined;
  }
  /**
   * Stays unset unless a test assigns it before `start`; then the listener can catch a new hotkey
   * itself.
   */
  startCapture?: KeyListener['startCapture'];
}

let shell: FakeShell;
let keyboard: Keyboard;
let mode: ActivationMode;
let hotkeys: ReturnType<typeof createHotkeys>;
/** What a shortcut of the desktop calls, where the application offers that. */
let callFromDesktop: (() => void) | undefined;
let hasOwnShortcut: boolean;
let panel: FakeWindow;
let settingsWindow: FakeWindow;

/**
 * Ten milliseconds let pending promises go on, yet stay far below the 200 ms that tests allow for
 * a hold to count.
 */
const settle = () => vi.advanceTimersByTimeAsync(10);

async function start(
  startMode: ActivationMode,
  hotkey = 'F8',
  platform: NodeJS.Platform = 'linux',
  session = 'x11',
) {
  mode = startMode;
  // The mode can be changed here, but `saveDictationKey` drops its value: `getDictationKey` keeps
  // giving the key the test began with.
  const settings = {
    getActivationMode: () => mode,
    getDictationKey: () => hotkey,
    saveDictationKey: () => {},
    saveActivationMode(to: ActivationMode) {
      mode = to;
    },
    hasOwnShortcut: () => hasOwnShortcut,
    saveOwnShortcut() {
      hasOwnShortcut = true;
    },
  };
  const windowManager = new WindowManager(shell);
  hotkeys = createHotkeys(shell, settings as unknown as EnvironmentManager, windowManager, {
    platform,
    env: { XDG_SESSION_TYPE: session },
    listener: keyboard,
    // Keeps the callback instead of publishing it, so that a test can play the desktop by calling
    // it.
    async offer({ Toggle }) {
      callFromDesktop = Toggle;
      return undefined;
    },
  });
  await windowManager.createMainWindow();
  panel = windowManager.mainWindow as FakeWindow;
  settingsWindow = shell.windows.create({ width: 300, height: 300 });
  await settingsWindow.page.load();
  // Gives work that nothing above awaits time to end, so that the test begins with the hotkey
  // registered.
  await settle();
}

beforeEach(() => {
  // Comes before anything is built, so that timers set later run only when a test moves the clock.
  vi.useFakeTimers();
  shell = createFakeShell();
  keyboard = new Keyboard();
  [callFromDesktop, hasOwnShortcut] = [undefined, false];
});
afterEach(() => void vi.useRealTimers());

/** What the dictation page was told to do. */
const told = () =>
  shell
    .callsTo('page.send')
    .map(([channel]) => String(channel))
    .filter((channel) => channel.endsWith('-dictation') || channel.startsWith('cancel'));

/**
 * The default window is looked up at each call, so it is the one that the latest `start` made.
 */
const setListening = (enabled: boolean, newHotkey: string | null = null, window = settingsWindow) =>
  hotkeys.requests.setHotkeyListeningMode(enabled, newHotkey, { window, address: '' });

const changeMode = (to: ActivationMode) =>
  hotkeys.requests.notifyActivationModeChanged(to, { window: settingsWindow, address: '' });

test('a press that the listener and the desktop both tell of toggles once', async () => {
  await start('tap');
  // In tap mode on X11 the listener isn't started by itself, so the test does it: only then does
  // `serves` claim F8, and the shell's press counts as the same one.
  keyboard.start('F8');
  keyboard.emit('key-down', 'F8');
  shell.press('F8');
  keyboard.emit('key-up', 'F8');
  await settle();
  expect(told()).toEqual(['toggle-dictation']);

  keyboard.stop(); // it died: the desktop's own way still works
  shell.press('F8');
  await settle();
  expect(told()).toEqual(['toggle-dictation', 'toggle-dictation']);
});

test('a tap of modifiers that begins a shortcut of another program toggles nothing', async () => {
  await start('tap', 'Control+Super');
  keyboard.emit('key-down', 'Control+Super');
  keyboard.emit('other-key');
  await vi.advanceTimersByTimeAsync(200);
  keyboard.emit('key-up', 'Control+Super');
  await settle();
  expect(told()).toEqual([]);
  // The same press with the same timing, but without another key: this shows that the other key,
  // not the length of the press, held the toggle back.
  keyboard.emit('key-down', 'Control+Super');
  await vi.advanceTimersByTimeAsync(200);
  keyboard.emit('key-up', 'Control+Super');
  expect(told()).toEqual(['toggle-dictation']);
});

test.each(['push', 'tap'] as const)(
  'the microphone opens with the press, until that is no dictation, and never behind a locked screen (%s)',
  async (startMode) => {
    await start(startMode, 'Control+Super');
    const press = async () => {
      keyboard.emit('key-down', 'Control+Super');
      await settle();
      keyboard.emit('other-key');
      keyboard.emit('key-up', 'Control+Super');
      const events = shell.callsTo('page.send').map(([channel]) => String(channel));
      return events.filter((event) => event.endsWith('-microphone'));
    };
    expect(await press()).toEqual(['open-microphone', 'close-microphone']);
    shell.power.isScreenLocked = true;
    // The list grows over both presses; the first left two events, so the slice holds just what
    // came behind the locked screen.
    expect((await press()).slice(2)).not.toContain('open-microphone');
  },
);

test('a change of mode or hotkey ends what is held, and the listener follows', async () => {
  await start('push');
  keyboard.emit('key-down', 'F8');
  await vi.advanceTimersByTimeAsync(200);
  changeMode('push'); // a window that opens says the same again
  expect(told()).toEqual(['start-dictation']);
  changeMode('tap');
  expect(told()).toEqual(['start-dictation', 'stop-dictation']);
  // In tap mode on X11 the shell's own shortcut is enough, so the listener is stopped.
  expect(keyboard.hotkey).toBeUndefined();

  changeMode('push');
  keyboard.emit('key-down', 'F8');
  await vi.advanceTimersByTimeAsync(200);
  await hotkeys.requests.updateHotkey('F9', { window: settingsWindow, address: '' });
  // The first two signals belong to the earlier hold. The new pair shows that replacing F8 while
  // it is down ends its dictation.
  expect(told().slice(2)).toEqual(['start-dictation', 'stop-dictation']);
  expect(keyboard.hotkey).toBe('F9');
});

/** As a listener ends that somebody killed. */
function fail() {
  // Stops first, so that `hotkey` is empty and a later value can only come from a restart.
  keyboard.stop();
  keyboard.emit('error', new Error('killed'));
}

test.each([
  ['goes on while the key is down', true, ['start-dictation']],
  ['ends when it was released meanwhile', false, ['start-dictation', 'stop-dictation']],
])('a listener that dies is started again, and a press %s', async (_, isDown, expected) => {
  await start('push');
  keyboard.emit('key-down', 'F8');
  await vi.advanceTimersByTimeAsync(200);
  fail();
  await vi.advanceTimersByTimeAsync(100);
  expect(keyboard.hotkey).toBe('F8');
  // `ready` carries whether the key is down now. True lets the hold go on without a second start;
  // false stands for a release that nobody heard, so the stop has to follow.
  keyboard.emit('ready', isDown);
  await vi.advanceTimersByTimeAsync(200);
  expect(told()).toEqual(expected);
});

test('a key that was pressed while there was no listener starts a dictation', async () => {
  await start('push');
  keyboard.emit('ready', true); // the first one: the key that was just chosen may still be down
  await vi.advanceTimersByTimeAsync(200);
  expect(told()).toEqual([]);
  fail();
  await vi.advanceTimersByTimeAsync(100);
  // After a failure the same message counts as a press, because the key may have gone down while
  // nobody listened.
  keyboard.emit('ready', true);
  await vi.advanceTimersByTimeAsync(200);
  expect(told()).toEqual(['start-dictation']);
});

test('a listener that keeps dying is tried ever more rarely, and other programs get the key meanwhile', async () => {
  await start('push');
  keyboard.emit('key-down', 'F8');
  await vi.advanceTimersByTimeAsync(200);
  const waited: number[] = [];
  for (let failure = 0; failure < 12; failure++) {
    fail();
    const failedAt = performance.now();
    // Runs timer by timer until the restart sets `hotkey` again. The clock of `performance.now` is
    // faked too, so the difference is the exact delay.
    while (!keyboard.hotkey) await vi.advanceTimersToNextTimerAsync();
    waited.push(performance.now() - failedAt);
  }
  // In units of 100 ms: the delay doubles from 0.1 s up to 51.2 s, and what would be 102.4 s is
  // capped at 60 s.
  expect(waited.map((delay) => delay / 100)).toEqual([1, 2, 4, 8, 16, 32, 64, 128, 256, 512, 600, 600]);
  expect(told()).toEqual(['start-dictation', 'stop-dictation']);
  // The shell has let go of F8, so the press goes to other programs, and twelve failures brought
  // one notification.
  expect([shell.press('F8'), shell.notifications.length]).toEqual([false, 1]);

  keyboard.emit('ready', false);
  await settle();
  expect(shell.press('F8')).toBe(true);
});

test('a page that comes in place of one that died hears of a key that is still down', async () => {
  await start('push');
  const isHeld = () => hotkeys.requests.isHeldToDictate({ window: panel, address: '' });
  keyboard.emit('key-down', 'F8');
  // The hold hasn't counted yet, so the start signal is still to come. If this were true already,
  // a new page would begin by itself and then be told to begin again.
  expect(isHeld()).toBe(false); // it will be told
  await vi.advanceTimersByTimeAsync(200);
  expect(isHeld()).toBe(true);
  keyboard.emit('key-up', 'F8');
  expect(isHeld()).toBe(false);
});

test.each(['push', 'tap'] as const)(
  'what is said when the screen is locked ends, and nothing begins (%s)',
  async (startMode) => {
    await start(startMode);
    keyboard.emit('key-down', 'F8');
    await vi.advanceTimersByTimeAsync(200);
    // Set before the event, so that state and event agree for whoever looks at both.
    shell.power.isScreenLocked = true;
    shell.power.emit('locked');
    expect(told().slice(1)).toContain('stop-dictation');
    const before = told().length;
    keyboard.emit('key-up', 'F8');
    keyboard.emit('key-down', 'F8');
    await vi.advanceTimersByTimeAsync(200);
    // A further stop may come with the release, but no start, toggle or cancel.
    expect(
      told()
        .slice(before)
        .filter((event) => event !== 'stop-dictation'),
    ).toEqual([]);
  },
);

test('a recording under way is stopped when a page begins to catch a hotkey', async () => {
  await start('push');
  keyboard.emit('key-down', 'F8');
  await vi.advanceTimersByTimeAsync(200);
  await setListening(true);
  expect(told()).toEqual(['start-dictation', 'stop-dictation']);
  // Neither the listener nor the shell holds F8 now; otherwise the page could never catch that key
  // as the new hotkey.
  expect([keyboard.hotkey, shell.press('F8')]).toEqual([undefined, false]);
  expect(await setListening(true)).toEqual({ success: true, skipped: true });
});

test('catching that is switched off at once leaves the hotkey registered', async () => {
  await start('push');
  // The second request goes out before the first is answered. Both count as done rather than
  // skipped, and the hotkey must be back at the end.
  const answers = await Promise.all([setListening(true), setListening(false)]);
  expect(answers).toEqual(Array(2).fill({ success: true, nativeReady: true }));
  expect([shell.press('F8'), keyboard.hotkey]).toEqual([true, 'F8']);
});

test('the hotkey that was caught comes in place of the old one', async () => {
  await start('push');
  await setListening(true);
  await setListening(false, 'F9');
  expect([shell.press('F8'), shell.press('F9'), keyboard.hotkey]).toEqual([false, true, 'F9']);
});

test.each([
  ['is closed', () => settingsWindow.destroy()],
  ['dies', () => settingsWindow.page.emit('gone', { reason: 'crashed', exitCode: 1 })],
  ['is loaded anew', () => settingsWindow.page.reload()],
  ['loses the keyboard to another window', () => settingsWindow.blur()],
])('when the page that catches a hotkey %s, the old one works again', async (_, happen) => {
  await start('push');
  // Without the focus there would be nothing to lose in the case that blurs the window.
  settingsWindow.focus();
  await setListening(true);
  happen();
  await settle();
  expect([shell.press('F8'), keyboard.hotkey]).toEqual([true, 'F8']);
  // Catching has ended without the page saying so, which makes its own late end a request with
  // nothing to do.
  expect(await setListening(false)).toEqual({ success: true, skipped: true });
});

test('where pages don’t get all keys, the listener catches the new hotkey for the one that asked', async () => {
  let ready = (_answer: { success: boolean; reason?: string }) => {};
  keyboard.startCapture = () => {
    keyboard.start(CAPTURE);
    return new Promise((resolve) => {
      ready = resolve;
    });
  };
  await start('push', 'F8', 'win32');
  const answer = setListening(true);
  // `ready` is replaced inside `startCapture`, so that must have run by the time `setListening`
  // returned its promise; otherwise this would call the empty function and the answer would never
  // come.
  ready({ success: false, reason: 'ready-timeout' });
  expect(await answer).toEqual({ success: false, nativeReady: false, error: 'ready-timeout' });
  // The failed listener didn't end the mode: a second request finds it on.
  expect(await setListening(true)).toEqual({ success: true, nativeReady: true, skipped: true });

  keyboard.emit('capture', 'Capslock+A');
  await setListening(false, 'F9');
  // Catching is over, so this key must reach no page; the list below holds the earlier one alone.
  keyboard.emit('capture', 'F10');
  const caught = shell.callsTo('page.send').filter(([channel]) => channel === 'windows-hotkey-captured');
  expect(caught).toEqual([['windows-hotkey-captured', 'Capslock+A']]);
  expect(keyboard.hotkey).toBe('F9');
});

test('an overlay gets the keyboard only while it catches a hotkey', async () => {
  await start('push');
  panel.show();
  await setListening(true, null, panel);
  // The overlay must be focusable before it can take the focus, and gives this up afterwards so
  // that it can't take the keyboard from other programs.
  expect([panel.isFocusable(), panel.isFocused()]).toEqual([true, true]);
  await setListening(false);
  expect(panel.isFocusable()).toBe(false);
});

test('the cancel key reaches the page that records, and is given back when that page dies', async () => {
  await start('push');
  const recordings: boolean[] = [];
  hotkeys.onRecording((isRecording) => recordings.push(isRecording));
  const sender = { window: panel, address: '' };
  expect(await hotkeys.requests.registerCancelHotkey('Escape', sender)).toMatchObject({ success: true });
  shell.press('Escape');
  expect(told()).toEqual(['cancel-hotkey-pressed']);
  panel.page.emit('gone', { reason: 'crashed', exitCode: 1 });
  await settle();
  // A dead page can't unregister the key itself, and Escape would stay lost to all other programs.
  expect(shell.press('Escape')).toBe(false);
  // Registering the cancel key counts as the beginning of a recording, and the death of its page
  // as the end.
  expect(recordings).toEqual([true, false]);
});

test('a hotkey that can’t be heard says what to do, once', async () => {
  await start('push');
  keyboard.emit('permission-denied');
  keyboard.emit('permission-denied');
  expect(shell.notifications).toEqual([
    { title: "Vorlen doesn't hear the keyboard", body: expect.stringContaining('usermod -aG input') },
  ]);
  expect(shell.callsTo('page.send')).toContainEqual(['linux-ptt-permission-denied']);
  const sender = { window: settingsWindow, address: '' };
  const saidInWindow = () => hotkeys.requests.getHotkeyStatus(sender);
  // The hotkey is still named, as it is registered; the problem stands beside it until the
  // listener is ready.
  expect(saidInWindow()).toEqual({ hotkey: 'F8', problem: 'noPermission' });
  keyboard.emit('ready', false);
  expect(saidInWindow()).toEqual({ hotkey: 'F8' });
  expect(shell.callsTo('page.send')).toContainEqual(['hotkey-status', { hotkey: 'F8' }]);
});

test('nothing is said of the hotkey before one is registered, nor when none could be', async () => {
  for (const key of ['F8', 'F9', 'Control+Shift+Space']) shell.shortcuts.taken.add(key);
  // Not awaited: `hotkeys` exists as soon as `start` reaches its first await, but no key is
  // registered yet.
  const starting = start('push', '');
  const ask = () => hotkeys.requests.getHotkeyStatus({ window: settingsWindow, address: '' });
  expect(ask()).toBeNull();
  await starting;
  // Unlike the plain null above, this says that registration was tried and found no free key.
  expect(ask()).toEqual({ hotkey: null, problem: 'taken' });
});

test('a hotkey that was just caught is named before anybody can hear it', async () => {
  await start('push');
  keyboard.emit('ready', false);
  await setListening(true);
  await hotkeys.requests.updateHotkey('F9', { window: settingsWindow, address: '' });
  // The listener hasn't reported `ready` for F9; the status must not wait for that.
  expect(shell.callsTo('page.send')).toContainEqual(['hotkey-status', { hotkey: 'F9' }]);
});

test('where only X11 windows let the shell hear their keys, the listener serves both modes', async () => {
  await start('tap', 'F8', 'linux', 'wayland');
  // On X11 tap mode leaves the listener stopped; here it has to run in both modes.
  expect(keyboard.hotkey).toBe('F8');
  keyboard.emit('ready', false);
  keyboard.emit('key-down', 'F8');
  await settle();
  callFromDesktop?.(); // somebody has given that key to the desktop, too
  keyboard.emit('key-up', 'F8');
  // Long enough for a late reaction to the desktop's call to show up as a second toggle.
  await vi.advanceTimersByTimeAsync(1000);
  expect(told()).toEqual(['toggle-dictation']);
});

test.each(['push', 'tap'] as const)(
  'where nobody hears the hotkey, a shortcut of the desktop dictates (%s), once a press',
  async (startMode) => {
    await start(startMode, 'F8', 'linux', 'wayland');
    keyboard.emit('permission-denied');
    await settle();
    const status = () => hotkeys.requests.getHotkeyStatus({ window: settingsWindow, address: '' });
    const command = expect.stringMatching(/^dbus-send .*Toggle$/);
    // With a desktop that can call us, the status names no hotkey but offers a command to bind
    // instead, unlike the X11 case, which keeps F8 and reports `noPermission`.
    expect(status()).toEqual({ hotkey: null, problem: 'notHeard', command });

    // The calls come at 0, 600, 640, 680, 720, 3720 and 4420 ms. The first five are one held key
    // and its repeats; the last two are presses of their own, although 700 ms is little more than
    // the first repeat took.
    for (const pause of [0, 600, 40, 40, 40, 3000, 700]) {
      await vi.advanceTimersByTimeAsync(pause);
      callFromDesktop?.();
    }
    await vi.advanceTimersByTimeAsync(1000);
    // One that was held, and two short ones.
    expect(told()).toEqual(Array(3).fill('toggle-dictation'));
    // The desktop's shortcut has proved to work, so the problem and the command are gone.
    expect(status()).toEqual({ hotkey: null });
    keyboard.emit('permission-denied'); // as at the next start
    expect(status()).toEqual({ hotkey: null });
  },
);

test('on Windows the dictation page hears why holding the hotkey does nothing', async () => {
  await start('push', 'F8', 'win32');
  keyboard.emit('unavailable', new Error('binary not found'));
  keyboard.emit('error', new Error('it crashed'));
  const reports = shell.callsTo('page.send').filter(([channel]) => channel === 'windows-ptt-unavailable');
  expect(reports.map(([, report]) => report)).toEqual([
    { reason: 'binary_not_found', message: 'Push-to-Talk native listener not available' },
    { reason: 'error', message: 'it crashed' },
  ]);
});

test('on Windows the listener is started anew once after the machine slept, unless a page catches a hotkey', async () => {
  await start('push', 'F8', 'win32');
  // Spied on only now, so that the first start isn't counted.
  const restarts = vi.spyOn(keyboard, 'start');
  shell.power.emit('resumed');
  await vi.advanceTimersByTimeAsync(700);
  // Comes 700 ms after the machine resumed, and both events together must lead to one restart.
  shell.power.emit('unlocked');
  await vi.advanceTimersByTimeAsync(2000);
  expect(restarts).toHaveBeenCalledTimes(1);
  await setListening(true);
  shell.power.emit('resumed');
  await vi.advanceTimersByTimeAsync(2000);
  // Still the one from before: a restart now would put the listener back on the old hotkey while
  // the page waits for a new one.
  expect(restarts).toHaveBeenCalledTimes(1);
});

test('on a Mac a window that tells its mode, or another hotkey, ends nothing that is held', async () => {
  await start('push', 'Control+K', 'darwin');
  shell.press('Control+K');
  await vi.advanceTimersByTimeAsync(200);
  changeMode('push');
  await hotkeys.requests.updateHotkey('GLOBE', { window: settingsWindow, address: '' });
  // No stop here, whereas on Linux another hotkey ends the hold at once.
  expect(told()).toEqual(['start-dictation']);
});
