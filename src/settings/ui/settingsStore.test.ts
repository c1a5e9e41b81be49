// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { stubBridge } from '../../../test/bridge.ts';

/**
 * Replaced before each test, so helpers and tests have to read these variables when they run and
 * not keep copies. A call is recorded as its name followed by its arguments.
 */
let { answers, calls, listeners } = stubBridge();

/** A page that has just loaded: fresh modules over what the storage holds. */
async function openWindow(stored: Record<string, string> = {}) {
  // The storage is filled before the import, so the modules find these values already while they
  // load.
  for (const [key, text] of Object.entries(stored)) localStorage.setItem(key, text);
  const store = await import('./settingsStore.ts');
  const { initializeSettings } = await import('./startupSync.ts');
  // Hands out the getter and not a state, so each settings() call in a test sees the state of that
  // moment.
  return { settings: store.getSettings, initializeSettings };
}

const otherWindowStores = (key: string, newValue: string | null) => {
  if (newValue === null) localStorage.removeItem(key);
  else localStorage.setItem(key, newValue);
  // A browser sends this event only to the other windows, never to the one that wrote. The test
  // therefore changes the storage and dispatches the event itself.
  window.dispatchEvent(new StorageEvent('storage', { key, newValue, storageArea: localStorage }));
};

const callsOf = (member: string) => calls.filter(([name]) => name === member);

beforeEach(() => {
  // Without this, the imports in openWindow would return the modules of the previous test with
  // their state.
  vi.resetModules();
  localStorage.clear();
  const log = async () => {};
  // The parentheses are needed, as a statement that begins with a brace would be read as a block.
  ({ answers, calls, listeners } = stubBridge({ log, getActivationMode: 'tap', getShowDockIcon: true }));
});

describe('a setter', () => {
  // The last column is the one bridge call expected, and undefined means none at all. Several rows
  // store something other than what was given: hold becomes push, and a threshold of 2 is cut to
  // 0.95.
  it.each<[setter: string, given: unknown, key: string, stored: string, call: unknown[] | undefined]>([
    ['setTheme', 'dark', 'theme', 'auto', undefined],
    ['setUiLanguage', 'en', 'uiLanguage', 'ru', ['setUiLanguage', 'ru']],
    ['setActivationMode', 'tap', 'activationMode', 'tap', ['notifyActivationModeChanged', 'tap']],
    ['setActivationMode', 'hold', 'activationMode', 'push', ['notifyActivationModeChanged', 'push']],
    ['setSpeechVadThreshold', 2, 'speechVadThreshold', '0.95', ['setSpeechVadConfig', { threshold: 0.95 }]],
    ['setShowDockIcon', false, 'showDockIcon', 'false', ['setShowDockIcon', false]],
    ['setGcalPrimaryOnly', false, 'gcalPrimaryOnly', 'false', ['gcalSetPrimaryOnly', false]],
    ['setCleanupMode', 'halvora', 'cleanupMode', 'local', undefined],
    ['setHideCapsule', true, 'hideCapsule', 'true', undefined],
  ])('%s(%j) stores %s = %s', async (setter, given, key, stored, call) => {
    // The start-up synchronisation isn't run, so the calls contain only what the setter caused.
    const { settings } = await openWindow();
    (settings() as unknown as Record<string, (value: unknown) => void>)[setter]?.(given);
    expect(localStorage.getItem(key)).toBe(stored);
    // The storage holds text and the store booleans and numbers, so both are compared as text. The
    // cast only lets a key known at run time index the settings.
    expect(String(settings()[key as 'theme'])).toBe(stored);
    expect(calls).toEqual(call ? [call] : []);
  });

  it('keeps what follows from the calendar accounts', async () => {
    const { settings } = await openWindow();
    settings().setGcalAccounts([{ email: 'a@example.org' }]);
    // Neither value is set by the test: both have to be derived from the list of accounts.
    expect(settings()).toMatchObject({ gcalConnected: true, gcalEmail: 'a@example.org' });
    expect(localStorage.getItem('gcalAccounts')).toBe('[{"email":"a@example.org"}]');
  });

  it('has the settings file written once, when the address of a cloud has been typed', async () => {
    vi.useFakeTimers();
    const { settings } = await openWindow();
    settings().setAzureEndpoint('https://a');
    // Each address is saved at once, but the file waits for 1000 ms of quiet. The second setter
    // comes at 999 and restarts the wait, so at 1998 nothing is written yet, and at 1999 one write
    // covers both.
    vi.advanceTimersByTime(999);
    settings().setAzureDeploymentName('mine');
    vi.advanceTimersByTime(999);
    const saved = [
      ['saveAzureEndpoint', 'https://a'],
      ['saveAzureDeployment', 'mine'],
    ];
    expect(calls).toEqual(saved);
    vi.advanceTimersByTime(1);
    expect(calls).toEqual([...saved, ['saveRuntimeConfigToEnv']]);
    vi.useRealTimers();
  });

  it('writes nothing for a start that was never minimised', async () => {
    const { settings } = await openWindow();
    // Removed after the store has loaded, so that a null at the end proves that the setter wrote
    // nothing.
    localStorage.removeItem('startMinimized');
    settings().setStartMinimized(true);
    expect(localStorage.getItem('startMinimized')).toBeNull();
    expect(calls).toEqual([]);
  });

  it('is called by a batch only for the fields of that batch, also when they are false', async () => {
    const { settings } = await openWindow({ showTranscriptionPreview: 'true', remoteTranscriptionUrl: 'x' });
    // The false has to arrive, which a check for truthy values would prevent. The address is not
    // among the fields of this batch, so it stays at x.
    settings().updateTranscriptionSettings({ showTranscriptionPreview: false, remoteTranscriptionUrl: 'y' });
    expect(settings()).toMatchObject({ showTranscriptionPreview: false, remoteTranscriptionUrl: 'x' });
  });
});

