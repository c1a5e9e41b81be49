/*
 * Brings stored preferences into their present shape, with the storage as the only thing the steps
 * share. runLoadSteps copies dictation settings for meetings, writes fixed values and removes dead
 * keys; four steps behind flags then derive modes, split prompts and rename keys, and at the end
 * modes that are gone are replaced under the new names. A step may leave its result under an old
 * key for a later one to move. purgeStoredApiKeys isn't part of that run and has to be called by
 * itself.
 */
import { DEFAULT_API_BASE, type SettingsStorage } from './settings.ts';

/**
 * What every load of a window does to the stored preferences before anything reads them: it carries over what
 * earlier versions kept and writes what this edition fixes. The order matters, see `runLoadSteps`.
 */

type Pairs = readonly (readonly [from: string, to: string])[];

/**
 * The meetingReasoning targets aren't final: renamedKeys moves them on to the noteFormatting
 * names.
 */
const followedSettings: Record<string, Pairs> = {
  meetingFollowsTranscription: [
    ['cloudTranscriptionBaseUrl', 'meetingCloudTranscriptionBaseUrl'],
    ['corvenaBaseUrl', 'meetingCorvenaBaseUrl'],
    ['remoteTranscriptionUrl', 'meetingRemoteTranscriptionUrl'],
  ],
  meetingFollowsReasoning: [
    ['reasoningProvider', 'meetingReasoningProvider'],
    ['reasoningModel', 'meetingReasoningModel'],
    ['reasoningMode', 'meetingReasoningMode'],
    ['cloudReasoningMode', 'meetingCloudReasoningMode'],
    ['cloudReasoningBaseUrl', 'meetingCloudReasoningBaseUrl'],
    ['remoteReasoningUrl', 'meetingRemoteReasoningUrl'],
  ],
};

/**
 * These go at every load and before the one-time steps, so a key that such a step still reads must
 * not be listed, as cloudTranscriptionBaseUrl, which migrateProviderSettings needs.
 */
const removedKeys = [
  'useLocalWhisper',
  'whisperModel',
  'localTranscriptionProvider',
  'parakeetModel',
  'fallbackWhisperModel',
  'meetingUseLocalWhisper',
  'meetingWhisperModel',
  'meetingLocalTranscriptionProvider',
  'meetingParakeetModel',
  'cloudTranscriptionProvider',
  'cloudTranscriptionModel',
  'cloudTranscriptionMode',
  'meetingCloudTranscriptionProvider',
  'meetingCloudTranscriptionModel',
  'meetingCloudTranscriptionMode',
  'transcriptionMode',
  'meetingTranscriptionMode',
  'remoteTranscriptionType',
  'meetingRemoteTranscriptionType',
];

/**
 * No new name is also an old one, and none occurs twice, so the order of the pairs doesn't matter.
 */
const renamedKeys: Pairs = [
  ['reasoningModel', 'cleanupModel'],
  ['reasoningProvider', 'cleanupProvider'],
  ['reasoningMode', 'cleanupMode'],
  ['useReasoningModel', 'useCleanupModel'],
  ['cloudReasoningMode', 'cleanupCloudMode'],
  ['cloudReasoningBaseUrl', 'cleanupCloudBaseUrl'],
  ['remoteReasoningUrl', 'cleanupRemoteUrl'],
  ['meetingReasoningMode', 'noteFormattingMode'],
  ['meetingReasoningProvider', 'noteFormattingProvider'],
  ['meetingReasoningModel', 'noteFormattingModel'],
  ['meetingCloudReasoningMode', 'noteFormattingCloudMode'],
  ['meetingCloudReasoningBaseUrl', 'noteFormattingCloudBaseUrl'],
  ['meetingRemoteReasoningUrl', 'noteFormattingRemoteUrl'],
  ['agentInferenceMode', 'chatAgentMode'],
  ['agentProvider', 'chatAgentProvider'],
  ['agentModel', 'chatAgentModel'],
  ['cloudAgentMode', 'chatAgentCloudMode'],
  ['remoteAgentUrl', 'chatAgentRemoteUrl'],
  ['agentKey', 'chatAgentKey'],
];

const modelScopes = ['cleanup', 'noteFormatting', 'chatAgent', 'dictationAgent'];
const hostedProviders = ['openai', 'anthropic', 'gemini', 'groq'];

