import { setTimeout as pause } from 'node:timers/promises';
import { ClipboardManager } from '../src/output/clipboardManager.ts';
import { openTestShell } from '../test/shell.ts';
import { median } from './tools/median.ts';

const PASTES = 25;
/** The text before has left the clipboard by then; a sentence takes longer to say. */
const PAUSE_MS = 1300;

/** From the recognised text to the same text in an editor, as the person waits for it. */
export default async function output() {
  const { desktop, shell, close } = await openTestShell({});
  const clipboardManager = new ClipboardManager(shell, { env: desktop.env });
  const editor = await desktop.openEditor();
  const times: number[] = [];
  for (let expected = ''; times.length < PASTES; await pause(PAUSE_MS)) {
    expected += 'Проверка. ';
    const start = performance.now();
    await clipboardManager.pasteText('Проверка. ');
    while ((await editor.text()) !== expected) await pause(1);
    times.push(performance.now() - start);
  }
  editor.close();
  await close();

  const note = 'no prescribed wait in it; the clipboard is put back within a second';
  return [
    { name: 'paste to text in the editor, median', value: median(times), unit: 'ms', note },
    { name: 'paste to text in the editor, worst', value: Math.max(...times), unit: 'ms' },
  ];
}
