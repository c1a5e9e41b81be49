// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { stubBridge } from '../../../test/bridge.ts';

const NOTHING = { updateAvailable: false, updateDownloaded: false, isDevelopment: false };

afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  // The store, the count of views and the list of listeners live in the module, so without this
  // reset a test would start with what the one before it left.
  vi.resetModules();
});

/** A page with two views that follow the updates. */
async function open(answers: Record<string, unknown> = {}) {
  const page = stubBridge({ getUpdateStatus: NOTHING, getUpdateInfo: null, ...answers });
  // Imported only here, after the reset, so that both hooks below share one new store.
  const { useUpdater } = await import('./useUpdater.ts');
  const [one, other] = [renderHook(useUpdater), renderHook(useUpdater)];
  // Lets the first reading of status and info settle; arriving later, it could overwrite what a
  // test's event has set.
  await act(async () => {});
  const hear = (event: string, payload?: unknown) =>
    // An event value comes first.
    act(() => (page.listeners[event] as (event: object, payload: unknown) => void)({}, payload));
  return { ...page, hear, updater: () => one.result.current, other: () => other.result.current };
}

test('both views follow a download to its end, and what is here stays', async () => {
  const { hear, updater, other } = await open({ downloadUpdate: { success: true, message: '' } });
  hear('onUpdateAvailable', { version: '1.1.0' });
  await act(() => updater().downloadUpdate());
  hear('onUpdateDownloadProgress', { percent: 40 });
  expect(other()).toMatchObject({ isDownloading: true, downloadProgress: 40, info: { version: '1.1.0' } });
  hear('onUpdateDownloaded', { version: '1.1.0' });
  // The feed has nothing newer now, but the finished download still counts, so `info` must stay at
  // 1.1.0.
  hear('onUpdateNotAvailable', { version: '1.0.0' });
  expect(other()).toMatchObject({
    isDownloading: false,
    downloadProgress: 100,
    info: { version: '1.1.0' },
    status: { updateAvailable: false, updateDownloaded: true },
  });
  // With 1.1.0 here and 1.2.0 announced the versions differ, and the download no longer counts.
  hear('onUpdateAvailable', { version: '1.2.0' });
  expect(updater().status.updateDownloaded).toBe(false);
});

// A refusal comes as an ordinary answer and leaves `error` null, while a failure is kept there;
// both must end `isDownloading`.
test.each([
  [{ success: false, message: 'Update downloads are disabled' }, null],
  [new Error('no space left'), 'no space left'],
])('a download answered with %o is over', async (downloadUpdate, message) => {
  const { updater } = await open({ downloadUpdate });
  await act(() =>
    updater()
      .downloadUpdate()
      .catch(() => {}),
  );
  expect(updater()).toMatchObject({ isDownloading: false });
  expect(updater().error?.message ?? null).toBe(message);
});

test('an installation that restarts nothing says so', async () => {
  const { updater } = await open({
    getUpdateStatus: { ...NOTHING, updateDownloaded: true },
    installUpdate: { success: true, message: '' },
  });
  // Faked only now, since `open` has settled and the timer under test starts within
  // `installUpdate`.
  vi.useFakeTimers();
  await act(() => updater().installUpdate());
  expect(updater().isInstalling).toBe(true);
  act(() => void vi.advanceTimersByTime(10_000));
  expect(updater()).toMatchObject({
    isInstalling: false,
    error: { message: expect.stringContaining('timed out') },
  });
});
