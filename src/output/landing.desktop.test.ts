/*
 * Dictates sentences into real windows of a test desktop and checks where they end up: in the
 * field with the earlier clipboard content put back, or on the clipboard with a notice. The tests
 * under each desktop share one stage and one manager, whose notices are collected in an array.
 * pasteText can resolve before the clipboard is settled, so the tests wait for `leave` or poll
 * before they judge. The last test opens a shell of its own and follows a page of Chromium through
 * its window title.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { describe, expect, onTestFinished, test } from 'vitest';
import type { Editor } from '../../test/desktop/editor.ts';
import { shareStage } from '../../test/shareStage.ts';
import { openTestShell, type TestShell } from '../../test/shell.ts';
import { ClipboardManager } from './clipboardManager.ts';

const COPIED = 'copied before';
const SENTENCE = 'вот она';

describe.each(['xfce', 'sway'] as const)('under %s', (kind) => {
  let stage: TestShell;
  let manager: ClipboardManager;
  let notices: unknown[] = [];
  shareStage(
    () => openTestShell({}, { kind, env: { NO_AT_BRIDGE: '0' } }),
    (opened) => {
      stage = opened;
      // push returns the new length, so each notice is answered with true. `notices` is looked up
      // at the call, which lets a test start afresh by assigning a new array.
      const notify = async (notice: unknown) => notices.push(notice) > 0;
      manager = new ClipboardManager({ ...opened.shell, notify }, { env: opened.desktop.env });
    },
  );

  /** What is on the clipboard, for a person who pastes it. */
  async function pasteByHand(): Promise<string> {
    const editor = await stage.desktop.openEditor('Afterwards');
    await stage.desktop.keys.tap('ctrl+v');
    // The key press returns before the editor has the text; an empty clipboard would end in a
    // timeout here.
    await expect.poll(editor.text).not.toBe('');
    return editor.text();
  }

  test.each<[place: string, isField: boolean, make: (editor: Editor) => unknown]>([
    ['a text field', true, () => {}],
    ['a text that nobody can change', false, (editor) => editor.lock()],
    ['a window without a field', false, (editor) => editor.hide()],
    ['no window', false, (editor) => editor.close()],
  ])('a sentence for %s isn’t lost', async (_, isField, make) => {
    stage.desktop.start('/usr/libexec/at-spi-bus-launcher', ['--launch-immediately'], { stdio: 'ignore' });
    await manager.writeClipboard(COPIED);
    const editor = await stage.desktop.openEditor();
    await make(editor);
    notices = [];
    await manager.pasteText(SENTENCE, { followsDictation: true });
    await manager.leave(); // once the clipboard has what it shall have
    if (isField) expect(await editor.text()).toBe(SENTENCE);
    // After a successful paste the earlier content is back; otherwise the sentence itself has to
    // be there to paste.
    expect(await pasteByHand()).toBe(isField ? COPIED : SENTENCE);
    expect(notices).toHaveLength(isField ? 0 : 1);
  });

  test('sentences that nobody takes add up, until they are pasted', async () => {
    const dictate = async (...sentences: string[]) => {
      notices = [];
      for (const sentence of sentences) await manager.pasteText(sentence, { followsDictation: true });
      // Whether a sentence was taken may be known only after pasteText has resolved, hence the
      // polling: two sentences, two notices.
      await expect.poll(() => notices).toHaveLength(sentences.length);
    };
    await manager.writeClipboard(COPIED);
    await dictate('Раз.', 'Два.');
    expect(await pasteByHand()).toBe('Раз. Два.');
    await pause(1000);
    // Pasting by hand doesn't use the text up: a second later the same two sentences come again.
    expect(await pasteByHand()).toBe('Раз. Два.');
    await stage.desktop.reset();
    await dictate('Три.');
    expect(await pasteByHand()).toBe('Три.');
  });
});

// Chromium reads the clipboard for a page in any case.
test('a sentence for a page of Chromium is in its field, or on the clipboard', async () => {
  const { shell, desktop, close } = await openTestShell({});
  onTestFinished(close);
  const manager = new ClipboardManager(shell, { env: desktop.env });
  const page = `<title>Page</title><textarea autofocus oninput="document.title = 'Page: ' + value">`;
  const options = ['--no-sandbox', '--no-first-run', '--disable-gpu', '--window-position=0,0'];
  const folder = `--user-data-dir=${desktop.home}/chromium`;
  desktop.start('chromium', [...options, folder, `data:text/html,${page}`], { stdio: 'ignore' });
  const title = async () => (await desktop.focusedWindow())?.title;
  await expect.poll(title).toMatch(/^Page/);

  await shell.clipboard.write({ text: COPIED });
  // Repeated until the page reacts, so several may arrive: the pattern has no end and accepts
  // "Page: aa", too.
  await expect.poll(() => manager.pasteText('a').then(title), { interval: 1000 }).toMatch(/^Page: a/);
  await expect.poll(() => shell.clipboard.readText()).toBe(COPIED);
  await desktop.mouse.move(600, 600);
  // The click lands beside the text area and takes the focus from it, so "b" finds no field.
  await desktop.mouse.click();
  await manager.pasteText('b');
  await manager.leave();
  expect(await shell.clipboard.readText()).toBe('b');
});
