/*
 * Pins down how stored preferences are carried over, read and pointed at the speech engine, with a
 * plain object as the storage. load runs runLoadSteps on a copy and hands back what is left, which
 * the first group compares whole, so a key that should have gone fails a case just like a wrong
 * value. The later groups call readSettings, isLocalSpeechEndpoint and localSpeechDefaults without
 * the load steps, so their rows show what each does on its own.
 */
import { describe, expect, it } from 'vitest';
import { runLoadSteps } from './loadSteps.ts';
import { isLocalSpeechEndpoint, localSpeechDefaults } from './localSpeech.ts';
import { readSettings, type SettingsStorage } from './settings.ts';

type Texts = Record<string, string>;

/**
 * The returned texts are the very object that the storage writes to, so a test can look at it
 * afterwards. An empty text comes back as such and only a missing key as null, a difference the
 * load steps rely on.
 */
function storageOf(texts: Texts): { storage: SettingsStorage; texts: Texts } {
  const storage: SettingsStorage = {
    getItem: (key) => texts[key] ?? null,
    setItem(key, text) {
      texts[key] = text;
    },
    removeItem(key) {
      delete texts[key];
    },
  };
  return { storage, texts };
}

/** What a storage holds after a window has loaded. */
function load(before: Texts): Texts {
  // Copied because the steps write into the storage; firstStart and the rows of the table would
  // otherwise change between cases.
  const { storage, texts } = storageOf({ ...before });
  runLoadSteps(storage);
  return texts;
}

/**
 * cleanupMode and chatAgentMode begin as reasoningMode and agentInferenceMode, which two one-time
 * steps write as local and the renaming then moves. There is no noteFormattingMode, because the
 * copying for meetings runs before reasoningMode exists.
 */
const firstStart = {
  meetingFollowsTranscription: 'false',
  meetingFollowsReasoning: 'false',
  uiLanguage: 'ru',
  preferredLanguage: 'ru',
  theme: 'auto',
  pauseMediaOnDictation: 'false',
  startMinimized: 'false',
  notificationsEnabled: 'false',
  notifyMeetingDetection: 'false',
  notifyCalendarReminders: 'false',
  notifyUpdates: 'false',
  allowOpenAIFallback: 'false',
  allowLocalFallback: 'false',
  cleanupMode: 'local',
  chatAgentMode: 'local',
  _providerSettingsMigrated: '1',
  _agentModeMigrated: '1',
  _promptsMigrated: '1',
  _llmScopeKeysMigrated: '1',
};

