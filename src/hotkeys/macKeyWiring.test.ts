/*
 * Drives followMacKeys with a fake keyboard and a fake shell, and compares the calls that reach
 * the shell with those expected. `start` puts the real hotkey manager, commands and wiring
 * together for one hotkey and mode, and hands back the pieces a test needs. The clock is faked
 * throughout, because holding, cooldown and the longest dictation are matters of time.
 */
import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { EnvironmentManager } from '../base/environmentManager.ts';
import { createFakeShell } from '../shell/fake.ts';
import { DictationCommands } from './dictationCommands.ts';
import { HotkeyManager } from './hotkeyManager.ts';
import type { GlobeKeyManager } from './listeners/globeKeyManager.ts';
import { followMacKeys } from './macKeyWiring.ts';

/**
 * Tests emit the listener's events on this by hand, and read in `suppressed` which mouse buttons
 * the wiring last asked to hold back.
 */
class Keyboard extends EventEmitter {
  suppressed: string[] = [];
  setSuppressedMouseButtons(buttons: string[]) {
    this.suppressed = buttons;
  }
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

async function start(hotkey: string, mode = 'push') {
  const shell = createFakeShell();
  const window = shell.windows.create({ width: 100, height: 100 });
  const settings = { getActivationMode: () => mode, getDictationKey: () => hotkey } as EnvironmentManager;
  const listener = { serves: () => false, canHear: async () => false };
  const hotkeyManager = new HotkeyManager({ shell, settings, listener, platform: 'darwin' });
  const panel = { window, hideDictationPanel: () => window.hide() };
  const { power } = shell;
  const world = { panel, settings, hotkeyManager, listener, power, platform: 'darwin' as const };
  const commands = new DictationCommands(world);
  const keyboard = new Keyboard();
  followMacKeys(keyboard as unknown as GlobeKeyManager, {
    controlPanel: { window: null },
    settings,
    hotkeyManager,
    commands,
  });
  await hotkeyManager.initializeHotkey(window, commands.createHotkeyCallback());
  // What setting up the window and the hotkey called is dropped, so that the steps of the test
  // alone are compared.
  shell.calls.length = 0;
  return { shell, hotkeyManager, keyboard, commands };
}

// Each step is an event of the keyboard, "press" for the desktop's shortcut, or a time to wait.
test.each([
  ['GLOBE', 'push', ['globe-down', 50, 'globe-up', 60, 'globe-down'], ['start', 'stop']],
  ['GLOBE', 'push', ['globe-down', 50, 'globe-up', 150, 'globe-down'], ['start', 'stop', 'start']],
  ['GLOBE', 'tap', ['globe-down', 'globe-up'], ['toggle']],
  ['GLOBE', 'push', ['globe-down', 50, 'ended', 50, 'globe-up'], ['start', 'stop']],
  [
    'RightOption',
    'push',
    ['right-modifier-down RightOption', 100, 'right-modifier-up RightOption', 200],
    ['hide'],
  ],
  [
    'RightOption',
    'push',
    ['right-modifier-down RightOption', 400, 'modifier-up option', 'right-modifier-up RightOption'],
    ['start', 'stop'],
  ],
  ['RightOption', 'push', ['right-modifier-down RightShift', 400], []],
  [
    'MouseButton4',
    'push',
    ['mouse-button-down MouseButton5', 200, 'mouse-button-down MouseButton4', 200],
    ['start'],
  ],
  [
    'Control+Shift+Space',
    'push',
    ['press', 200, 'modifier-up option', 'right-modifier-up RightShift'],
    ['start', 'stop'],
  ],
  ['Control+Shift+Space', 'push', ['press', 300_000], ['start', 'stop']],
  ['Control+Shift+Space', 'tap', ['press'], ['toggle']],
  [
    'Control+Alt',
    'tap',
    [
      'modifiers-changed control',
      'modifiers-changed control,option',
      200,
      'modifiers-changed control,option,shift',
    ],
    ['start', 'stop'],
  ],
])('%s in mode %s: %j gives %j', async (hotkey, mode, steps, expected) => {
  const { shell, keyboard } = await start(hotkey, mode);
  // In the first two rows the Globe key goes down again 60 ms and 150 ms after its release; with a
  // cooldown of 100 ms, only the latter starts again. RightOption let go after 100 ms merely hides
  // the panel, while 400 ms are a real hold.
  for (const step of steps) {
    if (typeof step === 'number') await vi.advanceTimersByTimeAsync(step);
    else if (step === 'press') shell.press(hotkey);
    else {
      // 'modifiers-changed control,option' becomes the event and the list ['control', 'option'];
      // other events get their detail as plain text.
      const [event = '', detail] = step.split(' ');
      keyboard.emit(event, event === 'modifiers-changed' ? detail?.split(',') : detail);
    }
  }
  // No time passes, but promises that the last step set going can settle before the calls are
  // read.
  await vi.advanceTimersByTimeAsync(0);
  // A call such as 'start-dictation' is shortened to 'start', to fit the table.
  const commands = shell.calls.map(({ name, args }) =>
    name === 'window.hide' ? 'hide' : String(args[0]).replace('-dictation', ''),
  );
  // Calls about the microphone are left out, since the table is about starting, stopping and
  // hiding.
  expect(commands.filter((command) => !command.endsWith('microphone'))).toEqual(expected);
});

test('a mouse button that is the hotkey does nothing else, except while a page catches a hotkey', async () => {
  const { hotkeyManager, keyboard } = await start('MouseButton4');
  expect(keyboard.suppressed).toEqual(['MouseButton4']);
  // While suspended, the button must get through to the page, or it could not be caught as a
  // hotkey again.
  await hotkeyManager.suspend();
  expect(keyboard.suppressed).toEqual([]);
  await hotkeyManager.resume(null, () => {});
  expect(keyboard.suppressed).toEqual(['MouseButton4']);
});

test.each([
  ['GLOBE', 'tap'],
  ['GLOBE', 'push'],
  ['Control+Shift+Space', 'tap'],
  ['Control+Shift+Space', 'push'],
])('each press of %s in mode %s takes its target anew', async (hotkey, mode) => {
  const { shell, keyboard, commands } = await start(hotkey, mode);
  // The spy is set after the wiring, and works because onPress is looked up on `commands` at each
  // press. A reference taken beforehand would pass it by.
  const takeTarget = vi.spyOn(commands, 'onPress');
  for (const times of [1, 2]) {
    if (hotkey === 'GLOBE') keyboard.emit('globe-down');
    else shell.press(hotkey);
    expect(takeTarget).toHaveBeenCalledTimes(times);
    // For the combination this changes nothing, as it doesn't need the Globe key.
    keyboard.emit('globe-up');
    // Longer than the 100 ms cooldown and the 150 ms in which a second toggle is ignored, so the
    // next press counts as a new one.
    await vi.advanceTimersByTimeAsync(500);
  }
});
