/*
 * Runs HotkeyManager against a fake shell and, further down, against a fake desktop that holds the
 * dictation key itself. Most tests mark keys as taken, build a manager, start it with
 * `initializeHotkey` and then compare what the shell holds, which hotkey is current, what was
 * saved and what the pages were told. Shell, panel and list of saved keys are renewed before each
 * test, so a manager has to be created inside the test that uses it.
 */
import { EventEmitter } from 'node:events';
import { beforeEach, expect, test, vi } from 'vitest';
import { createFakeShell, type FakeShell, type FakeWindow } from '../shell/fake.ts';
import type {
  DesktopShortcuts,
  DesktopShortcutsEvents,
  KeybindingAnswer,
} from './desktops/desktopShortcuts.ts';
import { HotkeyManager } from './hotkeyManager.ts';

let shell: FakeShell;
let panel: FakeWindow;
let saved: string[];
const toggle = vi.fn();

beforeEach(() => {
  shell = createFakeShell();
  panel = shell.windows.create({ width: 100, height: 100 });
  saved = [];
  toggle.mockClear();
});

/**
 * `key` is what the settings have saved and `ownKey` what the page answers from its own storage.
 * Without a `platform` it is Linux on X11, where the default hotkey is `F8`. `isHeard` says
 * whether a listener could hear the hotkey in question.
 */
function createManager({
  platform = 'linux' as NodeJS.Platform,
  key = '',
  ownKey = '',
  desktop = undefined as DesktopShortcuts | undefined,
  isHeard = false,
} = {}) {
  panel.page.answerScript = () => ownKey || null;
  const settings = {
    // The last key saved wins over the one at the start, so what the manager reads back agrees
    // with what it wrote.
    getDictationKey: () => saved.at(-1) ?? key,
    saveDictationKey(hotkey: string) {
      saved.push(hotkey);
      return { success: true } as const;
    },
  };
  const env = { XDG_SESSION_TYPE: 'x11' };
  const openDesktop = async () => desktop;
  const listener = { canHear: async () => isHeard };
  return new HotkeyManager({ shell, settings, listener, platform, env, readFnUsage: () => 0, openDesktop });
}

const held = () => [...shell.shortcuts.held.keys()];
const news = () => shell.callsTo('page.send').map(([channel, payload]) => [channel, payload]);
const taken = (...keys: string[]) => {
  for (const key of keys) shell.shortcuts.taken.add(key);
};

// Each row gives what is stored, which keys others have, the key held in the end and what gets
// saved. With `F10` taken the default `F8` steps in and nothing is saved; with `F8` taken too, the
// fallback `F9` is saved.
test.each([
  ['nothing saved', {}, [], 'F8', []],
  ['a saved key', { key: 'Control+K' }, [], 'Control+K', []],
  ["a key that only the windows' storage has", { ownKey: 'F10' }, [], 'F10', ['F10']],
  ["one in both, where the file's is the newer", { key: 'F9', ownKey: 'F10' }, [], 'F9', []],
  ['only blanks saved', { ownKey: '  ' }, [], 'F8', []],
  ['a saved key that is taken', { key: 'F10' }, ['F10'], 'F8', []],
  ['saved key and default taken', { key: 'F10' }, ['F10', 'F8'], 'F9', ['F9']],
  ['a key of another system', { key: 'Fn+F5' }, [], 'F8', []],
])('a start with %s', async (_, stored, others, registered, written) => {
  taken(...others);
  const manager = createManager(stored);
  await manager.initializeHotkey(panel, toggle);
  expect(held()).toEqual([registered]);
  expect(manager.getCurrentHotkey()).toBe(registered);
  expect(saved).toEqual(written);
  // Otherwise the windows keep the key that the person chose.
  const isNew = registered === written[0];
  // Where nothing was written, `written[0]` is undefined and equals no key, so those rows demand
  // that the message did not come.
  expect(news().some(([channel]) => channel === 'dictation-key-active')).toBe(isNew);
  // Pressing it through the shell shows that the callback given at the start is really attached.
  shell.press(registered);
  expect(toggle).toHaveBeenCalledOnce();
});

// `F8` is both the saved key and the default here, so the next one tried is `F9`. The whole list
// is compared, so the order counts too: first the failure, then the key that works, then the pair
// of both.
test('the windows hear of a saved key that failed and of the one in its place', async () => {
  taken('F8');
  await createManager({ key: 'F8' }).initializeHotkey(panel, toggle);
  expect(news()).toEqual([
    [
      'hotkey-registration-failed',
      {
        hotkey: 'F8',
        error: 'Could not register "F8". It may be in use by another application. Try: F9, F10, Pause',
        suggestions: ['F9', 'F10', 'Pause'],
      },
    ],
    ['dictation-key-active', 'F9'],
    ['hotkey-fallback-used', { original: 'F8', fallback: 'F9' }],
  ]);
});

