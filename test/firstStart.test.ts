/*
 * Follows the hotkey from the onboarding through a change to a restart, on one desktop and in one
 * long test. Each step builds on the window focus and saved setting that the step before has left,
 * so their order matters.
 */
import { globSync } from 'node:fs';
import { expect, test } from 'vitest';
import { startDesktop } from './desktop/desktop.ts';
import { finishOnboarding, savedHotkey, userDataOf } from './onboarding.ts';
import { quitVorlen, startVorlen, watchCapsule } from './vorlen.ts';

test('a first start leads to a hotkey that works, then to one’s own, which works after a restart too', async () => {
  await using desktop = await startDesktop();
  const { keys, mouse } = desktop;
  await startVorlen(desktop);
  await finishOnboarding(desktop);
  expect(savedHotkey(desktop)).toBe('F8');

  const expectHeard = async (hotkey: string) => {
    const isCapsuleVisible = watchCapsule(desktop);
    await keys.down(hotkey);
    await expect.poll(isCapsuleVisible).toBe(true);
    await keys.up(hotkey);
  };
  const title = async () => (await desktop.focusedWindow())?.title;
  await desktop.openEditor();
  await keys.tap('alt+Tab');
  await expect.poll(title).not.toBe('Editor');
  await keys.tap('Tab');
  await keys.tap('Return'); // the next key is to be the hotkey
  // The click leaves the choice of a hotkey without a key pressed, so F8 has to work still.
  await mouse.move(480, 500); // the editor lies behind, and is wider
  await mouse.click();
  await expect.poll(title).toBe('Editor');
  await expectHeard('F8');

  await keys.tap('alt+Tab');
  await expect.poll(title).not.toBe('Editor');
  await keys.tap('Return');
  await keys.tap('F9');
  // The new key must be saved before the application quits, or the restart could read the old one.
  await expect.poll(() => savedHotkey(desktop)).toBe('F9');

  await quitVorlen(desktop);
  // All records lie in one file, which people may copy.
  expect(globSync('transcriptions.db*', { cwd: userDataOf(desktop) })).toEqual(['transcriptions.db']);
  await startVorlen(desktop);
  await expectHeard('F9');
});
