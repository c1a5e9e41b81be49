/*
 * Dictates through a `ClipboardManager` into real editors on GNOME and Plasma desktops, and reads
 * back what the editors and the clipboard hold. The tests of one desktop share its stage and its
 * manager, so what one leaves behind is there for the next. Permission to paste is obtained during
 * the setup, before any test dictates. Keys, windows and the clipboard follow with a delay, which
 * is why most results are polled.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { describe, expect, test } from 'vitest';
import { allowPasting } from '../../../test/desktop/permission.ts';
import { output } from '../../../test/desktop/programs.ts';
import { shareStage } from '../../../test/shareStage.ts';
import { openTestShell, type TestShell } from '../../../test/shell.ts';
import { ClipboardManager } from '../clipboardManager.ts';

describe.each(['gnome', 'plasma'] as const)('%s', (kind) => {
  let stage: TestShell;
  let manager: ClipboardManager;
  let notices: unknown[] = [];
  shareStage(
    async () => {
      const opened = await openTestShell({}, { kind });
      // `push` gives the new length, so this notes the notice and answers true.
      const notify = async (notice: unknown) => notices.push(notice) > 0;
      manager = new ClipboardManager({ ...opened.shell, notify }, { env: opened.desktop.env });
      manager.preWarm();
      await allowPasting(opened.desktop, () => manager.askPermission());
      // `notify` reads the variable at each call, so later notices go to the new array and the
      // counts below start at zero.
      notices = []; // one was about the question
      return opened;
    },
    (opened) => {
      stage = opened;
    },
  );
  const dictate = (text: string) => manager.pasteText(text, { followsDictation: true });

  // Each sentence that finds no place brings one notice and joins those already waiting. The third
  // is dictated after the locked window has closed, and a single Ctrl+V then brings all three,
  // with spaces between.
  test('sentences that no window takes wait on the clipboard', async () => {
    const { desktop } = stage;
    const locked = await desktop.openEditor('Locked');
    await locked.lock();
    await dictate('раз');
    await dictate('два');
    await expect.poll(() => notices).toHaveLength(2);
    locked.close();
    await dictate('три');
    await expect.poll(() => notices).toHaveLength(3);
    const editor = await desktop.openEditor();
    await desktop.keys.tap('ctrl+v');
    await expect.poll(editor.text).toBe('раз два три');
  });

  test.each(['wayland', 'x11'])(
    'a window of %s gets sentences in place of what is marked, and the clipboard has what was copied last',
    async (backend) => {
      const { keys } = stage.desktop;
      const editor = await stage.desktop.openEditor('First', { GDK_BACKEND: backend });
      const copy = async (text: string) => {
        await keys.tap('ctrl+a');
        await keys.type(text);
        // The text is left marked after copying, so the first sentence replaces it.
        await keys.tap('ctrl+a');
        await keys.tap('ctrl+c');
        await pause(500); // nobody says a sentence sooner
      };
      const pasteByHand = async () => {
        await keys.tap('ctrl+a');
        await keys.tap('ctrl+v');
        return editor.text();
      };
      await copy('one');
      await dictate('раз');
      await dictate('два');
      await expect.poll(editor.text).toBe('раз два');
      // The old content comes back some time after the paste. Every try marks all and pastes over
      // it, so early tries do no harm to later ones.
      await expect.poll(pasteByHand, { interval: 500 }).toBe('one');
      await copy('two');
      await dictate('три');
      // Native windows don't tell that something else was typed since.
      await expect.poll(async () => (await editor.text()).trimStart()).toBe('три');
      await expect.poll(pasteByHand, { interval: 500 }).toBe('two');

      const other = await stage.desktop.openEditor('Second', { GDK_BACKEND: backend });
      await dictate('четыре');
      // Compared without trimming: in another window a sentence starts afresh, with no space
      // before it.
      await expect.poll(other.text).toBe('четыре');
    },
  );

  test.runIf(kind === 'plasma')(
    'its history of the clipboard has what was copied, not what was dictated',
    async () => {
      const { keys, env } = stage.desktop;
      const klipper = [
        '-d',
        'org.kde.klipper',
        '-o',
        '/klipper',
        '-m',
        'org.kde.klipper.klipper.getClipboardHistoryMenu',
      ];
      const history = () => output('gdbus', ['call', '--session', ...klipper], env);
      await stage.desktop.openEditor();
      await keys.type('copied');
      await keys.tap('ctrl+a');
      await keys.tap('ctrl+c');
      // Shows first that the history can be read and does take in copies; otherwise the absence
      // checked below would prove nothing.
      await expect.poll(history).toContain('copied');
      await dictate('dictated');
      await dictate('after it');
      expect(await history()).not.toContain('dictated');
    },
  );
});