describe('a window that opens', () => {
  it('takes over the mode that the main process knows, and tells it back', async () => {
    const { settings, initializeSettings } = await openWindow();
    // Nothing is stored, so the mode comes from the stub's answer, tap. It has to end up in the
    // state and the storage, and be announced exactly once.
    await initializeSettings();
    expect(settings().activationMode).toBe('tap');
    expect(localStorage.getItem('activationMode')).toBe('tap');
    expect(callsOf('notifyActivationModeChanged')).toEqual([['notifyActivationModeChanged', 'tap']]);
  });

  it('sends a stored mode without asking, once', async () => {
    const { initializeSettings } = await openWindow({ activationMode: 'push' });
    // Two starts at the same time have to share one run, or the mode would be saved and announced
    // twice.
    await Promise.all([initializeSettings(), initializeSettings()]);
    expect(callsOf('getActivationMode')).toEqual([]);
    expect(callsOf('saveActivationMode')).toEqual([['saveActivationMode', 'push']]);
    expect(callsOf('notifyActivationModeChanged')).toEqual([['notifyActivationModeChanged', 'push']]);
  });

  it('goes on when a step fails', async () => {
    const gone = new Error('gone');
    // An Error as an answer makes that call fail. The expectations below belong to other steps:
    // the dock icon takes the answer over the stored true, the key leaves the storage, and the
    // speech detection is configured once.
    Object.assign(answers, { getDictationKey: gone, setUiLanguage: gone, getShowDockIcon: false });
    const { settings, initializeSettings } = await openWindow({
      openaiApiKey: 'secret',
      showDockIcon: 'true',
    });
    await initializeSettings();
    expect(settings().showDockIcon).toBe(false);
    expect(localStorage.getItem('openaiApiKey')).toBeNull();
    expect(callsOf('setSpeechVadConfig')).toHaveLength(1);
  });

  it('points dictation at the engine, and follows it when it moves', async () => {
    const engineAt = (apiBaseUrl: string) => ({ available: true, apiBaseUrl });
    answers.getCorvenaSidecarStatus = engineAt('vorlen-local://corvena/v1');
    const { settings, initializeSettings } = await openWindow();
    await initializeSettings();
    expect(settings().remoteTranscriptionUrl).toBe('vorlen-local://corvena/v1');
    expect(localStorage.getItem('_quastelAsrDefaultsApplied')).toBe('1');
    // If no listener had been registered, the optional call would do nothing, and the next
    // expectation would fail.
    listeners.onCorvenaSidecarStatus?.(engineAt('http://127.0.0.1:8766/v1'));
    expect(settings().remoteTranscriptionUrl).toBe('http://127.0.0.1:8766/v1');
  });

  it('leaves the server that the user chose, however often the engine reports', async () => {
    const engine = { available: true, apiBaseUrl: 'vorlen-local://corvena/v1' };
    answers.getCorvenaSidecarStatus = engine;
    const chosen = { remoteTranscriptionUrl: 'https://speech.example', useCleanupModel: true };
    // The storage takes text, so the boolean is overridden here, while the comparison below
    // expects it as a boolean again.
    const { settings, initializeSettings } = await openWindow({ ...chosen, useCleanupModel: 'true' });
    await initializeSettings();
    listeners.onCorvenaSidecarStatus?.(engine);
    // The engine's address is still recorded, but in a field of its own beside the chosen server.
    expect(settings()).toMatchObject({ ...chosen, corvenaBaseUrl: engine.apiBaseUrl });
  });

  it('works without the main process', async () => {
    // Setters and storage events have to work with no bridge to call, and the start must not
    // throw.
    vi.stubGlobal('bridge', undefined);
    const { settings, initializeSettings } = await openWindow();
    await initializeSettings();
    settings().setDictationKey('F8');
    otherWindowStores('hideCapsule', 'true');
    expect(settings()).toMatchObject({ dictationKey: 'F8', hideCapsule: true });
  });
});

