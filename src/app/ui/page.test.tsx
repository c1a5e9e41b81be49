// @vitest-environment happy-dom
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { stubBridge } from '../../../test/bridge.ts';
import { getPlatform } from '../../base/ui/platform.ts';
import { isControlPanel } from '../../windows/ui/windowKind.ts';

// Some modules read the platform and the colour scheme while they load. Forgetting them lets a
// later `import()` see the stubs of its own test; imports at the top of the file keep their first
// instance.
beforeEach(() => {
  vi.resetModules();
  localStorage.clear();
  document.body.className = '';
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

// Either the query or the file name decides. In the fourth row 'control' is merely a folder on the
// way, so it doesn't count.
it.each([
  ['/index.html', '?panel=true', true],
  ['/index.html', '', false],
  ['/control.html', '', true],
  ['/home/control/vorlen/index.html', '', false],
  ['/index.html', '?meeting-notification=true', false],
])('%s%s is the control panel: %s', (pathname, search, expected) => {
  expect(isControlPanel({ pathname, search })).toBe(expected);
});

// A known name from the bridge wins over the browser, as in the first row. 'freebsd' is not one of
// them, so the browser's 'Windows' decides; when that tells nothing either, the answer is
// 'darwin'.
it.each([
  ['win32', 'Linux', 'win32'],
  [undefined, 'Mozilla (X11; Linux x86_64)', 'linux'],
  ['freebsd', 'Mozilla (Windows NT 10)', 'win32'],
  [undefined, 'something else', 'darwin'],
])('a bridge that says %s and a browser %j run on %s', (told, userAgent, platform) => {
  // For an undefined `told` the bridge itself is undefined, as on a page opened without the
  // application.
  vi.stubGlobal('bridge', told && { getPlatform: () => told });
  vi.stubGlobal('navigator', { userAgent });
  expect(getPlatform()).toBe(platform);
});

/**
 * Call this after the bridge and `matchMedia` are stubbed, because the modules read them on
 * loading. Both imports come after the same reset, so provider and router share one settings
 * context.
 */
async function openPage() {
  const { SettingsProvider } = await import('../../settings/ui/SettingsProvider.tsx');
  const { AppRouter } = await import('./AppRouter.tsx');
  render(
    <SettingsProvider>
      <AppRouter />
    </SettingsProvider>,
  );
}

// The overlay hides while the onboarding has not gone past its first step: nothing stored, or step
// '0'. Text that is no number, such as 'abc', doesn't count as step 0.
it.each([
  [{}, true],
  [{ onboardingCurrentStep: '0' }, true],
  [{ onboardingCurrentStep: '1' }, false],
  [{ onboardingCurrentStep: 'abc' }, false],
  [{ quastelOnboardingCompleted: 'true' }, false],
])('with %j the overlay asks to be hidden: %s', async (stored, hides) => {
  for (const [key, text] of Object.entries(stored)) localStorage.setItem(key, text);
  const hideWindow = vi.fn(async () => {});
  const log = vi.fn(async () => {});
  stubBridge({ hideWindow, log });
  await openPage();
  const decision = expect.objectContaining({ scope: 'onboarding' });
  // A call that doesn't happen can't be waited for. The log entry shows that the decision was
  // made, and one more turn of the event loop leaves time for a hide that follows it.
  await vi.waitFor(() => expect(log).toHaveBeenCalledWith(decision), { timeout: 15_000 });
  await new Promise((resolve) => setTimeout(resolve));
  expect(hideWindow).toHaveBeenCalledTimes(hides ? 1 : 0);
});

/**
 * Being async, it rejects instead of throwing at the call, like a bridge whose other side failed.
 */
const refuse = async () => {
  throw new Error('no answer');
};

// On Linux neither answer matters. On macOS the two checks treat a failure differently: a
// microphone check that rejects is let pass and only a plain `granted: false` counts, while a
// rejected accessibility check counts as missing.
it.each([
  ['linux', async () => ({ granted: false }), refuse, 'completed'],
  ['darwin', async () => ({ granted: true }), async () => true, 'completed'],
  ['darwin', refuse, async () => true, 'completed'],
  ['darwin', async () => ({ granted: false }), async () => true, 'microphone-missing'],
  ['darwin', async () => ({ granted: true }), refuse, 'accessibility-missing'],
])(
  'on %s a completed onboarding is due again without permissions',
  async (platform, microphone, accessibility, reason) => {
    localStorage.setItem('quastelOnboardingCompleted', 'true');
    const log = vi.fn(async () => {});
    stubBridge({
      log,
      getPlatform: () => platform,
      checkMicrophoneAccess: microphone,
      checkAccessibilityPermission: accessibility,
    });
    const { shouldShowOnboarding } = await import('../../settings/ui/onboarding.ts');
    expect(await shouldShowOnboarding()).toBe(reason !== 'completed');
    expect(log).toHaveBeenLastCalledWith(
      expect.objectContaining({ meta: expect.objectContaining({ reason }) }),
    );
    // A missing permission also removes the stored flag, so `getItem` gives null and the
    // onboarding stays due at the next start.
    expect(localStorage.getItem('quastelOnboardingCompleted')).toBe(reason === 'completed' ? 'true' : null);
  },
);

it.each([
  ['linux', [false, true, false]],
  ['win32', [false, false, false]],
])('on %s the page is dark with the desktop: %j', async (platform, expected) => {
  // Stands in for the media query. `matchMedia` hands out this one object, so the listener the
  // page adds is on the very target that gets the events below.
  const desktop = Object.assign(new EventTarget(), { matches: false });
  vi.stubGlobal('matchMedia', () => desktop);
  stubBridge({ getPlatform: () => platform });
  await openPage();
  // `matches` is set before the event, since the page reads it while handling the change. Root and
  // body must both carry the class for a step to count as dark.
  const seen = [false, true, false].map((dark) => {
    desktop.matches = dark;
    desktop.dispatchEvent(new Event('change'));
    return document.documentElement.classList.contains('dark') && document.body.classList.contains('dark');
  });
  expect(seen).toEqual(expected);
});

it('notices are light on a page that stays light on a dark desktop', async () => {
  // The desktop is dark from the start, so a notice that followed it by itself would come out
  // dark.
  vi.stubGlobal('matchMedia', () => Object.assign(new EventTarget(), { matches: true }));
  stubBridge({ getPlatform: () => 'win32' });
  const { SettingsProvider } = await import('../../settings/ui/SettingsProvider.tsx');
  const { AppToaster } = await import('./AppToaster.tsx');
  const { toast } = await import('sonner');
  render(
    <SettingsProvider>
      <AppToaster />
    </SettingsProvider>,
  );
  toast('Saved');
  const notice = await screen.findByText('Saved');
  expect(notice.closest('[data-sonner-theme]')?.getAttribute('data-sonner-theme')).toBe('light');
});

function Broken(): never {
  throw new TypeError('no such note');
}

it('a view that fails to draw ends in a screen with a way out, and is told of once', async () => {
  // React reports errors caught by a boundary on the console; silenced, as this one is intended.
  vi.spyOn(console, 'error').mockReturnValue();
  const { calls } = stubBridge();
  const { ErrorBoundary } = await import('./ErrorBoundary.tsx');
  render(
    <ErrorBoundary>
      <Broken />
    </ErrorBoundary>,
  );
  expect(screen.getByRole('heading').textContent).toBe('Что-то пошло не так');
  expect(screen.getByText('no such note')).toBeTruthy();
  expect(screen.getByRole('button').textContent).toBe('Перезагрузить');
  const properties = { error_area: 'app_start', error_code: 'TypeError', safe_message: 'no such note' };
  // Compares the whole list of bridge calls, so a second report or any other call would fail the
  // test too.
  expect(calls).toEqual([['trackTelemetryEvent', 'error_occurred', properties, {}]]);
});
