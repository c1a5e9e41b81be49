// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubBridge } from '../../../../test/bridge.ts';
import { i18n } from '../i18n.ts';
import { PermissionsSection } from './PermissionsSection.tsx';
import { areRequiredPermissionsMet, describeMicError } from './permissions.ts';
import { usePermissions } from './usePermissions.ts';

// Grants live in the local storage, so one left by a test would let the next start as allowed.
beforeEach(() => localStorage.clear());
// Unmounting comes first, so that the effects clean up against the same clock and globals they
// started with.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

// On macOS only true counts, so null, an unknown answer, fails there. Elsewhere accessibility is
// not looked at, but the microphone is needed everywhere.
test.each([
  [true, 'darwin', null, false],
  [true, 'darwin', true, true],
  [true, 'browser', false, true],
  [false, 'linux', true, false],
])(
  'microphone %s, on %s, accessibility %s: dictation can work: %s',
  (microphone, platform, paste, expected) =>
    expect(areRequiredPermissionsMet(microphone, platform, paste)).toBe(expected),
);

// The name is judged before the message: "not available" would also match the pattern for
// noActiveInput, yet NotFoundError wins. "No audio input" has no name and so reaches the pattern,
// which ignores case.
test.each([
  [null, 'accessFailed'],
  [{ name: 'NotFoundError', message: 'not available' }, 'noMicrophones'],
  [{ name: 'OverconstrainedError', message: 'Invalid constraint' }, 'noMicrophones'],
  [{ name: 'SecurityError' }, 'permissionDenied'],
  [{ name: 'AbortError' }, 'couldNotStart'],
  [{ message: 'No audio input' }, 'noActiveInput'],
  [{}, 'unknown'],
])('the failure %o is explained as %s', (error, key) => {
  // Only the text before the first placeholder is compared, since the rest depends on the path or
  // message filled in. The cast merely gives the assembled key a type that t accepts.
  const [beginning] = i18n.t(`hooks.permissions.micErrors.${key}` as 'hotkeyInput.ariaLabel').split('{{');
  expect(describeMicError(error, i18n.t)).toContain(beginning);
});

/**
 * Replaces the whole navigator. The user agent is needed too, because describing a failure reads
 * it to choose the settings paths.
 */
function plugIn(getUserMedia: () => Promise<unknown>) {
  vi.stubGlobal('navigator', { userAgent: 'Linux', mediaDevices: { getUserMedia } });
}

test('a microphone that opens is allowed for good, and one that doesn’t is explained', async () => {
  stubBridge({ getPlatform: () => 'linux' });
  const stop = vi.fn();
  plugIn(async () => ({ getTracks: () => [{ stop }] }));
  const showAlert = vi.fn();
  const { result } = renderHook(() => usePermissions(showAlert));
  await act(() => result.current.requestMicPermission());
  expect(result.current.micPermissionGranted).toBe(true);
  // The microphone is opened only to learn that it can be, so its track has to be released.
  expect(stop).toHaveBeenCalledOnce();
  expect(localStorage.getItem('micPermissionGranted')).toBe('true');

  // The second attempt fails after a grant: the grant stays, and the alert carries the same text
  // as the error.
  plugIn(() => Promise.reject(new DOMException('', 'NotFoundError')));
  await act(() => result.current.requestMicPermission());
  expect(result.current.micPermissionGranted).toBe(true);
  expect(showAlert).toHaveBeenCalledWith({
    title: expect.any(String),
    description: result.current.micPermissionError,
  });
});

test('macOS may take back what it allowed, and tells only who asks when it allows it again', async () => {
  vi.useFakeTimers();
  localStorage.setItem('micPermissionGranted', 'true');
  localStorage.setItem('accessibilityPermissionGranted', 'true');
  const checkMicrophoneAccess = { granted: false, status: 'denied' };
  const { answers, calls } = stubBridge({
    getPlatform: () => 'darwin',
    checkMicrophoneAccess,
    checkAccessibilityPermission: false,
  });
  const { result } = renderHook(() => usePermissions());
  // Advancing by nothing still lets the answers to the first checks arrive. They overturn both
  // stored grants, and the loss of accessibility starts the polling.
  await act(() => vi.advanceTimersByTimeAsync(0));
  const flags = () => [result.current.micPermissionGranted, result.current.accessibilityPermissionGranted];
  expect(flags()).toEqual([false, false]);
  answers.checkAccessibilityPermission = true;
  await act(() => vi.advanceTimersByTimeAsync(2000));
  expect(flags()).toEqual([false, true]);
  // The grant has ended the polling. Had it gone on, the next ten seconds would bring five more
  // questions at 2000 ms each.
  calls.length = 0;
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(calls).toEqual([]);
});

const Page = () => <PermissionsSection permissions={usePermissions()} variant="zovudude" />;

test('on Linux without anything to paste with, people read what to install, and check again', async () => {
  const report = { platform: 'linux', available: false, isWayland: true, recommendedInstall: 'wtype' };
  const { answers } = stubBridge({ getPlatform: () => 'linux', checkPasteTools: report });
  render(<Page />);
  expect(await screen.findByText(/sudo apt install wtype/)).toBeTruthy();
  // The button runs the check again, which now finds a tool; on Linux that alone counts as the
  // grant and is stored.
  answers.checkPasteTools = { ...report, available: true };
  await act(async () => fireEvent.click(screen.getByText('Проверить снова')));
  expect(screen.queryByText(/sudo apt/)).toBeNull();
  expect(localStorage.getItem('accessibilityPermissionGranted')).toBe('true');
});
