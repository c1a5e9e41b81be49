import { vi } from 'vitest';
import type { Table } from '../src/bridge/channels.ts';

const modules = import.meta.glob<Record<string, Table>>('../src/*/common/*Channels.ts', { eager: true });

/** What all rooms let pages ask, for a test that answers real pages itself. */
export const bridgeTable: Table = Object.assign(
  {},
  ...Object.values(modules)
    .flatMap(Object.entries)
    .map(([name, table]) => (name.endsWith('Channels') ? table : {})),
);

/** Every page asks for it when it opens. */
const usual: Record<string, unknown> = { takeUnfinishedRecordings: [] };

/**
 * The bridge of a page under test, which has every member. An answer may be a value, an error to fail with, or the
 * member itself; what has none answers nothing.
 */
export function stubBridge(answers: Record<string, unknown> = {}) {
  const calls: [member: string, ...args: unknown[]][] = [];
  const listeners: Record<string, (payload?: unknown) => void> = {};
  const get = (_: object, member: string) => {
    const answer = answers[member] ?? usual[member];
    if (typeof answer === 'function') return answer;
    if (member.startsWith('on')) {
      return (listener: (payload?: unknown) => void) => {
        listeners[member] = listener;
        return () => delete listeners[member];
      };
    }
    return async (...args: unknown[]) => {
      calls.push([member, ...args]);
      if (answer instanceof Error) throw answer;
      return answer;
    };
  };
  vi.stubGlobal('bridge', new Proxy({}, { get }));
  return { answers, calls, listeners };
}
