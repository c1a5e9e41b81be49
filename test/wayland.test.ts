/*
 * Tries under sway what differs from X11: who hears the key, who has the keyboard, and who keeps
 * the clipboard. The first test runs the whole application twice, first with a listener that hears
 * the key, then with one that reports no permission, so that a key binding of sway has to run a
 * command instead. The other two need only a shell with windows and a clipboard.
 */
import { rmSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { windowConfig } from '../src/windows/windowConfig.ts';
import { type Desktop, startDesktop } from './desktop/desktop.ts';
import { output } from './desktop/programs.ts';
import { finishOnboarding, userDataOf } from './onboarding.ts';
import { openTestShell } from './shell.ts';
import { createSpeaker, expectSpoken, type Recording } from './speaker.ts';
import { quitVorlen, recordings, startVorlen } from './vorlen.ts';

const [recording] = recordings as [Recording];

test('under sway a spoken sentence stands in an X11 window, and in a native one, whoever hears the key', async () => {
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

  // A new person, whose keys sway alone may hear.
  await quitVorlen(desktop);
  // Only after the application has ended, or it could still write there; without this folder the
  // next start meets a new person.
  rmSync(userDataOf(desktop), { recursive: true });
  delete desktop.env.DICTATION_KEY;
  await startVorlen(desktop, [], { mayReadKeys: false });
  await finishOnboarding(desktop);
  const sway = (command: string) => output('swaymsg', [command], desktop.env);
  // The command is copied out of the application's window first, and then bound as it stands.
  await sway(`bindsym F8 exec ${await copyCommand(desktop)}`);
  await sway('move position 0 0'); // the capsule comes where the window is
  const editor = await desktop.openEditor('native', { GDK_BACKEND: 'wayland' });
  await expect.poll(() => desktop.pixel(800, 800)).toBe('#ffffff');
  const speaker = createSpeaker(desktop, editor);
  const text = await speaker.newText(async () => {
    await speaker.dictate(recording); // sway repeats a key that is held
    await pause(500);
    // A plain binding runs when the key goes down and tells nothing of its release, so it takes
    // another press to end the dictation.
    await desktop.keys.tap('F8');
  });
  expectSpoken(text, recording);
});

/** What the window names for a shortcut: one click chooses all of it. */
async function copyCommand(desktop: Desktop): Promise<string> {
  const rows = Array.from({ length: desktop.bounds.height }, (_, y) => y);
  // Four points, 8 pixels apart, must all have the colour of the box, so that a single pixel of a
  // letter or an edge doesn't pass for it.
  const isBox = (y: number) => [0, 8, 16, 24].every((right) => desktop.pixel(700 + right, y) === '#e5e5e7');
  return vi.waitUntil(
    async () => {
      // With the box starting at row 300 it clicks at 316, inside it. While no box is drawn it
      // clicks at 16, copies nothing that fits, and looks again.
      await desktop.mouse.move(700, (rows.find(isBox) ?? 0) + 16);
      await desktop.mouse.click();
      await desktop.keys.tap('ctrl+c');
      // xclip fails while the clipboard is empty, and an error would end waitUntil at once; an
      // empty text only makes it try again.
      const copied = await output('xclip', ['-o', '-selection', 'clipboard'], desktop.env).catch(() => '');
      return copied.startsWith('dbus-send') && copied;
    },
    { timeout: 60_000, interval: 500 },
  );
}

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
    // The red page proves that the window is really there before the key is typed.
    await expect.poll(() => desktop.pixel(150, 150)).toBe('#ff0000');
    await desktop.keys.type(`${i}`);
    // The digits add up: after the second window the editor must hold '01'.
    await expect.poll(editor.text).toBe('012'.slice(0, i + 1));
    // Left open, its red would pass for that of the next window at the same place.
    window.destroy();
  }
});

test('what we have on the clipboard outlives the application there, too', async () => {
  const { shell, close } = await openTestShell({}, { kind: 'sway' });
  onTestFinished(close);
  const content = { text: 'copied', formats: {} };
  await shell.clipboard.write(content);
  await shell.clipboard.outlive();
  // While the shell itself owns the clipboard it gives back the very object written; another
  // object means that it was read from elsewhere.
  await expect.poll(() => shell.clipboard.readAll()).not.toBe(content); // but what the keeper offers
  expect(await shell.clipboard.readAll()).toEqual(content);
});
