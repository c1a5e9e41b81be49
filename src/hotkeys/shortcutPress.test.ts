/*
 * Checks what a press told by the desktop means, with rows that change a few fields of one tap on
 * Linux.
 */
import { expect, test } from 'vitest';
import { meaningOfShortcut } from './shortcutPress.ts';

/**
 * The 150 ms are the limit itself: at 150 a press still toggles, while at 149 it passes for the
 * same tap told twice.
 */
const tap = {
  hotkey: 'F8',
  mode: 'tap',
  platform: 'linux',
  isHeardElsewhere: false,
  tellsReleases: false,
  sinceLastToggle: 150,
} as const;

test.each([
  ['a tap', {}, 'toggle'],
  ['the same tap once more', { sinceLastToggle: 149 }, undefined],
  [
    'a tap that the key listener tells of too',
    { hotkey: 'Control+Super', isHeardElsewhere: true },
    undefined,
  ],
  ['a press whose release nobody would tell', { mode: 'push' }, undefined],
  ['a press whose release the desktop tells, too', { mode: 'push', tellsReleases: true }, 'hold'],
  ['a combination on macOS', { mode: 'push', platform: 'darwin', hotkey: 'Control+Space' }, 'hold'],
  ['a single key on macOS', { mode: 'push', platform: 'darwin' }, 'toggle'],
] as const)('%s: %j means %s', (_, change, meaning) => {
  expect(meaningOfShortcut({ ...tap, ...change })).toBe(meaning);
});
