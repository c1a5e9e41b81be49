/*
 * Dictates the longest way round: one tap of F8 starts, the last recording is played in full, and
 * a second tap ends it.
 */
import { expect, test } from 'vitest';
import { startDesktop } from './desktop/desktop.ts';
import { expectSpoken, type Recording } from './speaker.ts';
import { recordings, rememberSetting, startVorlen, watchCapsule } from './vorlen.ts';

const long = recordings.at(-1) as Recording;

// Beside the other dictations: it takes as long as all of them.
test('in tap mode one speaks for longer than the model hears at once, and all of it comes', async () => {
  await using desktop = await startDesktop({ isStill: true });
  // Saved before the application starts, so that it begins in tap mode.
  await rememberSetting(desktop, 'activationMode', 'tap');
  await startVorlen(desktop);
  const editor = await desktop.openEditor();
  const isVisible = watchCapsule(desktop);
  await desktop.keys.tap('F8');
  await expect.poll(isVisible).toBe(true);
  await desktop.playIntoMicrophone(long.file);
  await desktop.keys.tap('F8');
  // The text is compared as soon as there is some, so it has to arrive in one piece.
  await expect.poll(editor.text).not.toBe('');
  expectSpoken(await editor.text(), long);
});