/** Answers whether there were transcription or clean-up settings before this load. */
export function runLoadSteps(storage: SettingsStorage): boolean {
  // Has to precede migrateProviderSettings, which overwrites reasoningMode: a stored 'providers'
  // with azure and byok must reach the meetings unchanged, while dictation gets 'enterprise'.
  migrateMeetingFollowSettings(storage);
  pinLanguageAndTheme(storage);
  writeForcedPreferences(storage);
  removeLegacyTranscriptionKeys(storage);
  // Asked before the one-time steps, since these can write corvenaBaseUrl, remoteTranscriptionUrl
  // and useCleanupModel themselves.
  const hadTranscriptionSettings = [
    'corvenaBaseUrl',
    'cloudTranscriptionBaseUrl',
    'useCleanupModel',
    'useDictationAgent',
    'remoteTranscriptionUrl',
  ].some((key) => storage.getItem(key) !== null);
  once(storage, '_providerSettingsMigrated', migrateProviderSettings);
  once(storage, '_agentModeMigrated', migrateAgentMode);
  once(storage, '_promptsMigrated', migratePrompts);
  // Follows the steps that derive modes: they read the old names and leave their results under
  // them, and this one moves those on and deletes the old keys. The two calls after it know only
  // the new names.
  once(storage, '_llmScopeKeysMigrated', migrateLlmScopeKeys);
  migrateHostedModesToLocal(storage);
  normalizeHostedModes(storage);
  return hadTranscriptionSettings;
}

/** Runs a step unless its flag says that some window has done it. */
function once(storage: SettingsStorage, doneFlag: string, step: (storage: SettingsStorage) => void) {
  if (storage.getItem(doneFlag) === '1') return;
  step(storage);
  // Set only after the step, so one that throws is run again at the next load.
  storage.setItem(doneFlag, '1');
}

/** An empty text counts as nothing here. */
function setUnlessFilled(storage: SettingsStorage, key: string, value: string) {
  if (!storage.getItem(key)) storage.setItem(key, value);
}

/** Meetings once shared the dictation's settings; now they have their own. */
function migrateMeetingFollowSettings(storage: SettingsStorage) {
  for (const [followFlag, pairs] of Object.entries(followedSettings)) {
    // A missing flag counts as following. The copy replaces what meetings had, and the flag
    // written afterwards keeps later changes to dictation from reaching them.
    if (storage.getItem(followFlag) === 'false') continue;
    for (const [from, to] of pairs) {
      const value = storage.getItem(from);
      if (value !== null) storage.setItem(to, value);
    }
    storage.setItem(followFlag, 'false');
  }
}

/**
 * readSettings ignores the stored text of all three and returns these same values, so the two
 * places have to be changed together.
 */
export function pinLanguageAndTheme(storage: SettingsStorage): void {
  storage.setItem('uiLanguage', 'ru');
  storage.setItem('preferredLanguage', 'ru');
  storage.setItem('theme', 'auto');
}

export function writeForcedPreferences(storage: SettingsStorage): void {
  for (const key of [
    'pauseMediaOnDictation',
    'startMinimized',
    'notificationsEnabled',
    'notifyMeetingDetection',
    'notifyCalendarReminders',
    'notifyUpdates',
  ]) {
    storage.setItem(key, 'false');
  }
}

function removeLegacyTranscriptionKeys(storage: SettingsStorage) {
  storage.setItem('allowOpenAIFallback', 'false');
  storage.setItem('allowLocalFallback', 'false');
  for (const key of removedKeys) storage.removeItem(key);
}

function migrateProviderSettings(storage: SettingsStorage) {
  const address = storage.getItem('cloudTranscriptionBaseUrl');
  if (address) {
    setUnlessFilled(storage, 'corvenaBaseUrl', address);
    // The default address is nobody's own server, so it goes to corvenaBaseUrl alone; any other
    // goes to remoteTranscriptionUrl too.
    if (address !== DEFAULT_API_BASE) setUnlessFilled(storage, 'remoteTranscriptionUrl', address);
  }
  storage.setItem('reasoningMode', modeOf(storage, 'cloudReasoningMode', 'reasoningProvider'));
}