// `GLOBE` is for a listener to hear, so it becomes current and is saved while the shell holds
// nothing.
test('on a Mac whose Globe key is free nothing is registered', async () => {
  const manager = createManager({ platform: 'darwin' });
  await manager.initializeHotkey(panel, toggle);
  expect([manager.getCurrentHotkey(), saved, held()]).toEqual(['GLOBE', ['GLOBE'], []]);
});

test('a change is registered, saved, and told to the page that keeps it', async () => {
  const manager = createManager();
  await manager.initializeHotkey(panel, toggle);
  expect(await manager.updateHotkey('Control+K', toggle)).toEqual({
    success: true,
    message: 'Hotkey updated to: Control+K',
  });
  expect([held(), saved]).toEqual([['Control+K'], ['Control+K']]);
  expect(news()).toContainEqual(['setting-updated', { key: 'dictationKey', value: 'Control+K' }]);
});

// The reasons differ: a key that another program has, one that our own cancel slot has, and two
// that the platform doesn't offer. `toMatchObject` compares just the fields given in the row.
test.each([
  ['linux', 'Super+K', { suggestions: ['Control+Super', 'Control+Shift+K', 'Super+Shift+R'] }],
  ['linux', 'Escape', { reason: 'slot_conflict', message: 'This hotkey is already used for cancel.' }],
  ['linux', 'MouseButton4', { message: 'Mouse button hotkeys are currently supported on macOS only.' }],
  ['win32', 'Fn+F5', { message: 'The Globe key is only available on macOS.' }],
] as const)('on %s %s is refused, and the old key still works', async (platform, hotkey, answer) => {
  taken('Super+K');
  const manager = createManager({ platform, key: 'F8' });
  await manager.initializeHotkey(panel, toggle);
  // Taken in every row, though only the second one collides with it; that is why `Escape` is among
  // the held keys each time.
  await manager.registerSlot('cancel', 'Escape', () => {});
  expect(await manager.updateHotkey(hotkey, toggle)).toMatchObject({ success: false, ...answer });
  expect([held().sort(), saved, manager.getCurrentHotkey()]).toEqual([['Escape', 'F8'], [], 'F8']);
});

// `RightAlt+K` is registered as `Alt+K`, so comparing the strings as written would miss that both
// slots want the same key.
test('differently written hotkeys with the same accelerator conflict', async () => {
  const manager = createManager({ key: 'Alt+K' });
  await manager.initializeHotkey(panel, toggle);
  expect(await manager.registerSlot('cancel', 'RightAlt+K', () => {})).toMatchObject({
    conflictSlot: 'dictation',
  });
});

test('a cancel key that is given back before the desktop has granted it is free again', async () => {
  const manager = createManager();
  // Not awaited on purpose: the key must be given back while its registration is still under way.
  void manager.registerSlot('cancel', 'Escape', () => {});
  await manager.unregisterSlot('cancel');
  expect(held()).toEqual([]);
});

// The shell holds accelerators, not the hotkeys as written: `Fn+F5` appears as `F5` and
// `RightCommand+J` as `Command+J`. Resuming with null brings back the hotkey from before.
test('a pause gives all keys back, and its end takes all again but the cancel key', async () => {
  const manager = createManager({ platform: 'darwin', key: 'Fn+F5' });
  await manager.initializeHotkey(panel, toggle);
  await manager.registerSlot('cancel', 'Escape', () => {});
  await manager.registerSlot('agent', 'RightCommand+J', () => {});
  expect(held()).toEqual(['F5', 'Escape', 'Command+J']);
  await manager.suspend();
  expect(held()).toEqual([]);
  await manager.resume(null, toggle);
  expect(held()).toEqual(['F5', 'Command+J']);
});

