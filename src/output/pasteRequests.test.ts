/*
 * Follows a paste request as it runs on a Mac, without needing one: a script answers in place of
 * osascript, and a file plays the text field. openMac joins them to a fake shell with a panel, a
 * real ClipboardManager and a real MacPasteTarget. A test that wants a target must capture it
 * before it focuses the panel.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { prepareStandIns } from '../../test/standIns.ts';
import type { Sender, ShellMac } from '../shell/contract.ts';
import { createFakeShell } from '../shell/fake.ts';
import { ClipboardManager } from './clipboardManager.ts';
import { MacPasteTarget } from './mac/macPasteTarget.ts';
import { pasteRequests } from './pasteRequests.ts';

const programs = prepareStandIns();

/** A Mac with one text field, whose application can be brought to the front if it still runs. */
function openMac({ isRunning = true } = {}) {
  const field = join(programs.env.PATH.split(':')[0] as string, 'field');
  // The programs are shared by all tests, so each Mac starts by resetting the field and the
  // script.
  writeFileSync(field, 'Hello');
  // The script tells the questions apart by words in their arguments. The paste key appends a
  // fixed text, whatever the clipboard holds: "Hello" becomes "Hello world".
  programs.add(
    'osascript',
    `case "$*" in
      *frontmostApplication*) echo 4711;;
      *activateWithOptions*) echo ${isRunning ? 'ok' : 'not_found'};;
      *"key code 9"*) printf ' world' >> ${field};;
      *AXFocusedUIElement*) cat ${field}; echo;;
    esac`,
  );
  const mac = { isAccessibilityTrusted: () => true } as unknown as ShellMac;
  const shell = createFakeShell({ mac });
  const panel = shell.windows.create({ width: 100, height: 100 });
  const manager = new ClipboardManager(shell, { env: programs.env, findHelper: programs.find });
  const target = new MacPasteTarget(programs.env);
  const { pasteText } = pasteRequests(manager, { window: panel }, target);
  const paste = () => pasteText(' world', {}, {} as Sender);
  return { ...shell, panel, target, paste, read: () => readFileSync(field, 'utf8') };
}

test('on macOS a text goes to the application that was in front at the press, and is seen there', async () => {
  const { target, paste, read, panel, callsTo } = openMac();
  await target.captureTargetPid();
  panel.focus();
  expect(await paste()).toMatchObject({ inserted: true, verified: true, reason: 'verified' });
  expect(read()).toBe('Hello world');
  // The application was brought to the front itself, so the panel needn't step aside.
  expect(callsTo('window.hide')).toEqual([]);
});

test('where that application is gone, the panel gives the focus to the next one', async () => {
  const { target, paste, panel, callsTo } = openMac({ isRunning: false });
  await target.captureTargetPid();
  panel.focus();
  await paste();
  expect(callsTo('window.hide')).toHaveLength(1);
  // It was hidden only for a moment and is back, without the focus.
  expect([panel.isVisible(), panel.isFocused()]).toEqual([true, false]);
});

test('without a target nobody can tell whether the text arrived', async () => {
  // Nothing was captured, so there is no process whose field could be compared.
  expect(await openMac().paste()).toMatchObject({ fallback: true, reason: 'verification-unavailable' });
});