function migrateAgentMode(storage: SettingsStorage) {
  storage.setItem('agentInferenceMode', modeOf(storage, 'cloudAgentMode', 'agentProvider'));
}

/** The mode that says where a model runs, from the two settings that once said it together. */
function modeOf(storage: SettingsStorage, cloudModeKey: string, providerKey: string): string {
  // With byok, custom gives self-hosted, azure gives enterprise and openai gives local; with
  // another cloud mode, or none, the provider isn't looked at.
  if (storage.getItem(cloudModeKey) !== 'byok') return 'local';
  const provider = storage.getItem(providerKey) ?? '';
  if (provider === 'custom') return 'self-hosted';
  return ['bedrock', 'azure', 'vertex'].includes(provider) ? 'enterprise' : 'local';
}

function migratePrompts(storage: SettingsStorage) {
  // This prompt is kept as JSON, so "Tidy up" is stored with its quotes and loses them here, while
  // agentSystemPrompt is taken as plain text. Both old keys go even when they held nothing usable.
  const unified = parseText(storage.getItem('customUnifiedPrompt'));
  if (unified) {
    setUnlessFilled(storage, 'customPrompt.cleanup', unified);
    setUnlessFilled(storage, 'customPrompt.dictationAgent', unified);
  }
  storage.removeItem('customUnifiedPrompt');

  const agent = storage.getItem('agentSystemPrompt');
  if (agent) setUnlessFilled(storage, 'customPrompt.chatAgent', agent);
  storage.removeItem('agentSystemPrompt');
}

function parseText(json: string | null): string | undefined {
  try {
    const value: unknown = JSON.parse(json ?? '');
    return typeof value === 'string' ? value : undefined;
  } catch {
    return undefined;
  }
}

function migrateLlmScopeKeys(storage: SettingsStorage) {
  for (const [from, to] of renamedKeys) {
    const value = storage.getItem(from);
    // Unlike setUnlessFilled, this takes an empty text for a value: a cleanupModel that is there
    // but empty stays so, and the old value is lost with its key.
    if (value !== null && storage.getItem(to) === null) storage.setItem(to, value);
    storage.removeItem(from);
  }
}

/** We host no models any more: what used them runs on the user's own server, or on this machine. */
function migrateHostedModesToLocal(storage: SettingsStorage) {
  for (const scope of modelScopes) {
    if (!['providers', 'halvora'].includes(storage.getItem(`${scope}Mode`) ?? '')) continue;
    const provider = storage.getItem(`${scope}Provider`);
    if (provider === 'custom') {
      storage.setItem(`${scope}Mode`, 'self-hosted');
      const address = storage.getItem(`${scope}CloudBaseUrl`);
      if (address) setUnlessFilled(storage, `${scope}RemoteUrl`, address);
      continue;
    }
    storage.setItem(`${scope}Mode`, 'local');
    // openai with the model big becomes qwen with no model, whereas gemma with the model small
    // keeps both and only changes its mode.
    if (!provider || hostedProviders.includes(provider)) {
      storage.setItem(`${scope}Provider`, 'qwen');
      storage.setItem(`${scope}Model`, '');
    }
  }
}

function normalizeHostedModes(storage: SettingsStorage) {
  for (const scope of modelScopes) {
    // Checked for each scope apart from its mode, because the step before skips scopes whose mode
    // needs no change, and their cloud mode can still hold the old value.
    if (storage.getItem(`${scope}CloudMode`) === 'halvora') storage.setItem(`${scope}CloudMode`, 'byok');
  }
}

/** Keys to foreign services are the main process's business; earlier versions kept them here in the clear. */
export function purgeStoredApiKeys(storage: SettingsStorage): void {
  // Removed without a copy, so whatever still needs one of these must have read it before.
  for (const key of [
    'openaiApiKey',
    'anthropicApiKey',
    'geminiApiKey',
    'groqApiKey',
    'mistralApiKey',
    'customTranscriptionApiKey',
    'customReasoningApiKey',
    'cleanupCustomApiKey',
    'bedrockAccessKeyId',
    'bedrockSecretAccessKey',
    'bedrockSessionToken',
    'azureApiKey',
    'vertexApiKey',
  ]) {
    storage.removeItem(key);
  }
}
