/*
 * Tests pasting on Windows without Windows: small shell scripts stand in for the paste helper, the
 * text monitor and PowerShell, and a fake shell supplies the clipboard. Each test adds the
 * programs it wants found, opens a manager on them, pastes, and compares the outcome with what the
 * clipboard holds afterwards. The last one asks the monitor directly about the Start menu.
 */
import { expect, test } from 'vitest';
import { prepareStandIns } from '../../../test/standIns.ts';
import type { ShellWin32 } from '../../shell/contract.ts';
import { createFakeShell } from '../../shell/fake.ts';
import { ClipboardManager } from '../clipboardManager.ts';
import { isWindowsStartSurfaceForeground } from './windowsTextMonitor.ts';

const programs = prepareStandIns();

/** It reads its line, says what has the focus, and goes on watching. */
const says = (line: string) => `read text; printf '${line}\\r\\n'; exec sleep 60`;

async function openWindows(powerShellLimitMs?: number) {
  const shell = createFakeShell({ win32: {} as ShellWin32 });
  // What the user had copied. Finding `mine` again later means that the clipboard was put back.
  await shell.clipboard.write({ text: 'mine' });
  const world = { env: programs.env, findHelper: programs.find, powerShellLimitMs };
  const manager = new ClipboardManager(shell, world);
  return { ...shell, manager };
}

test.each([
  ['an edit field', says('INITIAL_VALUE'), 'sent-unverified'],
  ['nothing', says('NO_ELEMENT'), 'no-edit-field'],
  ['a picture', says('NO_VALUE'), 'no-edit-field'],
  ['something unheard of', says('CHANGED:x'), 'edit-field-unknown'],
  ['something that ends the monitor', 'printf INITIAL_VALUE', 'edit-field-unknown'],
  ['something that hangs', 'exec sleep 60', 'edit-field-unknown'],
  ['who knows what, without a monitor', undefined, 'edit-field-unknown'],
])('with the focus on %s the clipboard holds what it should', async (_, monitor, reason) => {
  programs.add('windows-fast-paste.exe');
  if (monitor) programs.add('windows-text-monitor.exe', monitor);
  const { manager, clipboard } = await openWindows();
  const inserted = reason === 'sent-unverified';
  const expected = { method: 'sendinput', inserted, fallback: !inserted, verified: false, reason };
  // 500 characters with line breaks: more than the 200 that the monitor is sent, and it must still
  // get them as one line.
  expect(await manager.pasteText('long\r\ntext'.repeat(50))).toMatchObject(expected);
  await manager.leave();
  // Only a paste into a known edit field puts the old content back; otherwise the text stays for
  // pasting by hand.
  expect((await clipboard.readText()) === 'mine').toBe(inserted);
});

test('a second quick paste waits until the clipboard holds again what its user had', async () => {
  programs.add('windows-fast-paste.exe');
  programs.add('windows-text-monitor.exe', says('INITIAL_VALUE'));
  const { manager, clipboard } = await openWindows();
  // If the second read the clipboard too early, it would take `one` for the user's content and put
  // that back.
  await Promise.all([manager.pasteText('one'), manager.pasteText('two')]);
  await manager.leave();
  expect(await clipboard.readText()).toBe('mine');
});

test.each([
  ['fails', 'exit 1'],
  ['hangs', 'exec sleep 60'],
])('where the helper %s, PowerShell presses the keys once', async (_, script) => {
  programs.add('windows-fast-paste.exe', script);
  programs.add('powershell.exe');
  const { manager } = await openWindows();
  expect(await manager.pasteText('text', { restoreClipboard: false })).toMatchObject({ inserted: true });
  // Without restoring there is no probe, so no monitor appears among the calls.
  expect(programs.calls()).toEqual(['windows-fast-paste.exe', 'powershell.exe']);
});

// One row for each way to fail: an exit code, a program that can't be started, and a limit, cut
// here from 5000 to 100 ms. With no paste helper added, PowerShell is the first to be tried.
test.each([
  ['exit 3', 'Windows paste failed with code 3.'],
  [undefined, 'Windows paste failed: spawn powershell.exe ENOENT.'],
  ['exec sleep 60', 'Paste operation timed out.', 100],
])(
  'keys that nothing can press (%s) leave the text to its user',
  async (script, message, limitMs?: number) => {
    if (script) programs.add('powershell.exe', script);
    const { manager, clipboard } = await openWindows(limitMs);
    const rest = 'Text is copied to clipboard - please paste manually with Ctrl+V.';
    await expect(manager.pasteText('text')).rejects.toThrow(`${message} ${rest}`);
    expect(await clipboard.readText()).toBe('text');
  },
);

// An answer counts with either line ending; silence beyond the limit and a missing program both
// count as closed.
test.each([
  ["printf 'START_SURFACE:1\\r\\n'", true],
  ['echo START_SURFACE:0', false],
  ['exec sleep 60', false],
  [undefined, false],
])('the Start menu is open (%s): %s', async (script, isOpen) => {
  if (script) programs.add('windows-text-monitor.exe', script);
  expect(await isWindowsStartSurfaceForeground(programs.find('windows-text-monitor.exe'))).toBe(isOpen);
});