describe('loading a window', () => {
  it('leaves exactly these settings at a first start, and changes nothing at the next', () => {
    expect(load({})).toEqual(firstStart);
    expect(load(firstStart)).toEqual(firstStart);
  });

  // Each row lists only what differs from firstStart. In the row with the model named old, the
  // meeting step first copies reasoningModel to meetingReasoningModel, which becomes
  // noteFormattingModel; cleanupModel is already there, though empty, so reasoningModel is dropped
  // without replacing it.
  it.each<[name: string, before: Texts, added: Texts]>([
    [
      'gives meetings the reasoning settings as they were, and dictation those with the derived mode',
      { reasoningMode: 'providers', reasoningProvider: 'azure', cloudReasoningMode: 'byok' },
      {
        cleanupMode: 'enterprise',
        cleanupProvider: 'azure',
        cleanupCloudMode: 'byok',
        // Copied as it was, and then no longer among the modes there are.
        noteFormattingMode: 'local',
        noteFormattingProvider: 'azure',
        noteFormattingCloudMode: 'byok',
      },
    ],
    [
      'drops what only earlier versions knew',
      { whisperModel: 'base', cloudTranscriptionMode: 'byok', theme: 'dark', notifyUpdates: 'true' },
      {},
    ],
    [
      'takes over the address of an own server',
      { cloudTranscriptionBaseUrl: 'https://speech.example' },
      {
        cloudTranscriptionBaseUrl: 'https://speech.example',
        meetingCloudTranscriptionBaseUrl: 'https://speech.example',
        corvenaBaseUrl: 'https://speech.example',
        remoteTranscriptionUrl: 'https://speech.example',
      },
    ],
    [
      'splits the one prompt, but keeps a prompt that is there',
      { customUnifiedPrompt: '"Tidy up"', 'customPrompt.dictationAgent': 'Mine', agentSystemPrompt: 'Chat' },
      {
        'customPrompt.cleanup': 'Tidy up',
        'customPrompt.dictationAgent': 'Mine',
        'customPrompt.chatAgent': 'Chat',
      },
    ],
    ['drops a prompt that is no text', { customUnifiedPrompt: '{"a":1}', agentSystemPrompt: '' }, {}],
    [
      'renames a key only where the new one is free, even if empty',
      { agentKey: 'F9', reasoningModel: 'old', cleanupModel: '' },
      { chatAgentKey: 'F9', cleanupModel: '', noteFormattingModel: 'old' },
    ],
    [
      'moves a hosted model to this machine',
      { cleanupMode: 'providers', cleanupProvider: 'openai', cleanupModel: 'big' },
      { cleanupMode: 'local', cleanupProvider: 'qwen', cleanupModel: '' },
    ],
    [
      'keeps a local model that was chosen',
      { noteFormattingMode: 'providers', noteFormattingProvider: 'gemma', noteFormattingModel: 'small' },
      { noteFormattingMode: 'local', noteFormattingProvider: 'gemma', noteFormattingModel: 'small' },
    ],
    [
      'moves a custom provider to its own server',
      {
        dictationAgentMode: 'halvora',
        dictationAgentProvider: 'custom',
        dictationAgentCloudBaseUrl: 'https://own.example',
        dictationAgentCloudMode: 'halvora',
      },
      {
        dictationAgentMode: 'self-hosted',
        dictationAgentProvider: 'custom',
        dictationAgentCloudBaseUrl: 'https://own.example',
        dictationAgentRemoteUrl: 'https://own.example',
        dictationAgentCloudMode: 'byok',
      },
    ],
  ])('%s', (_, before, added) => {
    expect(load(before)).toEqual({ ...firstStart, ...added });
  });

  it('tells a first start from a later one by any transcription setting, even an empty one', () => {
    expect(runLoadSteps(storageOf({}).storage)).toBe(false);
    expect(runLoadSteps(storageOf({ remoteTranscriptionUrl: '' }).storage)).toBe(true);
  });
});

describe('reading the settings', () => {
  // A flag leaves its default only for the exact opposite text: showDockIcon starts true and '0'
  // doesn't turn it off, just as '1' doesn't turn hideCapsule on. Numbers are brought into range,
  // as 7 becomes 0.95, and a word in place of a number gives 30 for the longest speech.
  it.each<[stored: Texts, expected: Partial<ReturnType<typeof readSettings>>]>([
    [{}, { activationMode: 'push', preferBuiltInMic: true, hideCapsule: false, cleanupProvider: 'qwen' }],
    [
      { showDockIcon: '0', hideCapsule: '1' },
      { showDockIcon: true, hideCapsule: false },
    ],
    [{ gcalAccounts: 'no list' }, { gcalAccounts: [] }],
    [{ gcalAccounts: '{"email":"a@b"}' }, { gcalAccounts: [] }],
    [
      { cleanupMode: 'providers', cleanupCloudMode: 'halvora', cleanupCloudBaseUrl: '' },
      { cleanupMode: 'local', cleanupCloudMode: 'byok', cleanupCloudBaseUrl: '' },
    ],
    [
      { speechVadMaxSpeechDurationS: 'long', speechVadThreshold: '7', speechVadSpeechPadMs: '123.4' },
      { speechVadMaxSpeechDurationS: 30, speechVadThreshold: 0.95, speechVadSpeechPadMs: 123 },
    ],
    [
      { theme: 'dark', dataRetentionEnabled: 'true', meetingHotkeyLayoutMode: 'round' },
      { theme: 'auto', dataRetentionEnabled: false, meetingHotkeyLayoutMode: 'full-width' },
    ],
  ])('%j', (stored, expected) => {
    expect(readSettings(storageOf(stored).storage)).toMatchObject(expected);
  });

  it('moves a value from its former key', () => {
    const { storage, texts } = storageOf({ whisperVadThreshold: '0.7' });
    expect(readSettings(storage).speechVadThreshold).toBe(0.7);
    // Nothing but the moved value is stored; defaults are handed out without being written.
    expect(texts).toEqual({ speechVadThreshold: '0.7' });
  });
});

