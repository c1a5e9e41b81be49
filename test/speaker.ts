import { expect } from 'vitest';
import type { Desktop } from './desktop/desktop.ts';
import type { Editor } from './desktop/editor.ts';
import { lettersWrong, type recordings, watchCapsule, watchListening } from './vorlen.ts';

export type Recording = (typeof recordings)[number];

/** Somebody who dictates into an editor. Their desktop must not show a capsule yet. */
export function createSpeaker(desktop: Desktop, editor: Editor) {
  const isCapsuleVisible = watchCapsule(desktop);
  const isListening = watchListening(desktop);
  return {
    isCapsuleVisible,
    isListening,

    /** Holds the key and speaks when the capsule listens. */
    async speak({ file }: Recording): Promise<void> {
      await expect.poll(isListening, { interval: 5 }).toBe(false);
      await desktop.keys.down('F8');
      await expect.poll(isListening, { interval: 5 }).toBe(true);
      await desktop.playIntoMicrophone(file);
    },

    async dictate(recording: Recording): Promise<void> {
      await this.speak(recording);
      await desktop.keys.up('F8');
    },

    /** What comes into the editor while something is done, as soon as it isn't nothing. */
    async newText(action: () => Promise<void>): Promise<string> {
      const before = await editor.text();
      await action();
      await expect.poll(editor.text, { interval: 5 }).not.toBe(before);
      return (await editor.text()).slice(before.length);
    },
  };
}

/**
 * The small model spells by ear: where a sound meets the border of its frames, a letter or a blank may differ. What
 * parts the text from the one before is no fault.
 */
export function expectSpoken(text: string, recording: Recording): void {
  const wrong = lettersWrong(text.trimStart(), recording.text) / recording.text.length;
  expect(wrong, `heard "${text}" for "${recording.text}"`).toBeLessThan(0.1);
}
