import { chmodSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/temporaryFolder.ts';
import { convertToGnomeFormat, isSameShortcut, isValidShortcut } from './gnomeAccelerator.ts';
import { GnomeShortcutManager } from './gnomeShortcuts.ts';

test.each([
  ['F8', 'F8'],
  ['f24', 'F24'],
  ['Alt + R', '<Alt>r'],
  ['Control+Shift+Space', '<Control><Shift>space'],
  ['Alt+Backquote', '<Alt>grave'],
  ['Control+Option+K', '<Control>k'],
  ['CommandOrControl+Meta+PrintScreen', '<Control><Super>Print'],
  ['Control+Ctrl+K', '<Control><Control>k'],
  ['Control', false],
  ['Control+Super', false],
  ['F25', false],
  ['GLOBE', false],
  ['RightControl', false],
  ['Control+,', false],
  ['+', false],
])('GNOME knows %s as %s', (hotkey, expected) => {
  const accelerator = convertToGnomeFormat(hotkey);
  // An accelerator that isn't valid shows up as false, so one column holds either the text or the
  // refusal.
  expect(isValidShortcut(accelerator) && accelerator).toBe(expected);
});

test.each([
  ['<Primary><Shift>F8', '<Shift><Control>f8', true],
  ['<Control>a', '<Control><Shift>a', false],
  ['<Control>a', '<Control>b', false],
])('%s and %s are one shortcut: %s', (one, other, expected) => {
  expect(isSameShortcut(one, other)).toBe(expected);
});

test('when the person’s own shortcuts can’t be read, nothing is written', async () => {
  const folder = temporaryFolder();
  const tool = join(folder, 'gsettings');
  // Notes its first argument, then fails for `get` alone: a write would succeed and leave its own
  // line in `calls`.
  writeFileSync(tool, `#!/bin/sh\necho "$1" >> ${folder}/calls\n[ "$1" != get ]\n`);
  chmodSync(tool, 0o755);
  const gnome = new GnomeShortcutManager({ PATH: folder });
  expect(await gnome.registerKeybinding('F8', 'dictation', () => {})).toBe(false);
  expect(await gnome.unregisterKeybinding('dictation')).toBe(false);
  expect(readFileSync(join(folder, 'calls'), 'utf8')).toBe('get\nget\n');
});
