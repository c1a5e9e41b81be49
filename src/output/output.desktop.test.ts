/*
 * Pastes texts into real windows of a test desktop and checks that they arrive exactly and that
 * the clipboard gets back what it held. The tests share one shell and one ClipboardManager, which
 * are set when the stage opens. Each kind of window is opened by an entry of targets and read
 * through text(), so the same texts can go through all of them. Most checks poll, because the
 * programs take a text in their own time.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { Editor } from '../../test/desktop/editor.ts';
import { output } from '../../test/desktop/programs.ts';
import { shareStage } from '../../test/shareStage.ts';
import { openTestShell, type TestShell } from '../../test/shell.ts';
import { ClipboardManager } from './clipboardManager.ts';
import { type TextEdited, TextEditMonitor } from './textEditMonitor.ts';

let stage: TestShell;
let clipboardManager: ClipboardManager;

shareStage(
  () => openTestShell({ 'index.html': '<textarea autofocus></textarea>' }),
  (opened) => {
    stage = opened;
    clipboardManager = new ClipboardManager(stage.shell, { env: stage.desktop.env });
  },
);
// COPIED is declared further down, which works because this callback runs only after the whole
// module has been evaluated.
beforeEach(() => stage.shell.clipboard.write({ text: COPIED }));

/** Before each paste it is on the clipboard. */
const COPIED = 'copied before';

const texts: [string, string][] = [
  ['Russian text and emoji', 'Съешь ещё этих мягких французских булок 🥐🇷🇺'],
  ['10,000 characters', 'абвгдежзик'.repeat(1000)],
  ['line breaks', 'первая\nвторая\n\nчетвёртая'],
  ['nothing', ''],
];

interface Target {
  text(): Promise<string>;
}

/** The target has exactly this text, and the clipboard what it had before. */
async function expectPasted(target: Target, text: string) {
  await expect.poll(target.text).toBe(text);
  await expect.poll(() => stage.shell.clipboard.readText()).toBe(COPIED);
}

/**
 * With satisfies each entry keeps its own type, so a test can also call the run that only the
 * browser's target has.
 */
const targets = {
  'a text editor': () => stage.desktop.openEditor(),
  'a terminal': async () => {
    const { desktop } = stage;
    const typed = join(desktop.home, 'typed');
    // Without `raw` the terminal keeps lines of over 4096 bytes to itself.
    const shellCommand = `stty raw -echo; echo ready > ${typed}; exec cat > ${typed}`;
    // An empty file left by an earlier terminal would pass for a new one that is ready.
    rmSync(typed, { force: true });
    desktop.start('xterm', ['-u8', '-title', 'Terminal', '-e', 'sh', '-c', shellCommand]);
    await expect.poll(async () => (await desktop.focusedWindow())?.title).toBe('Terminal');
    // The file appears only after stty has run, and "ready" vanishes when the shell opens the file
    // again for cat. Until it exists reading throws, which the poll takes as "not yet".
    await expect.poll(() => readFileSync(typed, 'utf8')).toBe('');
    // A terminal hands on pasted line breaks as carriage returns, and raw mode leaves them so.
    return { text: async () => readFileSync(typed, 'utf8').replaceAll('\r', '\n') };
  },
  "a browser's text field": async () => {
    const window = stage.shell.windows.create({ width: 600, height: 400, title: 'Browser' });
    await window.page.load();
    window.focus();
    // Both are needed: a window in front whose field lacks the focus would lose the keys, and so
    // would a field in a window behind.
    const canType = 'document.hasFocus() && document.activeElement.tagName === "TEXTAREA"';
    await expect.poll(() => window.page.run(canType)).toBe(true);
    return {
      run: (script: string) => window.page.run(script),
      text: async () => `${await window.page.run('document.querySelector("textarea").value')}`,
    };
  },
} satisfies Record<string, () => Promise<Target>>;