// Ports 8765 to 8775 count as the engine's, so 8776 is refused. Case and outer spaces don't
// matter, one closing slash may follow, and the longer path is accepted only after the http form.
it.each([
  ['vorlen-local://corvena/v1', true],
  [' VORLEN-LOCAL://corvena/v1/ ', true],
  ['http://127.0.0.1:8770/v1/audio/transcriptions/', true],
  ['http://127.0.0.1:8776/v1', false],
  ['http://127.0.0.1:8770/v1//', false],
  ['vorlen-local://corvena/v1/audio/transcriptions', false],
  ['', false],
])('%j was written for the engine: %s', (address, isLocal) => {
  expect(isLocalSpeechEndpoint(address)).toBe(isLocal);
});

describe('pointing dictation at the engine', () => {
  const base = 'vorlen-local://corvena/v1';
  const engine = { available: true, running: true, port: null, healthStatus: 'ok' } as const;
  const firstChanges = {
    remoteTranscriptionUrl: base,
    corvenaBaseUrl: base,
    useCleanupModel: false,
    useDictationAgent: false,
    preferredLanguage: 'ru',
  };
  const own = 'https://own.example';
  // Spelled out and not imported, so a changed flag name shows up in the last row: with
  // hadSettings false and no flag, that row would get firstChanges.
  const done = { _quastelAsrDefaultsApplied: '1' };

  // An address of the engine, such as one with port 8765, brings the first changes even when there
  // were settings. With one server of the user's, the address that is still empty is filled in;
  // with two, nothing changes, because the former key speaks for the missing corvenaBaseUrl.
  it.each<[name: string, stored: Texts, hadSettings: boolean, changes: object]>([
    ['a first start', {}, false, firstChanges],
    ['an address of an earlier engine', { corvenaBaseUrl: 'http://127.0.0.1:8765/v1' }, true, firstChanges],
    ['a server of the user', { remoteTranscriptionUrl: own }, true, { corvenaBaseUrl: base }],
    ['two servers of the user', { remoteTranscriptionUrl: own, cloudTranscriptionBaseUrl: own }, true, {}],
    [
      'an engine that moved',
      { ...done, remoteTranscriptionUrl: 'http://127.0.0.1:8766/v1', corvenaBaseUrl: own },
      false,
      { remoteTranscriptionUrl: base },
    ],
  ])('with %s', (_, stored, hadSettings, changes) => {
    const { storage } = storageOf(stored);
    const status = { ...engine, apiBaseUrl: `${base}//` };
    expect(localSpeechDefaults(storage, status, hadSettings)).toEqual(changes);
  });

  it('waits for an engine with an address', () => {
    const { storage } = storageOf({});
    for (const status of [
      null,
      { ...engine, apiBaseUrl: '' },
      { ...engine, available: false, apiBaseUrl: base },
    ]) {
      // Undefined means that there is no engine to point at yet, unlike the empty object of the
      // case where nothing needs changing.
      expect(localSpeechDefaults(storage, status, false)).toBeUndefined();
    }
  });
});
