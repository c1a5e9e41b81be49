import { globSync } from 'node:fs';
import { expect, test } from 'vitest';
import { startDesktop } from './desktop/desktop.ts';
import { finishOnboarding, savedHotkey, userDataOf } from './onboarding.ts';
import { quitVorlen, startVorlen, watchCapsule } from './vorlen.ts';

test('a first start leads to a hotkey of one’s own, which works after a restart too', async () => {
  await using desktop = await startDesktop();
  const { keys } = desktop;
  await startVorlen(desktop);
  await finishOnboarding(desktop);
  expect(savedHotkey(desktop)).toBe('F8');

  await keys.tap('Tab');
  await keys.tap('Return');
  await keys.tap('F9');
  await expect.poll(() => savedHotkey(desktop)).toBe('F9');

  await quitVorlen(desktop);
  // All records lie in one file, which people may copy.
  expect(globSync('transcriptions.db*', { cwd: userDataOf(desktop) })).toEqual(['transcriptions.db']);
  await startVorlen(desktop);
  const isCapsuleVisible = watchCapsule(desktop);
  await keys.down('F9');
  await expect.poll(isCapsuleVisible).toBe(true);
});
