import { expect, onTestFinished, test } from 'vitest';
import { windowConfig } from '../src/windows/windowConfig.ts';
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

test('whatever of ours appears there while somebody types, the keyboard stays with them', async () => {
  const page = '<!doctype html><body style="background: #ff0000">';
  const { desktop, shell, close } = await openTestShell({ 'index.html': page }, { kind: 'sway' });
  onTestFinished(close);
  const editor = await desktop.openEditor();
  const { MAIN_WINDOW_CONFIG, NOTIFICATION_WINDOW_CONFIG, TRANSCRIPTION_PREVIEW_CONFIG } = windowConfig(
    'linux',
    desktop.env,
  );
  const floating = [MAIN_WINDOW_CONFIG, NOTIFICATION_WINDOW_CONFIG, TRANSCRIPTION_PREVIEW_CONFIG];
  for (const [i, config] of floating.entries()) {
    const window = shell.windows.create({ ...config, x: 100, y: 100 });
    await window.page.load();
    window.showWithoutFocus();
    await expect.poll(() => desktop.pixel(150, 150)).toBe('#ff0000');
    await desktop.keys.type(`${i}`);
    await expect.poll(editor.text).toBe('012'.slice(0, i + 1));
    window.destroy();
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
