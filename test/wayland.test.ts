import { expect, onTestFinished, test } from 'vitest';
import { startDesktop } from './desktop/desktop.ts';
import { openTestShell } from './shell.ts';
import { createSpeaker, expectSpoken, type Recording } from './speaker.ts';
import { recordings, startVorlen } from './vorlen.ts';

const [recording] = recordings as [Recording];

test('under sway a spoken sentence stands in an X11 window, and in a native one', async () => {
  await using desktop = await startDesktop({ kind: 'sway', env: { DICTATION_KEY: 'F8' } });
  await startVorlen(desktop);
  for (const backend of ['x11', 'wayland']) {
    const editor = await desktop.openEditor(backend, { GDK_BACKEND: backend });
    await expect.poll(() => desktop.pixel(800, 800)).toBe('#ffffff'); // it is drawn later than it gets the keyboard
    const speaker = createSpeaker(desktop, editor);
    expectSpoken(await speaker.newText(() => speaker.dictate(recording)), recording);
    await expect.poll(speaker.isCapsuleVisible).toBe(false);
    editor.close();
  }
});

test('what we have on the clipboard outlives the application there, too', async () => {
  const { shell, close } = await openTestShell({}, { kind: 'sway' });
  onTestFinished(close);
  const content = { text: 'copied', formats: {} };
  await shell.clipboard.write(content);
  await shell.clipboard.outlive();
  await expect.poll(() => shell.clipboard.readAll()).not.toBe(content); // but what the keeper offers
  expect(await shell.clipboard.readAll()).toEqual(content);
});
