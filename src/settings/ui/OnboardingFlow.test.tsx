// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubBridge } from '../../../test/bridge.ts';
import type { CorvenaSidecar } from '../../speech/ui/useCorvenaSidecarStatus.ts';
import { PAGE_REST } from '../../windows/common/pageRest.ts';
import { OnboardingFlow } from './OnboardingFlow.tsx';
import { SettingsProvider } from './SettingsProvider.tsx';
import { useSettingsStore } from './settingsStore.ts';

/**
 * An engine that is available but not running; the tests vary its health. A test that counts
 * restarts passes its own mock.
 */
const engine = (healthStatus: 'ok' | 'stopped', restart = vi.fn()): CorvenaSidecar => ({
  status: { available: true, running: false, port: null, apiBaseUrl: null, healthStatus },
  refresh: vi.fn(),
  restart,
  isRestarting: false,
});

// The step, the permission and the key are kept in localStorage, and the store lives as long as
// its module. Without both resets a test would start where the one before it ended.
beforeEach(() => {
  localStorage.clear();
  useSettingsStore.setState({ dictationKey: '' });
});
// Unmounting comes first, while the stubbed globals are still there for the cleanups of effects.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * Renders the flow inside its provider and returns what a test needs to drive and watch it. The
 * answers are spread last, so a test can override the defaults.
 */
async function open(answers: Record<string, unknown> = {}, start = engine('ok')) {
  const bridge = stubBridge({
    getPlatform: () => 'linux',
    getEffectiveDefaultHotkey: 'F8',
    updateHotkey: { success: true },
    ...answers,
  });
  // The microphone counts as allowed once this resolves; the stream has no tracks that would need
  // stopping.
  const getUserMedia = async () => ({ getTracks: () => [] });
  vi.stubGlobal('navigator', { userAgent: 'Linux', mediaDevices: { getUserMedia } });
  const onComplete = vi.fn();
  const show = (engine: CorvenaSidecar) => (
    <SettingsProvider>
      <OnboardingFlow engine={engine} onComplete={onComplete} />
    </SettingsProvider>
  );
  // The awaited act lets the effects and promises that start on mounting settle before a test
  // looks.
  const { rerender } = await act(async () => render(show(start)));
  const press = (text: string) => act(async () => fireEvent.click(screen.getByText(text)));
  // A recorded call is the member's name followed by its arguments, so this lists the keys asked
  // for, in order.
  const hotkeys = () => bridge.calls.filter(([member]) => member === 'updateHotkey').map(([, key]) => key);
  // Redraws the same tree with another engine, so the flow keeps its state and its effects compare
  // old with new.
  return { ...bridge, onComplete, press, hotkeys, follow: (now: CorvenaSidecar) => rerender(show(now)) };
}

test('a first start leads from the microphone over the model to the settings', async () => {
  const { press, hotkeys, onComplete } = await open();
  // dispatchEvent returns false when a listener has prevented the default, so this shows that the
  // flow objects to the page's rest.
  expect(dispatchEvent(new Event(PAGE_REST, { cancelable: true }))).toBe(false);
  expect(localStorage.getItem('onboardingCurrentStep')).toBe('0');
  await press('Разрешить');
  expect(localStorage.getItem('onboardingCurrentStep')).toBe('1');
  expect(document.activeElement?.textContent).toBe('Модель готова'); // for screen readers
  expect(hotkeys()).toEqual(['F8']);
  await press('Начать');
  // The first F8 came from the automatic registration on reaching step 1, the second from
  // finishing, which registers again.
  expect(hotkeys()).toEqual(['F8', 'F8']);
  expect(onComplete).toHaveBeenCalledOnce();
  expect(localStorage).toMatchObject({
    quastelOnboardingCompleted: 'true',
    dictationKey: 'F8',
    agentName: 'Vorlen',
  });
});

test.each([true, false])(
  'whether the desktop has to allow pasting (%s) is said, and nobody waits for its question',
  async (isAsked) => {
    // This promise never settles, so the flow can reach step 1 only if it doesn't wait for it.
    const promptAccessibilityPermission = vi.fn(() => new Promise(() => {}));
    const checkPasteTools = { platform: 'linux', available: true, requiresPermission: isAsked };
    const { press } = await open({ checkPasteTools, promptAccessibilityPermission });
    expect(screen.queryByText(/вставке текста/) !== null).toBe(isAsked);
    await press('Разрешить');
    expect(promptAccessibilityPermission).toHaveBeenCalledTimes(isAsked ? 1 : 0);
    expect(localStorage.getItem('onboardingCurrentStep')).toBe('1');
  },
);

/**
 * Starts a test at the model. Without the stored permission the flow would go back to step 0, and
 * without the marker the stored 1 would be read as 0.
 */
const afterPermissions = () => {
  localStorage.setItem('micPermissionGranted', 'true');
  localStorage.setItem('onboardingCurrentStep', '1');
  localStorage.setItem('onboardingSetupStepRemoved', '1');
};

test('with the default in other hands, the key that the machine fell back to is registered and kept', async () => {
  afterPermissions();
  // Accepts F9 alone, so the default F8 fails both by itself and at the button.
  const updateHotkey = async (hotkey: string) => ({ success: hotkey === 'F9', message: 'taken' });
  const { press, listeners, onComplete } = await open({ updateHotkey });
  await press('Начать');
  expect(screen.getByRole('alertdialog').textContent).toContain('taken');
  expect(onComplete).not.toHaveBeenCalled();
  // The event puts F9 into the store, so the next press registers that instead of the default.
  act(() => listeners.onHotkeyFallbackUsed?.({ original: 'F8', fallback: 'F9' }));
  await press('Начать');
  expect(onComplete).toHaveBeenCalledOnce();
  expect(localStorage.getItem('dictationKey')).toBe('F9');
});

test('a stopped engine is started once', async () => {
  afterPermissions();
  const restart = vi.fn();
  const { follow } = await open({}, engine('stopped', restart));
  // The engine object is new, but its health and its restart function are the same, which must not
  // start it again.
  follow(engine('stopped', restart));
  expect(restart).toHaveBeenCalledOnce();
});

// With the marker, 'abc' and '-3' fall back to 0 and '7' is cut to the last step, 1. Without it,
// the stored number is one too high: '2' is 1 and '1' is 0.
test.each([
  ['abc', '1', 0],
  ['-3', '1', 0],
  ['7', '1', 1],
  ['2', null, 1],
  ['1', null, 0],
])('the stored step %j of an edition %j is step %i', async (stored, migrated, step) => {
  localStorage.setItem('onboardingCurrentStep', stored);
  // The storage was emptied before the test, so a null row really runs without the marker.
  if (migrated) localStorage.setItem('onboardingSetupStepRemoved', migrated);
  const { useOnboardingStep } = await import('./onboarding.ts');
  const { renderHook } = await import('@testing-library/react');
  expect(renderHook(useOnboardingStep).result.current[0]).toBe(step);
});
