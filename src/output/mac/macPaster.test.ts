import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { prepareStandIns } from '../../../test/standIns.ts';
import type { ShellMac } from '../../shell/contract.ts';
import { createFakeShell } from '../../shell/fake.ts';
import { ClipboardManager } from '../clipboardManager.ts';
import type { PasteVerification } from '../common/outputChannels.ts';

const programs = prepareStandIns();

async function openMac({ isTrusted = true } = {}) {
  const mac = { isAccessibilityTrusted: () => isTrusted } as unknown as ShellMac;
  const shell = createFakeShell({ mac });
  await shell.clipboard.write({ text: 'mine' });
  const manager = new ClipboardManager(shell, { env: programs.env, findHelper: programs.find });
  return { ...shell, manager };
}

/**
 * Gives the same answer at every look. With false the polling therefore goes on until its window
 * is over, since it stops early only for an inserted text.
 */
const answer = (inserted: boolean, reason: string) => async (): Promise<PasteVerification> => ({
  inserted,
  reason,
  retryable: false,
});
const arrived = answer(true, 'verified');

test('the clipboard comes back once the text was seen in its field, and the next paste waits for that', async () => {
  programs.add('macos-fast-paste');
  const { manager, clipboard, callsTo } = await openMac();
  // Both are started before either has ended, so the order of the writes below shows whether the
  // second really waited.
  const pastes = ['one', 'two'].map((text) => manager.pasteText(text, { verifyPaste: arrived }));
  expect(await pastes[0]).toMatchObject({ method: 'cgevent', inserted: true, verified: true });
  // The outcome is there before the old content is put back, so the pasted text can still be read
  // here.
  expect(await clipboard.readText()).toBe('one');
  await Promise.all(pastes);
  await expect.poll(() => clipboard.readText()).toBe('mine');
  const written = callsTo('clipboard.write').map(([content]) => (content as { text: string }).text);
  // The 'mine' between the two texts is the point: had the second paste begun earlier, it would
  // have taken 'one' for the old content and restored that at the end.
  expect(written).toEqual(['mine', 'one', 'mine', 'two', 'mine']);
});

// In the last row the verifier is never asked: without a restore the paste ends after the keys,
// counted as inserted but not verified.
test.each([
  ['was not seen in its field', { verifyPaste: answer(false, 'unchanged') }, 'unchanged', false],
  ['cannot be looked for', {}, 'verification-unavailable', false],
  ['shall stay there', { restoreClipboard: false, verifyPaste: arrived }, 'sent-unverified', true],
])('a text that %s stays on the clipboard', async (_, options, reason, inserted) => {
  programs.add('macos-fast-paste');
  const { manager, clipboard } = await openMac();
  const outcome = await manager.pasteText('text', options);
  expect(outcome).toMatchObject({ inserted, verified: false, fallback: !inserted, reason });
  // Longer than the 450 ms restore delay, so a restore that should not happen would show.
  await pause(500);
  expect(await clipboard.readText()).toBe('text');
});

test('what somebody copies right after a paste is kept', async () => {
  programs.add('macos-fast-paste');
  const { manager, clipboard } = await openMac();
  await manager.pasteText('text', { verifyPaste: arrived });
  // Falls into the delay between the outcome and the restore.
  await clipboard.write({ text: 'copied meanwhile' });
  await manager.leave();
  expect(await clipboard.readText()).toBe('copied meanwhile');
});

test('after the first failure of the helper AppleScript presses the keys', async () => {
  programs.add('macos-fast-paste', 'exit 2');
  programs.add('osascript');
  const { manager } = await openMac();
  const methods = [await manager.pasteText('a'), await manager.pasteText('b')].map(({ method }) => method);
  // The first paste still reports 'cgevent', because the method is settled before the keys are
  // pressed, although osascript finished the work.
  expect(methods).toEqual(['cgevent', 'applescript']);
  // One paste calls the helper and then osascript within the same try; the next goes straight to
  // osascript.
  expect(programs.calls()).toEqual(['macos-fast-paste', 'osascript', 'osascript']);
});

// An osascript that exits with 1 is reported by its code. Without the program the start itself
// fails, so no call is recorded.
test.each([
  ['exit 1', 'Paste failed (code 1).', 2],
  [undefined, 'Paste command failed: spawn osascript ENOENT.', 0],
])('keys that cannot be pressed (%s) are tried twice, and the text waits', async (script, message, times) => {
  if (script) programs.add('osascript', script);
  const { manager, clipboard } = await openMac();
  const rest = 'Text is copied to clipboard - please paste manually with Cmd+V.';
  await expect(manager.pasteText('text')).rejects.toThrow(`${message} ${rest}`);
  expect(programs.calls()).toHaveLength(times);
  expect(await clipboard.readText()).toBe('text');
});

test('a helper that hangs is given up, and works again at the next try', async () => {
  // The first call finds no marker file, creates it and sleeps past the 3000 ms limit; the second
  // finds it and exits with 0. With exec the sleep replaces the shell, so killing the process ends
  // the sleep too.
  const once = '[ -e "$0.tried" ] || { : > "$0.tried"; exec sleep 60; }';
  programs.add('macos-fast-paste', once);
  const { manager } = await openMac();
  expect(await manager.pasteText('text', { verifyPaste: arrived })).toMatchObject({ verified: true });
  // A time-out keeps the helper, so the second try goes to it again and never to osascript.
  expect(programs.calls()).toEqual(['macos-fast-paste', 'macos-fast-paste']);
});

test('without the permission no key is pressed; the text waits and a notice says so', async () => {
  programs.add('macos-fast-paste');
  const { manager, clipboard, notifications } = await openMac({ isTrusted: false });
  const outcome = await manager.pasteText('text', { allowClipboardFallback: true });
  expect(outcome).toMatchObject({ fallback: true, reason: 'accessibility-permission-denied' });
  await expect(manager.pasteText('text')).rejects.toThrow('Accessibility permissions required');
  // The text was written before the permission was checked, so it waits there in both cases.
  expect([await clipboard.readText(), notifications.length]).toEqual(['text', 1]);
  expect(programs.calls()).not.toContain('macos-fast-paste');
});
