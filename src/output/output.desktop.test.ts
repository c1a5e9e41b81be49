import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { openTestShell, type TestShell } from '../../test/shell.ts';
import { ClipboardManager } from './clipboardManager.ts';

let stage: TestShell;
let clipboardManager: ClipboardManager;

beforeAll(async () => {
  stage = await openTestShell({ 'index.html': '<textarea autofocus></textarea>' });
  clipboardManager = new ClipboardManager(stage.shell.clipboard, stage.desktop.env);
});
afterAll(() => stage.close());

const texts: [string, string][] = [
  ['Russian text and emoji', 'Съешь ещё этих мягких французских булок 🥐🇷🇺'],
  ['10,000 characters', 'абвгдежзик'.repeat(1000)],
  ['line breaks', 'первая\nвторая\n\nчетвёртая'],
  ['nothing', ''],
];

interface Target {
  text(): Promise<string>;
  close(): void;
}

const targets: Record<string, () => Promise<Target>> = {
  'a text editor': () => stage.desktop.openEditor(),
  'a terminal': async () => {
    const { desktop } = stage;
    const typed = join(desktop.home, 'typed');
    // Without `raw` the terminal keeps lines of over 4096 bytes to itself.
    const shellCommand = `stty raw -echo; echo ready > ${typed}; exec cat > ${typed}`;
    const terminal = desktop.start('xterm', ['-u8', '-title', 'Terminal', '-e', 'sh', '-c', shellCommand]);
    await expect.poll(async () => (await desktop.focusedWindow())?.title).toBe('Terminal');
    await expect.poll(() => readFileSync(typed, 'utf8')).toBe('');
    return {
      text: async () => readFileSync(typed, 'utf8').replaceAll('\r', '\n'),
      close: () => terminal.kill(),
    };
  },
  "a browser's text field": async () => {
    const window = stage.shell.windows.create({ width: 600, height: 400, title: 'Browser' });
    await window.page.load();
    window.focus();
    await expect.poll(() => window.page.run('document.hasFocus()')).toBe(true);
    return {
      text: async () => `${await window.page.run('document.querySelector("textarea").value')}`,
      close: () => window.destroy(),
    };
  },
};

test('two pastes at once arrive in order, and a picture is on the clipboard again afterwards', async () => {
  const { desktop, shell } = stage;
  const picture = desktop.screenshot();
  await shell.clipboard.write({ image: picture });
  const editor = await desktop.openEditor();
  await Promise.all([clipboardManager.pasteText('раз, '), clipboardManager.pasteText('два')]);
  await expect.poll(editor.text).toBe('раз, два');
  await pause(1000);
  expect(await shell.clipboard.formats()).toContain('image/png');
  expect((await shell.clipboard.readImage())?.length).toBeGreaterThan(1000);
  editor.close();
});

describe.each(Object.entries(targets))('%s', (_, open) => {
  test.each(texts)('gets %s exactly', async (_, text) => {
    const target = await open();
    try {
      await clipboardManager.pasteText(text);
      await clipboardManager.pasteText('!');
      await expect.poll(target.text, { timeout: 5000 }).toBe(`${text}!`);
    } finally {
      target.close();
    }
  });
});
