// @vitest-environment happy-dom
import { act, renderHook, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { stubBridge } from '../../../test/bridge.ts';
import {
  type CorvenaSidecarStatus,
  isCorvenaModelReady,
  shouldShowCorvenaModelPreparation,
} from '../common/corvenaSidecarStatus.ts';
import { useCorvenaSidecarStatus } from './useCorvenaSidecarStatus.ts';

/**
 * The overrides in `more` are spread last, so they win over the defaults: status('unavailable', {
 * available: false }) has available false.
 */
const status = (healthStatus: CorvenaSidecarStatus['healthStatus'], more = {}): CorvenaSidecarStatus => ({
  available: true,
  running: false,
  port: null,
  apiBaseUrl: null,
  healthStatus,
  ...more,
});

afterEach(() => vi.unstubAllGlobals());

test('follows the engine, and keeps its last state when a restart fails', async () => {
  const restartCorvenaSidecar = vi.fn(async () => status('ok'));
  const { listeners } = stubBridge({ getCorvenaSidecarStatus: status('stopped'), restartCorvenaSidecar });
  const { result, unmount } = renderHook(useCorvenaSidecarStatus);
  expect(result.current.status).toBeNull();
  await waitFor(() => expect(result.current.status?.healthStatus).toBe('stopped'));

  let restart: Promise<unknown> = Promise.resolve();
  // restart sets its flag before its first await. The callback hands back no promise, so act ends
  // while the restart is still pending and the next line can see isRestarting true.
  act(() => {
    restart = result.current.restart();
  });
  expect(result.current.isRestarting).toBe(true);
  // A status pushed during a restart goes straight to the state and leaves isRestarting alone.
  act(() => listeners.onCorvenaSidecarStatus?.(status('loading')));
  expect(result.current.status?.healthStatus).toBe('loading');
  await act(async () => expect(await restart).toEqual(status('ok')));
  expect(result.current).toMatchObject({ isRestarting: false, status: status('ok') });

  // The hook catches the rejection, returns null and sets no status, so the 'ok' of the first
  // restart must still stand.
  restartCorvenaSidecar.mockRejectedValueOnce(new Error('no answer'));
  await act(async () => expect(await result.current.restart()).toBeNull());
  expect(result.current).toMatchObject({ isRestarting: false, status: status('ok') });

  // Unmounting runs the effect's cleanup, which is the function that the subscription returned; a
  // listener left behind would show up here.
  unmount();
  expect(listeners).toEqual({});
});

test('works in a page without a bridge', async () => {
  const { result } = renderHook(useCorvenaSidecarStatus);
  await act(async () => expect(await result.current.refresh()).toBeNull());
});

// The model stage outweighs the health: 'loading' with stage 'ready' counts as ready. Without a
// stage 'ok' is enough, and neither null nor an unavailable engine shows the preparation.
test.each([
  [null, false, false],
  [status('error', { modelStage: 'error' }), false, true],
  [status('loading', { modelStage: 'ready' }), true, false],
  [status('ok'), true, false],
  [status('unavailable', { available: false }), false, false],
])('%j: ready %s, preparation shown %s', (record, ready, shown) => {
  expect([isCorvenaModelReady(record), shouldShowCorvenaModelPreparation(record)]).toEqual([ready, shown]);
});
