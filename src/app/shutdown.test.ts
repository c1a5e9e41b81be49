/*
 * Follows a request to quit through holdQuit on a fake shell. A single sidecar ends only when the
 * test calls finish, so each test can look at the state while the shutdown still waits, and then
 * let it go on or leave it hanging.
 */
import { expect, test, vi } from 'vitest';
import { SidecarRegistry } from '../base/sidecarRegistry.ts';
import { createFakeShell } from '../shell/fake.ts';
import { holdQuit } from './shutdown.ts';

function running() {
  const shell = createFakeShell();
  const sidecarRegistry = new SidecarRegistry();
  // Does nothing until the sidecar is asked to stop; from then on it resolves that stop's promise.
  let finish = () => {};
  const stop = vi.fn(() => new Promise<void>((done) => (finish = done)));
  sidecarRegistry.register('engine', stop);
  const stopHotkeys = vi.fn();
  // The empty room shows that having nothing to stop is allowed.
  const shutDown = holdQuit(shell, [{}, { stop: stopHotkeys }], sidecarRegistry);
  // Wrapped, so that the variable is read when called. Handed out directly, it would remain the
  // function that does nothing.
  return { shell, shutDown, stop, stopHotkeys, finish: () => finish() };
}

test('the first request to quit waits for what runs beside us, with nothing on the screen', async () => {
  const { shell, stop, stopHotkeys, finish } = running();
  await shell.app.start();
  const window = shell.windows.create({ width: 1, height: 1 });
  // Hiding windows and asking the sidecar to stop happen before the first wait, so the next lines
  // can check them at once.
  shell.app.quit();
  expect(window.isVisible()).toBe(false);
  expect(stopHotkeys).toHaveBeenCalledBefore(stop);
  expect(stop).toHaveBeenCalledOnce();
  expect(shell.app.exitCode).toBeUndefined();
  finish();
  await vi.waitUntil(() => shell.app.exitCode === 0);
  expect(shell.callsTo('app.exit')).toEqual([[0]]);
});

test('a room that fails to stop keeps nobody from quitting', async () => {
  const { shell, stop, stopHotkeys, finish } = running();
  // The error is thrown in the midst of the teardown, and the sidecar must be asked to stop all
  // the same.
  stopHotkeys.mockImplementation(() => {
    throw new Error('no bus');
  });
  shell.app.quit();
  expect(stop).toHaveBeenCalledOnce();
  finish();
  await vi.waitUntil(() => shell.app.exitCode === 0);
});

test('once all has stopped for an installer, its quit passes', async () => {
  const { shell, shutDown, stop, finish } = running();
  // Called directly, the shutdown ends the sidecars but doesn't exit; that is left to the caller.
  const stopped = shutDown();
  finish();
  await stopped;
  expect(shell.app.exitCode).toBeUndefined();
  // The shutdown has already begun, so this request isn't cancelled and the sidecar isn't stopped
  // twice.
  shell.app.quit();
  expect(shell.app.exitCode).toBe(0);
  expect(stop).toHaveBeenCalledOnce();
});

test('a second one ends at once', () => {
  const { shell, stop } = running();
  shell.app.quit();
  // Finish isn't called here: the sidecar still hangs, and the second request gets through
  // regardless.
  shell.app.quit();
  expect(shell.app.exitCode).toBe(0);
  expect(stop).toHaveBeenCalledOnce();
});

test('a quit before anything was made ends at once', async () => {
  const shell = createFakeShell();
  holdQuit(shell, [], new SidecarRegistry());
  shell.app.quit();
  // Even with nothing to stop, the first request is cancelled and the exit follows after a wait,
  // so it can't be checked right away.
  await vi.waitUntil(() => shell.app.exitCode === 0);
});
