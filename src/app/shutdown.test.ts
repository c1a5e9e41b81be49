import { expect, test, vi } from 'vitest';
import { SidecarRegistry } from '../base/sidecarRegistry.ts';
import { createFakeShell } from '../shell/fake.ts';
import type { Managers } from './boot.ts';
import { holdQuit } from './shutdown.ts';

function running() {
  const shell = createFakeShell();
  const sidecarRegistry = new SidecarRegistry();
  let finish = () => {};
  const stop = vi.fn(() => new Promise<void>((done) => (finish = done)));
  sidecarRegistry.register('engine', stop);
  holdQuit(shell, () => ({ sidecarRegistry }) as Managers);
  return { shell, stop, finish: () => finish() };
}

test('the first request to quit waits for what runs beside us', async () => {
  const { shell, stop, finish } = running();
  shell.app.quit();
  expect(shell.callsTo('shortcuts.unregisterAll')).toHaveLength(1);
  expect(stop).toHaveBeenCalledOnce();
  expect(shell.app.exitCode).toBeUndefined();
  finish();
  await vi.waitUntil(() => shell.app.exitCode === 0);
  expect(shell.callsTo('app.exit')).toEqual([[0]]);
});

test('a second one ends at once', () => {
  const { shell, stop } = running();
  shell.app.quit();
  shell.app.quit();
  expect(shell.app.exitCode).toBe(0);
  expect(stop).toHaveBeenCalledOnce();
});

test('a quit before anything was made ends at once', async () => {
  const shell = createFakeShell();
  holdQuit(shell, () => undefined);
  shell.app.quit();
  await vi.waitUntil(() => shell.app.exitCode === 0);
});
