import { afterEach, expect, test, vi } from 'vitest';
import { prepareStandIns } from '../../../test/standIns.ts';
import { AccessibilityPermission } from './accessibilityPermission.ts';

const programs = prepareStandIns();
afterEach(() => void vi.useRealTimers());

function open() {
  const mac = { isAccessibilityTrusted: vi.fn(() => false) };
  return { mac, permission: new AccessibilityPermission(mac, programs.env) };
}

test('a denial is explained once in five seconds, unless nobody shall be bothered', () => {
  vi.useFakeTimers();
  const { mac, permission } = open();
  // Replaced so that explanations can be counted without running a dialog.
  const explain = vi.spyOn(permission, 'showAccessibilityDialog').mockResolvedValue();
  const check = (silent: boolean) => permission.checkAccessibilityPermissions(silent);
  expect([check(true), explain.mock.calls.length]).toEqual([false, 0]);
  expect([check(false), check(false), explain.mock.calls.length]).toEqual([false, false, 1]);
  mac.isAccessibilityTrusted.mockReturnValue(true);
  // The remembered denial still answers the ordinary check, while a silent one asks the system
  // each time.
  expect([check(false), check(true)]).toEqual([false, true]);
  // At exactly 5000 ms the answer is no longer younger than its limit, so it is asked for again.
  vi.advanceTimersByTime(5000);
  expect(check(false)).toBe(true);
});

test('who wants to see the settings gets them in whatever way this system opens them', async () => {
  programs.add('osascript');
  programs.add('open', 'case "$1" in -b) exit 0;; *) exit 1;; esac');
  const { permission } = open();
  await permission.showAccessibilityDialog();
  expect(programs.said()).toContain('any entries that say \\"node\\" or have unclear names');
  // The first way fails and the second, with `-b`, works, so the other three aren't tried.
  expect(programs.calls().filter((name) => name === 'open')).toHaveLength(2);

  programs.add('osascript', 'exit 1');
  await permission.showAccessibilityDialog();
  // Still the two calls from before: a cancelled dialog opens nothing.
  expect(programs.calls().filter((name) => name === 'open')).toHaveLength(2);
});
