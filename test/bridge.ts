import type { Table } from '../src/bridge/channels.ts';

const modules = import.meta.glob<Record<string, Table>>('../src/*/common/*Channels.ts', { eager: true });

/** What all rooms let pages ask, for a test that answers real pages itself. */
export const bridgeTable: Table = Object.assign({}, ...Object.values(modules).flatMap(Object.values));
