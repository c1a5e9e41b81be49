/*
 * Drives the router through a fake shell, with requests and notices coming from a window as a page
 * would send them. `open` sets up one router, one hidden window and a list of what reached the
 * handlers. The tests compare that list, the calls the shell recorded and the warnings in the log.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { debugLogger } from '../base/debugLogger.ts';
import { createFakeShell } from '../shell/fake.ts';
import { event, notice, request } from './channels.ts';
import { IPCHandlers } from './ipcHandlers.ts';

const table = {
  saveNote: request<(title: string, folder?: number) => string>('save-note', 2),
  tellMode: notice<(mode: string) => void>('mode-changed', 1),
  onNoteAdded: event<string>('note-added'),
};

async function open() {
  const shell = createFakeShell();
  const handled: unknown[][] = [];
  const router = new IPCHandlers(shell);
  router.register(table, {
    saveNote(...args) {
      handled.push(args);
      // The handler broadcasts while it answers, so a single `save-note` also exercises the way
      // out to the windows.
      router.broadcastToWindows(table.onNoteAdded, args[0]);
      return `saved ${args[0]}`;
    },
    tellMode: (...args) => void handled.push(args),
  });
  const window = shell.windows.create({ width: 100, height: 100, show: false });
  // Loaded after `register`, because a page gets the script that was set when it loads; loading
  // also gives it the address the router checks.
  await window.page.load({ panel: 'true' });
  return { shell, window, handled };
}

afterEach(() => void vi.restoreAllMocks());

test('a handler gets the declared arguments and then the sender', async () => {
  const { shell, window, handled } = await open();
  const sender = { window, address: window.page.address };
  expect(await shell.ask(window, 'save-note', 'Milk')).toBe('saved Milk');
  await shell.ask(window, 'save-note', 'Milk', 3, 'surplus');
  shell.tell(window, 'mode-changed');
  // `save-note` declares 2 arguments: a left-out folder arrives as undefined and `surplus` is cut,
  // so the sender is third both times. The notice sent without its argument still has the sender
  // second.
  expect(handled).toEqual([
    ['Milk', undefined, sender],
    ['Milk', 3, sender],
    [undefined, sender],
  ]);
});

test('an event reaches hidden windows, too, and none that is gone', async () => {
  const { shell, window } = await open();
  const other = shell.windows.create({ width: 100, height: 100, show: false });
  // Destroyed at once, so it must not appear among the receivers.
  shell.windows.create({ width: 100, height: 100 }).destroy();
  await shell.ask(window, 'save-note', 'Milk');
  expect(shell.calls.filter((call) => call.name === 'page.send')).toEqual(
    [window, other].map(({ id }) => ({ name: 'page.send', args: ['note-added', 'Milk'], window: id })),
  );
});

test.each([
  ['a page that is not ours', 'https://example.com/', 'request', 'save-note'],
  ['a notice of such a page', 'https://example.com/', 'notice', 'mode-changed'],
  ['a page without an address', '', 'request', 'save-note'],
  ['a channel that nobody serves', undefined, 'request', 'run-anything'],
  ['a request sent as a notice', undefined, 'notice', 'save-note'],
])('%s gets nothing, and the log says who asked for what', async (_case, address, kind, channel) => {
  const { shell, window, handled } = await open();
  const warn = vi.spyOn(debugLogger, 'warn').mockReturnValue();
  // Rows with undefined keep the application's own address and fail at the channel instead:
  // `run-anything` has no entry, and `save-note` is entered as a request, not a notice.
  if (address !== undefined) window.page.address = address;
  // A refused request rejects, so the page learns of it; a refused notice has nobody to tell and
  // shows up just in the log.
  if (kind === 'request') await expect(shell.ask(window, channel, 'x')).rejects.toThrow('Blocked IPC call');
  else shell.tell(window, channel, 'x');
  expect(handled).toEqual([]);
  expect(warn.mock.calls).toEqual([
    [expect.stringContaining('Blocked IPC call'), { channel, senderUrl: window.page.address }, 'security'],
  ]);
});
