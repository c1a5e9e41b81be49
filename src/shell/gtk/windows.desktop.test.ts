import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { openTestShell, type TestShell } from '../../../test/shell.ts';
import type { ShellWindow, WindowOptions } from '../contract.ts';

/** The pointer's and the keyboard's doings are noted; a half-transparent red sheet fills the window. */
const PAGE = `<!doctype html><title>Page</title>
<style>body { margin: 0; height: 100vh; background: #ff0000 } body:hover { background: #0000ff }</style>
<input autofocus><script>
  globalThis.seen = [];
  for (const type of ['click', 'keydown']) addEventListener(type, (event) => seen.push(event.key ?? type));
</script>`;

const overlay: WindowOptions = {
  ...{ x: 100, y: 100, width: 200, height: 100 },
  ...{
    frame: false,
    transparent: true,
    focusable: false,
    inTaskbar: false,
    topLevel: 'screen-saver',
    show: false,
  },
};

let stage: TestShell;
beforeAll(async () => {
  stage = await openTestShell({ 'index.html': PAGE }, { width: 800, height: 600 });
});
afterEach(() => {
  for (const window of stage.shell.windows.all()) window.destroy();
});
afterAll(() => stage?.close());

async function open(options: WindowOptions): Promise<ShellWindow> {
  const window = stage.shell.windows.create(options);
  await window.page.load();
  return window;
}

test('an overlay is seen over the editor, which keeps the focus and gets the clicks', async () => {
  const { desktop } = stage;
  const editor = await desktop.openEditor();
  const window = await open(overlay);
  window.setClickThrough('on');
  window.showWithoutFocus();
  await expect.poll(() => desktop.pixel(150, 150)).toBe('#ff0000');

  await desktop.mouse.move(150, 150);
  await desktop.mouse.click();
  await desktop.keys.type('typed');
  await expect.poll(editor.text).toBe('typed');
  expect(desktop.pixel(150, 150)).toBe('#ff0000');
  expect(await window.page.run('seen')).toEqual([]);
  editor.close();
});
