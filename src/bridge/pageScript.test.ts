/*
 * Runs the generated page script in a separate JavaScript context and watches both ends of it.
 * Calls on the bridge end up in `sent` by way of a fake port, and events emitted here travel
 * through that port to the callbacks. `openPage` builds a new pair for each test, so nothing
 * carries over.
 */
import { EventEmitter } from 'node:events';
import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import type { PagePort } from '../shell/contract.ts';
import { event, eventFirst, notice, type PageSide, request, signal } from './channels.ts';
import { pageScript } from './pageScript.ts';

const rows = {
  getNotes: request<(kind?: string, limit?: number) => string[]>('db-get-notes', 2),
  notifyMode: notice<(mode: string) => void>('mode-changed', 1),
  onToggle: signal('toggle'),
  onNoteAdded: event<string>('note-added'),
  onUpdate: eventFirst<string>('update'),
};

/** A page as the desktop makes it: the script is all it gets, in a world of its own. */
function openPage() {
  const sent: unknown[][] = [];
  const events = new EventEmitter();
  const port: PagePort = {
    // Written down as channel and arguments in one flat row, so a dropped or added argument shows.
    request: async (channel, args) => sent.push(['request', channel, ...args]),
    notice: (channel, args) => sent.push(['notice', channel, ...args]),
    listen(channel, listener) {
      events.on(channel, listener);
      return () => events.off(channel, listener);
    },
  };
  // The empty bridge is there for the type; the script below deletes it before it makes the real
  // one. The port goes afterwards, so the page keeps nothing but the bridge.
  const page = { port, bridge: {} as PageSide<typeof rows> & { getPlatform(): string } };
  runInNewContext(
    `delete globalThis.bridge; (${pageScript(rows, 'win32')})(port); delete globalThis.port`,
    page,
  );
  return { bridge: page.bridge, page, sent, events };
}

test('a page has its members and nothing else, and can change none', () => {
  const { bridge, page } = openPage();
  expect(Object.keys(bridge).sort()).toEqual(['getPlatform', ...Object.keys(rows)].sort());
  expect(bridge.getPlatform()).toBe('win32');
  // Strict mode is needed: without it, a write to a read-only property is ignored silently instead
  // of throwing.
  expect(() => runInNewContext('"use strict"; bridge.getNotes = 1', page)).toThrow();
  expect(() => runInNewContext('"use strict"; bridge = {}', page)).toThrow();
});

test('a member sends its own arguments and drops the rest', () => {
  const { bridge, sent } = openPage();
  // The cast lets surplus arguments past the compiler.
  const careless = bridge as unknown as Record<string, (...args: unknown[]) => unknown>;
  careless.getNotes?.('personal', 10, 'surplus');
  // Left-out arguments are not filled up here; the router does that on its side.
  careless.getNotes?.();
  careless.notifyMode?.('tap', 'surplus');
  expect(sent).toEqual([
    ['request', 'db-get-notes', 'personal', 10],
    ['request', 'db-get-notes'],
    ['notice', 'mode-changed', 'tap'],
  ]);
});

test('a callback gets its own form, until exactly its own remover is called', () => {
  const { bridge, events } = openPage();
  const heard: unknown[][] = [];
  const hear = (...args: unknown[]) => void heard.push(args);
  bridge.onToggle(hear);
  bridge.onUpdate(hear);
  const removeFirst = bridge.onNoteAdded(hear);
  // The same function a second time, so one `note-added` is heard twice.
  bridge.onNoteAdded(hear);

  events.emit('toggle', 'payload');
  events.emit('update', 'payload', 'more');
  events.emit('note-added', 'payload', 'more');
  // A signal drops whatever was sent and a payload event passes on just the first value. The
  // event-first form puts a value of its own before what arrived.
  expect(heard).toEqual([[], [expect.anything(), 'payload', 'more'], ['payload'], ['payload']]);

  removeFirst();
  // Calling it twice must not take away the second registration of the same function, so `again`
  // is heard exactly once.
  removeFirst();
  events.emit('note-added', 'again');
  expect(heard.slice(4)).toEqual([['again']]);
});

test('what is no callback listens to nothing', () => {
  const { bridge, events } = openPage();
  // A remover comes back even here, so callers can call it without a check.
  (bridge.onNoteAdded as (callback?: unknown) => () => void)('text')();
  expect(events.eventNames()).toEqual([]);
});
