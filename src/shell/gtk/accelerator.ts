import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { resourcesFolder } from '../../base/folders.ts';

/**
 * X11's names of all keys that a shortcut may have, by ours. The key listener reads the same table, so that it hears
 * whatever can be held here.
 */
const keyNames = new Map(
  readFileSync(join(resourcesFolder, 'keys.txt'), 'utf8')
    .split('\n')
    .map((line) => line.split(' ') as [name: string, x11Name: string]),
);

const modifierNames = ['Alt', 'Control', 'Shift', 'Super'];

/**
 * The one way to write an accelerator for the desktop host: `Control+Shift+k` for "shift + CmdOrCtrl + K". Two
 * modifiers are one without a key, a single modifier is none, and undefined is the answer.
 */
export function hostAccelerator(accelerator: string): string | undefined {
  const parts = accelerator.split('+').map((part) => keyNames.get(part.replaceAll(' ', '').toLowerCase()));
  const modifiers = modifierNames.filter((name) => parts.includes(name));
  const keys = parts.filter((name) => !name || !modifierNames.includes(name));
  const isWhole = keys.length === 1 || (keys.length === 0 && modifiers.length > 1);
  if (!isWhole || keys.includes(undefined)) return undefined;
  return [...modifiers, ...keys].join('+');
}
