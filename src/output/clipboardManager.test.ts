/*
 * Runs ClipboardManager's Linux way of pasting against a fake shell and small sh scripts that take
 * the place of xdotool, wtype and the helpers. The machine function writes them into a fresh
 * folder that is the whole PATH, and they note their calls in one log. A test pastes, then
 * compares the calls read back from that log, the method the paste answers with, and what the fake
 * clipboard holds. pasteText answers before the clipboard is put back, so tests of what comes
 * afterwards wait or poll.
 */
import { chmodSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { beforeEach, describe, expect, test } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import type { ClipboardContent } from '../shell/contract.ts';
import { createFakeShell } from '../shell/fake.ts';
import { ClipboardManager } from './clipboardManager.ts';
import { PasteTools } from './pasteTools.ts';

// Programs that write down how they were called, and end as the test wants.
let folder: string;
let log: string;
beforeEach(() => {
  folder = temporaryFolder();
  log = join(folder, 'log');
  // The log is read even when no program ran, as behind the locked screen, and readFileSync would
  // throw without a file.
  writeFileSync(log, '');
});

interface StandIns {
  /** Each program with what it does after its call is noted. */
  programs: Record<string, string>;
  env?: NodeJS.ProcessEnv;
}

/** The helper knows of the focused window what xdotool would tell. */
const tellTarget =
  '[ "$1" = --target ] && { echo 47; echo "$FOCUS"; echo; xdotool getwindowclassname; exit 0; }';

function machine({ programs, env = {} }: StandIns) {
  for (const [name, script] of Object.entries(programs)) {
    // tellTarget comes first and exits, so a --target question leaves no line of its own in the
    // log; the xdotool question inside it does, and sent() drops that. The note comes before the
    // script, so a program that fails or hangs has still left its call.
    const lines = ['#!/bin/sh', tellTarget, `echo "${name} $*" >> ${log}`, script, ''];
    writeFileSync(join(folder, name), lines.join('\n'));
    chmodSync(join(folder, name), 0o755);
  }
  const noBus = { DBUS_SESSION_BUS_ADDRESS: `unix:path=${folder}/none` };
  // PATH comes last, so no test can let in the programs of the real machine; a script that needs
  // one names its full path, as /bin/cat below. FOCUS comes before env, so a test can replace 42.
  const fullEnv = { FOCUS: '42', HOME: folder, ...noBus, ...env, PATH: folder };
  const findHelper = (name: string) => (name in programs ? join(folder, name) : undefined);
  const tools = new PasteTools(fullEnv, findHelper);
  const shell = createFakeShell();
  return { ...shell, manager: new ClipboardManager(shell, { env: fullEnv, tools, findHelper }) };
}

/** The calls that send something, without the questions asked before. */
const sent = () =>
  readFileSync(log, 'utf8')
    .split('\n')
    .filter((line) => line && !/^(xdotool get|hyprctl|pidof|ydotool help)/.test(line));

/**
 * Answers as window 42 of class XTerm and lets other calls succeed. The variants below swap only
 * the class name, on which the choice of the paste key depends.
 */
const xterm = 'case "$1" in getactivewindow) echo 42;; getwindowclassname) echo XTerm;; *) exit 0;; esac';
const editor = xterm.replace('XTerm', 'Mousepad');
const steam = xterm.replace('XTerm', 'steam');
const kitty = xterm.replace('XTerm', 'kitty');
const emacs = xterm.replace('XTerm', 'Emacs');
const wayland = { XDG_SESSION_TYPE: 'wayland' };
const sway = { ...wayland, SWAYSOCK: '/run/sway', DISPLAY: ':0' };
const gnome = { ...wayland, XDG_CURRENT_DESKTOP: 'ubuntu:GNOME', DISPLAY: ':0' };
const kde = { ...wayland, XDG_CURRENT_DESKTOP: 'KDE', DISPLAY: ':0' };

test('behind a locked screen the text stays on the clipboard, and no key is pressed', async () => {
  const { manager, power, clipboard } = machine({ programs: { xdotool: editor, 'linux-fast-paste': '' } });
  power.isScreenLocked = true;
  expect(await manager.pasteText('secret')).toMatchObject({ inserted: false, fallback: true });
  expect([sent(), await clipboard.readText()]).toEqual([[], 'secret']);
});

describe('the way a paste takes', () => {
  test.each<[string, StandIns, string[], string]>([
    [
      'our helper sends the key to the focused window',
      { programs: { xdotool: editor, 'linux-fast-paste': '' } },
      ['linux-fast-paste --window 42'],
      'xtest',
    ],
    [
      'a terminal pastes by another key',
      { programs: { xdotool: kitty, 'linux-fast-paste': '' } },
      ['linux-fast-paste --window 42 --terminal'],
      'xtest',
    ],
    [
      'Steam is no terminal, though "st" is one',
      { programs: { xdotool: steam, 'linux-fast-paste': '' } },
      ['linux-fast-paste --window 42'],
      'xtest',
    ],
    [
      'xterm knows only Shift+Insert',
      { programs: { xdotool: xterm, 'linux-fast-paste': '' } },
      ['linux-fast-paste --window 42 --shift-insert'],
      'xtest',
    ],
    [
      'so does Emacs',
      { programs: { xdotool: emacs, 'linux-fast-paste': '' } },
      ['linux-fast-paste --window 42 --shift-insert'],
      'xtest',
    ],
    [
      'a Wayland window that tells nothing gets the key that works in terminals too',
      { programs: { wtype: '' }, env: sway },
      ['wtype -M shift -k Insert -m shift -p Shift_L'],
      'wtype',
    ],
    [
      'what fails leads to the next way, and at last to the tools',
      {
        programs: {
          xdotool: editor,
          'linux-fast-paste': 'exit 1',
          ydotool: 'echo bakers >&2',
          pidof: 'echo 7',
        },
        env: gnome,
      },
      ['linux-fast-paste --window 42', 'linux-fast-paste --uinput', 'ydotool key 29:1 47:1 47:0 29:0'],
      'ydotool',
    ],
    [
      'an X11 window gets its key without a question to anybody',
      { programs: { xdotool: kitty, 'linux-fast-paste': '' }, env: kde },
      ['linux-fast-paste --window 42 --terminal'],
      'xtest-xwayland',
    ],
  ])('%s', async (_, standIns, calls, method) => {
    const { manager } = machine(standIns);
    expect(await manager.pasteText('Привет')).toMatchObject({
      method,
      inserted: true,
      reason: 'sent-unverified',
    });
    // The whole list is compared, in order: one more key press after a way that worked would paste
    // the text twice.
    expect(sent()).toEqual(calls);
  });
});

test('typed into a terminal as the last resort, a text runs no command', async () => {
  const { manager } = machine({
    programs: { xdotool: `case "$*" in *" key "*) exit 1;; esac\n${kitty}` },
  });
  expect((await manager.pasteText('-rf\nls')).method).toBe('xdotool-type');
  // The line break arrives as a blank, so the terminal has no finished line to run, and -- keeps
  // -rf from being read as an option. With the break kept, the last line of the log would be just
  // "ls".
  expect(sent().at(-1)).toBe('xdotool windowactivate --sync 42 type --clearmodifiers -- -rf ls');
});

test('without any tool the text waits on the clipboard and the message says what to do', async () => {
  const { clipboard, manager } = machine({ programs: {} });
  await clipboard.write({ text: 'before' });
  await expect(manager.pasteText('the text')).rejects.toMatchObject({
    code: 'PASTE_SIMULATION_FAILED',
    message:
      'Clipboard copied, but paste simulation failed on X11. Please install xdotool or paste manually with Ctrl+V.',
  });
  // Leaves time in which 'before' would come back, had the failed paste put the clipboard back.
  await pause(250);
  expect(await clipboard.readText()).toBe('the text');
  expect(await clipboard.readText('primary')).toBe('the text');
});

test('where nothing can paste, no sentence takes the place of the one before', async () => {
  const { clipboard, manager } = machine({ programs: {} });
  for (const text of ['One.', 'Two.']) await expect(manager.pasteText(text)).rejects.toThrow();
  expect(await clipboard.readText()).toBe('One. Two.');
});

test('a tool that hangs is given up, and the message names it', async () => {
  // Loops with shell builtins alone, since PATH holds nothing else, and only on calls with "key"
  // in them, so the questions about the window still end at once.
  const { manager } = machine({ programs: { xdotool: 'case "$*" in *key*) while :; do :; done;; esac' } });
  await expect(manager.pasteText('x')).rejects.toThrow(
    /Attempted tools: xdotool \(Paste with xdotool timed out\)/,
  );
});

test('of two quick pastes the second waits until the clipboard holds again what the user had', async () => {
  const { calls, clipboard, manager } = machine({ programs: { 'linux-fast-paste': '' } });
  await clipboard.write({ text: 'mine' });
  await Promise.all([manager.pasteText('one'), manager.pasteText('two')]);
  await pause(300);
  const written = calls.filter(({ name }) => name === 'clipboard.write').map(({ args }) => args[0]);
  // The first 'mine' is the test's own write. If 'two' began right after the keystroke of 'one',
  // it would save 'one' as the user's content and put that back at the end.
  expect(written).toMatchObject(['mine', 'one', 'mine', 'two', 'mine'].map((text) => ({ text })));
});

test('a failed paste lets the next one go on at once', async () => {
  const { manager } = machine({
    programs: { 'linux-fast-paste': `[ -e ${folder}/tried ] || { : > ${folder}/tried; exit 1; }` },
  });
  const first = manager.pasteText('one');
  // Called before the first has settled, so it stands in the queue behind a paste that will be
  // rejected. The queue swallows that rejection, or this paste would fail with it.
  const second = manager.pasteText('two');
  await expect(first).rejects.toThrow('paste simulation failed');
  expect((await second).method).toBe('xtest');
});

test.each<[string, ClipboardContent]>([
  ['a picture', { formats: { 'image/png': new Uint8Array([1, 2, 3]) } }],
  ['formatted text', { text: 'bold', formats: { 'text/html': new TextEncoder().encode('<b>bold</b>') } }],
  ['nothing', {}],
])('%s is on the clipboard again afterwards', async (_, before) => {
  const { clipboard, manager } = machine({ programs: { 'linux-fast-paste': '' } });
  await clipboard.write(before);
  await manager.pasteText('the text');
  // toEqual wants every format back, not just the text, and for {} that the pasted text is gone
  // again.
  await expect.poll(() => clipboard.readAll()).toEqual(before);
});

test('the text stays until it is read twice, or a second after the first time', async () => {
  const { clipboard, manager } = machine({ programs: { xdotool: editor, 'linux-fast-paste': '' } });
  const textAfter = (ms: number) => pause(ms).then(() => clipboard.readText());
  await clipboard.write({ text: 'mine' });
  // The test plays the reader by setting the count itself: at 0 and at 1 the text is still there
  // after 500 ms, at 2 the old content is back within 500 ms.
  clipboard.readings = 0;
  await manager.pasteText('read twice');
  expect(await textAfter(500)).toBe('read twice');
  clipboard.readings = 1;
  expect(await textAfter(500)).toBe('read twice');
  clipboard.readings = 2;
  await expect.poll(() => clipboard.readText(), { timeout: 500 }).toBe('mine');

  clipboard.readings = 1;
  await manager.pasteText('read once');
  // 800 ms lies within the second that follows a single reading; the poll then sees it run out.
  expect(await textAfter(800)).toBe('read once');
  await expect.poll(() => clipboard.readText()).toBe('mine');
});

test.each([undefined, 1])('what the user copies meanwhile is kept (read: %s)', async (readings) => {
  const { clipboard, manager } = machine({ programs: { xdotool: editor, 'linux-fast-paste': '' } });
  await manager.pasteText('the text');
  clipboard.readings = readings;
  await clipboard.write({ text: 'copied meanwhile' });
  // Outlasts the second after which a text read once gives way, so a late put-back would show
  // here.
  await pause(1300);
  expect(await clipboard.readText()).toBe('copied meanwhile');
});

test('a text that nobody reads waits on the clipboard, and a notice says so', async () => {
  const { clipboard, manager, notifications } = machine({
    programs: { xdotool: editor, 'linux-fast-paste': '' },
  });
  await clipboard.write({ text: 'mine' });
  clipboard.readings = 0;
  await manager.pasteText('the text');
  await expect.poll(() => notifications, { timeout: 4000 }).toHaveLength(1);
  // Neither may 'mine' come back once the notice is out, since the user still has to paste the
  // text by hand.
  await pause(300);
  expect(await clipboard.readAll()).toEqual({ text: 'the text' }); // to be remembered, other than in passing
});

test('asked to keep the text, it stays', async () => {
  const { clipboard, manager } = machine({ programs: { 'linux-fast-paste': '' } });
  await clipboard.write({ text: 'before' });
  await manager.pasteText('the text', { restoreClipboard: false });
  // The last of the two quick pastes above is put back within the same 300 ms, so a put-back would
  // have happened by now.
  await pause(300);
  expect(await clipboard.readText()).toBe('the text');
});

test('under Wayland a native window gets the text in a way that shows it to nobody else', async () => {
  const { manager } = machine({
    programs: {
      'linux-wayland-clipboard': `[ $1 = offer ] && /bin/cat > ${folder}/text; echo`,
      'linux-fast-paste': 'exit 1',
      wtype: '',
    },
    env: { ...sway, FOCUS: '0' },
  });
  expect((await manager.pasteText('private')).method).toBe('wtype');
  // The log holds the arguments of the noted calls, and other processes can see arguments too. The
  // helper gets the text by standard input instead, which its script copies into a file.
  expect(readFileSync(log, 'utf8')).not.toContain('private');
  expect(readFileSync(`${folder}/text`, 'utf8')).toContain('private');
});
