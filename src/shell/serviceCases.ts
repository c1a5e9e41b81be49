/*
 * Defines one set of tests for clipboard, shortcuts, dialogs and secrets, run against whatever
 * shell the caller's function opens. One stage with a keyring is opened before them and shared, so
 * shortcuts are let go within the test that took them. The stage also plays the person, pressing
 * keys and answering dialogs. Only the last test opens a second stage, without a keyring, and
 * closes it itself.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { Shell } from './contract.ts';

/** A desktop, real or not, and a person at it. Another program holds Alt+Tab. */
export interface ServiceStage {
  shell: Shell;
  press(accelerator: string): unknown;
  /** Called before the dialog opens: Enter takes its default, Escape closes it. */
  answerDialog(title: string, key: 'Return' | 'Escape'): unknown;
  close(): unknown;
}

/** What the services of every shell do alike. */
export function serviceCases(open: (desktop: { hasKeyring: boolean }) => Promise<ServiceStage>): void {
  let stage: ServiceStage;
  let shell: Shell;
  beforeAll(async () => {
    stage = await open({ hasKeyring: true });
    shell = stage.shell;
  });
  // If opening failed there is no stage, and this must not add an error of its own.
  afterAll(() => stage?.close());

  describe('clipboard', () => {
    test('what was written is read back, in each selection its own', async () => {
      const { clipboard } = shell;
      // The Cyrillic word takes two bytes a letter, so the HTML has 18 characters but 29 bytes; a
      // format cut by its count of characters would not compare equal.
      const content = {
        text: 'dictated',
        formats: { 'text/html': new TextEncoder().encode('<b>приветствие</b>') },
      };
      await clipboard.write(content);
      await clipboard.write({ text: 'marked' }, 'primary');
      expect(await clipboard.readText()).toBe('dictated');
      expect(await clipboard.readText('primary')).toBe('marked');
      expect(await clipboard.readAll()).toEqual(content);
    });

    test('nothing is nothing', async () => {
      const { clipboard } = shell;
      // Written first, so that a shell which ignores the empty write is found out.
      await clipboard.write({ text: 'something' });
      await clipboard.write({});
      expect(await clipboard.readText()).toBe('');
    });
  });

  describe('shortcuts', () => {
    // Case and spaces do not matter, and two modifiers will do where one alone will not. Alt+Tab
    // is a proper name that fails only because another program holds it.
    test.each([
      ['F8', true],
      ['CmdOrCtrl + shift+K', true],
      ['Control+Super', true],
      ['Control+Plus', true],
      ['Control+Ü', false],
      ['Control', false],
      ['Nonsense', false],
      ['Alt+Tab', false],
    ])('%s can be held: %s', async (accelerator, canBeHeld) => {
      expect(await shell.shortcuts.register(accelerator, () => {})).toBe(canBeHeld);
      // After a refusal nothing may stay registered, though the shell may have noted the callback
      // before it knew.
      expect(shell.shortcuts.isRegistered(accelerator)).toBe(canBeHeld);
      shell.shortcuts.unregister(accelerator);
      expect(shell.shortcuts.isRegistered(accelerator)).toBe(false);
    });

    test('a key calls the last who took it, under any of its names, until it is let go', async () => {
      const { shortcuts } = shell;
      const seen: string[] = [];
      await shortcuts.register('Escape', () => seen.push('first'));
      // Another name of the same key, so this callback replaces the first.
      await shortcuts.register('Esc', () => seen.push('second'));
      await shortcuts.register('F9', () => seen.push('F9'));
      await stage.press('Escape');
      await expect.poll(() => seen).toEqual(['second']);
      shortcuts.unregister('escape');
      // Letting go a second time must do no harm.
      shortcuts.unregister('escape');
      await stage.press('Escape');
      // Pressed after Escape as a mark: when F9 is seen, a call from the released Escape would
      // already stand before it.
      await stage.press('F9');
      await expect.poll(() => seen).toEqual(['second', 'F9']);
      shortcuts.unregisterAll();
      expect(shortcuts.isRegistered('F9')).toBe(false);
    });
  });

  describe('dialogs', () => {
    const box = { title: 'Update', message: 'Install it now?', buttons: ['Later', 'Install', 'Never'] };

    // Answers are indexes into the buttons: Enter gives the default, 1, and Escape the cancel
    // button, 0. Where no cancel button is named, Escape gives the last button, here 2.
    test.each([
      ['Return', { defaultButton: 1 }, 1],
      ['Escape', { defaultButton: 1, cancelButton: 0 }, 0],
      ['Escape', {}, 2],
    ] as const)('%s in a box with %o answers %i', async (key, buttons, answer) => {
      stage.answerDialog(box.title, key);
      expect(await shell.dialogs.showMessage({ ...box, ...buttons })).toBe(answer);
      stage.answerDialog(box.title, key);
      // Returns the number itself, not a promise, so the key press has to be arranged before the
      // call.
      expect(shell.dialogs.showMessageAndWait({ ...box, ...buttons })).toBe(answer);
    });

    test('one for files that is closed names none', async () => {
      stage.answerDialog('Open', 'Escape');
      // Several files come as a list, so none is an empty one; the single choices below give
      // undefined instead.
      expect(await shell.dialogs.openFiles({ title: 'Open' })).toEqual([]);
      stage.answerDialog('Folder', 'Escape');
      expect(await shell.dialogs.openFolder({ title: 'Folder' })).toBeUndefined();
      stage.answerDialog('Save', 'Escape');
      expect(await shell.dialogs.saveFile({ title: 'Save', suggestedName: 'notes.md' })).toBeUndefined();
    });
  });

  describe('secrets', () => {
    test('the keyring keeps them, and the key of what is encrypted', async () => {
      const { secrets } = shell;
      // A secret that was never written is undefined and no error, unlike any reading without a
      // keyring, which rejects.
      expect(await secrets.readSecret('token')).toBeUndefined();
      await secrets.writeSecret('token', 'geheimnis');
      expect(await secrets.readSecret('token')).toBe('geheimnis');

      expect(await secrets.canEncrypt()).toBe(true);
      const hidden = await secrets.encrypt('geheimnis');
      expect(Buffer.from(hidden).includes('geheimnis')).toBe(false);
      expect(await secrets.decrypt(hidden)).toBe('geheimnis');
    });

    test('without a keyring there is no encryption, and asking for a secret fails', async () => {
      const poor = await open({ hasKeyring: false });
      const { secrets } = poor.shell;
      // The question itself must be answered with false; only the attempts below reject.
      expect(await secrets.canEncrypt()).toBe(false);
      await expect(secrets.encrypt('text')).rejects.toThrow();
      await expect(secrets.readSecret('token')).rejects.toThrow();
      await poor.close();
    });
  });
}
