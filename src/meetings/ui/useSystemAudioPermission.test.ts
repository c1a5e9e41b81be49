// @vitest-environment happy-dom
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubBridge } from '../../../test/bridge.ts';
import { DEFAULT_SYSTEM_AUDIO_ACCESS, LOOPBACK_ACCESS } from '../common/systemAudioAccess.ts';

beforeEach(() => vi.resetModules()); // the platform is asked for once
afterEach(cleanup);

/**
 * Two answers that differ in whether the application can ask ahead of time: 'native' can, while
 * 'portal' needs supportsOnboardingGrant as well.
 */
const portal = { ...DEFAULT_SYSTEM_AUDIO_ACCESS, mode: 'portal', status: 'not-determined' };
const native = { ...DEFAULT_SYSTEM_AUDIO_ACCESS, mode: 'native', status: 'unknown' };
const granted = { ...native, granted: true, status: 'granted' };

/**
 * The hook is imported only after the bridge is stubbed. With the modules reset, it then reads the
 * platform given here and not that of an earlier test.
 */
async function open(platform: string, answers: Record<string, unknown>) {
  const bridge = stubBridge({ getPlatform: () => platform, ...answers });
  const { useSystemAudioPermission } = await import('./useSystemAudioPermission.ts');
  const { result } = renderHook(() => useSystemAudioPermission());
  return { ...bridge, result };
}

// Each row gives the answer to the check, the answer to the request and what request() returns. In
// the second and third rows the request would be granted, yet false is expected: the hook mustn't
// ask there and returns what the check said.
test.each([
  ['Windows lets every page hear it', LOOPBACK_ACCESS, undefined, true],
  ['the page itself will ask', portal, granted, false],
  ['nobody can', DEFAULT_SYSTEM_AUDIO_ACCESS, granted, false],
  ['the person allows it', native, granted, true],
  ['they can do so ahead of time', { ...portal, supportsOnboardingGrant: true }, granted, true],
  ['the question fails', native, new Error('gone'), false],
])(
  'when %s, asking for access gives that',
  async (_, checkSystemAudioAccess, requestSystemAudioAccess, answer) => {
    const { result } = await open('linux', { checkSystemAudioAccess, requestSystemAudioAccess });
    // The check has begun but not answered, so the hook shows its defaults with the status
    // 'unknown'.
    expect(result.current).toMatchObject({ status: 'unknown', mode: 'unsupported', granted: false });
    await waitFor(() => expect(result.current.status).toBe(checkSystemAudioAccess.status));
    expect(await act(() => result.current.request())).toBe(answer);
    // After a failed question, too, isChecking must fall back to false.
    expect(result.current).toMatchObject({ granted: answer, isChecking: false });
  },
);

test('who asks for access while it is still being checked gets the same answer', async () => {
  // Kept open by hand, so that the check begun on mounting is still under way when request() is
  // called.
  const checked = Promise.withResolvers<object>();
  const { result } = await open('linux', {
    checkSystemAudioAccess: () => checked.promise,
    requestSystemAudioAccess: granted,
  });
  const request = result.current.request();
  // request() waits for that same check. Only 'native' lets it go on to ask, which gives the true
  // below.
  await act(async () => checked.resolve(native));
  expect(await act(() => request)).toBe(true);
});

test('a Mac is asked again when its person comes back', async () => {
  const { result, answers, calls } = await open('darwin', { checkSystemAudioAccess: native });
  await waitFor(() => expect(result.current.mode).toBe('native'));
  answers.checkSystemAudioAccess = granted;
  window.dispatchEvent(new Event('focus'));
  // The second focus comes while the check of the first is under way and joins it, so the two make
  // one call.
  window.dispatchEvent(new Event('focus'));
  await waitFor(() => expect(result.current.granted).toBe(true));
  // A check that fails leaves the last known access in place, so granted stays true.
  answers.checkSystemAudioAccess = new Error('gone');
  await act(() => result.current.check());
  expect(result.current.granted).toBe(true);
  // One call on mounting, one for both focus events and one for the explicit check.
  expect(calls).toHaveLength(3);
});

// The platform is passed in, so the cached one plays no part. Windows and Linux get a strategy in
// which the page captures; a Mac gets 'unsupported' until the main process has answered.
test('before the main process answers, the platform tells what to expect', async () => {
  const { getFallbackSystemAudioAccess, isRendererSystemAudioStrategy } = await import(
    './systemAudioAccess.ts'
  );
  const strategies = (['win32', 'linux', 'darwin'] as const).map(
    (platform) => getFallbackSystemAudioAccess(platform).strategy,
  );
  expect(strategies).toEqual(['loopback', 'browser-portal', 'unsupported']);
  expect(strategies.map(isRendererSystemAudioStrategy)).toEqual([true, true, false]);
});