it('shows the hotkey that is registered, and stores the one that the user chose', async () => {
  answers.getActiveDictationKey = 'F9';
  const { settings, initializeSettings } = await openWindow({ dictationKey: 'F8' });
  await initializeSettings();
  // A stored key makes the question for it unnecessary. The registered F9 and later F10 are only
  // shown, so the storage keeps F8 until an update of the setting itself brings F11.
  expect(callsOf('getDictationKey')).toEqual([]);
  expect(settings().dictationKey).toBe('F9');
  listeners.onDictationKeyActive?.('F10');
  expect(settings().dictationKey).toBe('F10');
  expect(localStorage.getItem('dictationKey')).toBe('F8');
  listeners.onSettingUpdated?.({ key: 'dictationKey', value: 'F11' });
  // A key that the store doesn't know must reach neither the state nor the storage.
  listeners.onSettingUpdated?.({ key: 'nobody', value: 'F11' });
  expect(settings().dictationKey).toBe('F11');
  expect(localStorage.getItem('dictationKey')).toBe('F11');
  expect(localStorage.getItem('nobody')).toBeNull();
});

it('follows what other windows store', async () => {
  const { settings, initializeSettings } = await openWindow({ speechVadThreshold: '0.6' });
  await initializeSettings();
  // Forgets the calls of the start, so the empty list at the end proves that changes from other
  // windows aren't sent on to the main process.
  calls.length = 0;
  otherWindowStores('hideCapsule', 'true');
  // Not a number, so the threshold stays at 0.6.
  otherWindowStores('speechVadThreshold', 'loud');
  otherWindowStores('customPrompt.cleanup', 'Tidy');
  otherWindowStores('customPrompt.nobody', 'Tidy');
  // This names a function of the store. Taking the text over would destroy the setter, which is
  // checked at the end.
  otherWindowStores('setTheme', 'dark');
  otherWindowStores('gcalAccounts', '[{"email":"a@example.org"}]');
  otherWindowStores('theme', 'dark');
  // A removal is no new value, so the true from before remains.
  otherWindowStores('hideCapsule', null);
  expect(settings()).toMatchObject({
    hideCapsule: true,
    speechVadThreshold: 0.6,
    customPrompts: { cleanup: 'Tidy', dictationAgent: '', chatAgent: '' },
    gcalEmail: 'a@example.org',
    theme: 'auto',
  });
  expect(settings().setTheme).toBeTypeOf('function');
  expect(localStorage.getItem('theme')).toBe('auto');
  expect(calls).toEqual([]);
});