/** A desktop that holds the dictation key itself, and answers so for the keys that it doesn't. */
function createDesktop(name: DesktopShortcuts['name'], answers: Record<string, KeybindingAnswer>) {
  // The methods write to the emitter itself, so a test can read from `hotkey` and `isClosed` what
  // the manager has asked for.
  const desktop = Object.assign(new EventEmitter<DesktopShortcutsEvents>(), {
    name,
    label: name,
    tellsReleases: true,
    registeredSlots: new Set<string>(),
    hotkey: '',
    isClosed: false,
    serves: (slot: string) => slot === 'dictation',
    async registerKeybinding(hotkey: string) {
      // A key without an answer is granted. `??` keeps an explicit `false`, which stands for a
      // failure and not for a missing entry.
      const answer = answers[hotkey] ?? true;
      if (answer === true) desktop.hotkey = hotkey;
      return answer;
    },
    unregisterKeybinding: async () => true,
    async close() {
      desktop.isClosed = true;
    },
  });
  return desktop;
}
/**
 * `F10` is left out, so a desktop built with these answers still grants it.
 */
const all = (answer: KeybindingAnswer) =>
  Object.fromEntries(
    ['F8', 'F9', 'Control+Shift+Space', 'Control+Super', 'Alt+K'].map((key) => [key, answer]),
  );

// In the first row the page's `Alt+K` wins over the `F10` in the settings, the reverse of what
// happens when the shell holds the keys. On KDE the replacement is saved, even when it is `F8`.
// The shell holds nothing in any row.
test.each([
  ['GNOME', { key: 'F10', ownKey: 'Alt+K' }, {}, 'Alt+K', []],
  ['GNOME', {}, {}, 'F8', []],
  ['KDE', { key: 'Control+Super' }, { 'Control+Super': 'modifier-only' }, 'F8', ['F8']],
  ['KDE', { key: 'Alt+K' }, { 'Alt+K': 'conflict', F8: 'conflict' }, 'F9', ['F9']],
] as const)('%s holds for %j, when it answers %j, %s', async (name, stored, answers, hotkey, written) => {
  const desktop = createDesktop(name, answers);
  const manager = createManager({ ...stored, desktop });
  await manager.initializeHotkey(panel, toggle);
  expect([desktop.hotkey, manager.getCurrentHotkey(), saved, held()]).toEqual([hotkey, hotkey, written, []]);
  expect(news()).toContainEqual(['dictation-key-active', hotkey]);
});

// The same key and answer as in the KDE row above, which ended at `F8`; the only difference is
// that a listener can hear it, so it is neither replaced nor saved again.
test('a hotkey that only a listener can hear stays where there is one', async () => {
  const desktop = createDesktop('KDE', { 'Control+Super': 'modifier-only' });
  const manager = createManager({ key: 'Control+Super', desktop, isHeard: true });
  await manager.initializeHotkey(panel, toggle);
  expect([desktop.hotkey, manager.getCurrentHotkey(), saved, held()]).toEqual(['', 'Control+Super', [], []]);
});

// An answer of `false` means that the desktop itself doesn't work, unlike `conflict`, which
// concerns one key. So the manager closes it, drops it and registers with the shell.
test.each(['GNOME', 'Hyprland', 'KDE'] as const)(
  'when %s fails, the shell holds the hotkey',
  async (name) => {
    const desktop = createDesktop(name, all(false));
    const manager = createManager({ desktop });
    await manager.initializeHotkey(panel, toggle);
    expect([desktop.isClosed, manager.desktop, held()]).toEqual([true, undefined, ['F8']]);
  },
);

// Conflicts don't make the manager turn to the shell, which holds nothing here. `Alt+K` and the
// fallbacks all fail, yet the pages get a single message, about the key that was saved. The
// current hotkey is then null until `F10`, which the desktop grants, is chosen.
test('when other programs have every key on KDE, the windows hear it, and another one can still be chosen', async () => {
  const desktop = createDesktop('KDE', all('conflict'));
  const manager = createManager({ key: 'Alt+K', desktop });
  await manager.initializeHotkey(panel, toggle);
  const error = 'Could not register "Alt+K". It may be in use by another application.';
  const suggestions = ['F8', 'F9', 'Control+Shift+Space'];
  expect(news()).toEqual([['hotkey-registration-failed', { hotkey: 'Alt+K', error, suggestions }]]);
  expect([manager.getCurrentHotkey(), held()]).toEqual([null, []]);
  expect(await manager.updateHotkey('F10', toggle)).toMatchObject({ success: true });
});

test('the quit waits for the desktop, but not for ever', async () => {
  const desktop = createDesktop('KDE', {});
  const manager = createManager({ desktop });
  await manager.initializeHotkey(panel, toggle);
  // This promise never settles, so the test can finish only if `unregisterAll` stops waiting by
  // itself. That is the whole check; without it the test would run into its time limit.
  desktop.close = () => new Promise(() => {});
  await manager.unregisterAll();
});