test('two pastes at once arrive in order, and copied files can still be pasted afterwards', async () => {
  const { desktop, shell } = stage;
  const type = 'x-special/gnome-copied-files';
  const files = 'copy\nfile:///tmp/report.odt';
  // This xclip goes on serving the selection, and offers the files under this one type, not as
  // plain text.
  const copying = desktop.start('xclip', ['-selection', 'clipboard', '-t', type], {
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  copying.stdin?.end(files);
  // Without the type on the clipboard this is an empty text, so the poll goes on instead of
  // failing.
  const copied = async () => Buffer.from((await shell.clipboard.readAll())?.formats?.[type] ?? []).toString();
  await expect.poll(copied).toBe(files);
  const editor = await desktop.openEditor();
  // Neither waits for the other. If the second took the first one's text for what the person had
  // copied, the files wouldn't come back at the end.
  await Promise.all([clipboardManager.pasteText('раз, '), clipboardManager.pasteText('два')]);
  await expect.poll(editor.text).toBe('раз, два');
  await expect
    .poll(() => output('xclip', ['-o', '-selection', 'clipboard', '-t', type], desktop.env))
    .toBe(files);
});

// Three targets times four texts make twelve tests. The name of each pair only fills the title.
describe.each(Object.entries(targets))('%s', (_, open) => {
  test.each(texts)('gets %s exactly', async (_, text) => {
    const target = await open();
    await clipboardManager.pasteText(text);
    await expectPasted(target, text);
  });
});

// The terminal is left out: its cat only collects what it gets, so nothing there could be
// replaced.
test.each(['a text editor', "a browser's text field"] as const)(
  'what is marked in %s is replaced',
  async (name) => {
    const target = await targets[name]();
    await stage.desktop.keys.type('old words');
    // Were the mark lost before the paste, the field would hold both texts instead of the new one.
    await stage.desktop.keys.tap('ctrl+a');
    await clipboardManager.pasteText('new ones');
    await expectPasted(target, 'new ones');
  },
);

test('dictations that follow each other are parted by a blank, unless something was typed between them', async () => {
  const editor = await stage.desktop.openEditor();
  const dictate = (text: string) => clipboardManager.pasteText(text, { followsDictation: true });
  await dictate('раз');
  await dictate('два');
  await expect.poll(editor.text).toBe('раз два');
  // The old content returns when the paste is over, so Return can't come into the middle of it.
  await expect.poll(() => stage.shell.clipboard.readText()).toBe(COPIED);
  // The typed line break parts the texts already: a blank before "три" would make the last check
  // fail.
  await stage.desktop.keys.tap('Return');
  await dictate('три');
  await expectPasted(editor, 'раз два\nтри');
});

test('what somebody makes of a pasted text is told, until the monitor is stopped', async () => {
  const { desktop } = stage;
  desktop.start('/usr/libexec/at-spi-bus-launcher', ['--launch-immediately'], { stdio: 'ignore' });
  const editor = await desktop.openEditor('Editor', { NO_AT_BRIDGE: '0' });
  const originalText = 'привет';
  await clipboardManager.pasteText(originalText);
  await expectPasted(editor, originalText);

  const monitor = new TextEditMonitor({ env: desktop.env });
  // Each round of the poll below types one more "!" until a report has come, so their number is
  // open: "привет!" passes as well as "привет!!!".
  const edits: TextEdited[] = [];
  monitor.on('text-edited', (edit) => edits.push(edit));
  monitor.startMonitoring(originalText);
  // Nobody knows when it has found the field.
  await expect
    .poll(() => desktop.keys.type('!').then(() => edits.at(-1)?.newFieldValue), { interval: 200 })
    .toMatch(/^привет!+$/);
  await desktop.keys.tap('ctrl+a');
  await desktop.keys.type('bye');
  await expect.poll(() => edits.at(-1)).toEqual({ originalText, newFieldValue: 'bye' });

  monitor.stopMonitoring();
  // The helper is a process of its own and has to end with the monitoring, or it would go on
  // watching the field.
  await expect.poll(() => stage.processes('linux-text-monitor')).toEqual([]);
});

test('with no window to paste into the text waits on the clipboard', async () => {
  // No window is opened here. Unlike after a paste, COPIED must not return, since the person still
  // has to paste the text by hand.
  expect(await clipboardManager.pasteText('text')).toMatchObject({ inserted: false, fallback: true });
  expect(await stage.shell.clipboard.readText()).toBe('text');
});

describe('a text arrives', () => {
  let editor: Editor;
  // Runs after the outer beforeEach, so COPIED is already on the clipboard. By the title, signal()
  // finds the editor's processes.
  beforeEach(async () => {
    editor = await stage.desktop.openEditor('Target');
  });

  test('with a Russian keyboard, which has no "v"', async () => {
    await stage.desktop.setLayout('ru');
    await clipboardManager.pasteText('текст');
    await expectPasted(editor, 'текст');
  });

  test('with a second layout in use, which has the "v" elsewhere', async () => {
    // The variants belong to the layouts in order: none for the first, dvorak for the second, to
    // which the next key switches.
    await stage.desktop.setLayout('us,us', '-variant', ',dvorak', '-option', 'grp:menu_toggle');
    await stage.desktop.keys.tap('ISO_Next_Group');
    await clipboardManager.pasteText('text');
    await expectPasted(editor, 'text');
  });

  test('while keys are held', async () => {
    const { keys } = stage.desktop;
    const pressed = vi.fn();
    await stage.shell.shortcuts.register('F8', pressed); // which then keeps the keyboard from all others
    // Nothing releases them before the paste, which must work although Shift and Super would turn
    // its keystroke into another one.
    for (const key of ['F8', 'Shift_L', 'Super_L']) await keys.down(key);
    await expect.poll(() => pressed).toHaveBeenCalled();
    await clipboardManager.pasteText('text');
    await expectPasted(editor, 'text');
  });

  const signal = (name: string) => stage.processes('Target').map((id) => process.kill(id, name));

  test('in a busy application, which reads the clipboard long after a clipboard manager has', async () => {
    // Stopped before the paste, the editor can't read anything until SIGCONT, while xclip reads
    // the text at once.
    signal('SIGSTOP');
    await clipboardManager.pasteText('text');
    execFileSync('xclip', ['-o', '-selection', 'clipboard'], { env: stage.desktop.env });
    // Longer than the 800 ms that PassingText allows between two readings: a reading by xclip
    // alone must not end the wait for the editor.
    await pause(1500);
    signal('SIGCONT');
    await expectPasted(editor, 'text');
  });

  test('in a page that is busy when the keys come', async () => {
    const page = await targets["a browser's text field"]();
    // The loop blocks the page for 700 ms at each key, so a stroke of two keys takes 1400 ms
    // before the text can be pasted.
    const workAtEachKey = '() => { for (const end = Date.now() + 700; Date.now() < end; ); }';
    await page.run(`addEventListener("keydown", ${workAtEachKey})`);
    await clipboardManager.pasteText('text');
    await expectPasted(page, 'text');
  });

  test('although the program that was copied from hangs', async () => {
    // It copies this very source, which contains the word looked for next. With -quiet xclip stays
    // in the foreground, so the process started here is the one that owns the clipboard and can be
    // stopped.
    const owner = stage.desktop.start('xclip', ['-quiet', '-selection', 'clipboard', import.meta.filename]);
    await expect.poll(() => stage.shell.clipboard.readText()).toContain('hangs');
    owner.kill('SIGSTOP');
    await clipboardManager.pasteText('text');
    // Only the text is checked: the stopped owner can't hand over the old content, so there may be
    // nothing to put back.
    await expect.poll(editor.text).toBe('text');
  });
});
