import { clampVadField, type SpeechVadField } from '../../speech/common/speechVad.ts';

/** Where the windows keep preferences: one text for each, under the preference's own name. */
export type SettingsStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

export type ActivationMode = 'tap' | 'push';
/** Where a language model runs. */
export type InferenceMode = 'local' | 'self-hosted' | 'enterprise';
export interface GoogleCalendarAccount {
  email: string;
}

interface Setting<T> {
  /** The value of a stored text; null when there is none. */
  read(text: string | null): T;
  /** What is kept of a value that somebody sets. */
  accept(value: T): T;
  /** Where earlier versions kept it. */
  formerKey?: string;
}

const asGiven = <T>(value: T): T => value;

const text = (initial = '', formerKey?: string): Setting<string> => ({
  read: (stored) => stored ?? initial,
  accept: asGiven,
  formerKey,
});

/** A text that isn't a flag's counts as never stored. */
const flag = (initial: boolean): Setting<boolean> => ({
  read: (stored) => (initial ? stored !== 'false' : stored === 'true'),
  accept: asGiven,
});

const choice = <T extends string>(choices: readonly T[], initial: T): Setting<T> => ({
  read: (stored) => choices.find((choice) => choice === stored) ?? initial,
  accept: asGiven,
});

/** This edition doesn't leave these to the user. */
const pinned = <T>(value: T): Setting<T> => ({ read: () => value, accept: () => value });

export const normalizeActivationMode = (mode: unknown): ActivationMode => (mode === 'tap' ? 'tap' : 'push');

const inferenceModes: readonly string[] = ['local', 'self-hosted', 'enterprise'] satisfies InferenceMode[];
const asInferenceMode = (mode: string | null) =>
  (mode && inferenceModes.includes(mode) ? mode : 'local') as InferenceMode;
const inferenceMode: Setting<InferenceMode> = { read: asInferenceMode, accept: asInferenceMode };

/** Models hosted by us are gone; what used them goes on with the user's own key. */
const withoutHosting = (mode: string) => (mode === 'halvora' ? 'byok' : mode);
const cloudMode = (initial: string): Setting<string> => ({
  read: (stored) => withoutHosting(stored ?? initial),
  accept: withoutHosting,
});

const speechVad = (field: SpeechVadField, formerKey: string): Setting<number> => ({
  read: (stored) => clampVadField(field, stored),
  accept: (value) => clampVadField(field, value),
  formerKey,
});

function readAccounts(stored: string | null): GoogleCalendarAccount[] {
  try {
    const accounts: unknown = JSON.parse(stored ?? '');
    return Array.isArray(accounts) ? accounts : [];
  } catch {
    return [];
  }
}

/** Where requests go while nobody has chosen an address. */
export const DEFAULT_API_BASE = 'https://api.openai.com/v1';

/** Every preference, with its default and what it may hold. */
export const settings = {
  uiLanguage: pinned('ru'),
  preferredLanguage: pinned('ru'),
  theme: pinned<'light' | 'dark' | 'auto'>('auto'),

  corvenaBaseUrl: text(DEFAULT_API_BASE, 'cloudTranscriptionBaseUrl'),
  remoteTranscriptionUrl: text(),
  meetingCorvenaBaseUrl: text('', 'meetingCloudTranscriptionBaseUrl'),
  meetingRemoteTranscriptionUrl: text(),
  allowOpenAIFallback: pinned(false),
  allowLocalFallback: pinned(false),
  showTranscriptionPreview: flag(false),

  /** The store may show another one: the key that is really registered. */
  dictationKey: text(),
  activationMode: {
    read: normalizeActivationMode,
    accept: normalizeActivationMode,
  } as Setting<ActivationMode>,
  meetingKey: text(),
  meetingHotkeyLayoutMode: choice(['side-panel', 'full-width'], 'full-width'),
  chatAgentKey: text(),

  preferBuiltInMic: flag(true),
  selectedMicDeviceId: text(),
  /** By which it is found again when its id has changed. */
  selectedMicLabel: text(),
  hideCapsule: flag(false),
  showDockIcon: flag(true),
  audioCuesEnabled: flag(true),

  telemetryEnabled: pinned(false),
  audioRetentionDays: pinned(0),
  dataRetentionEnabled: pinned(false),
  pauseMediaOnDictation: pinned(false),
  startMinimized: pinned(false),
  notificationsEnabled: pinned(false),
  notifyMeetingDetection: pinned(false),
  notifyCalendarReminders: pinned(false),
  notifyUpdates: pinned(false),

  gcalAccounts: { read: readAccounts, accept: asGiven } as Setting<GoogleCalendarAccount[]>,
  gcalPrimaryOnly: flag(true),

  meetingProcessDetection: flag(true),
  meetingAudioDetection: flag(true),
  speakerDiarizationEnabled: flag(true),

  dictationSileroEnabled: flag(true),
  noteRecordingSileroEnabled: flag(true),
  meetingSileroEnabled: flag(true),
  speechVadThreshold: speechVad('threshold', 'whisperVadThreshold'),
  speechVadMinSpeechDurationMs: speechVad('minSpeechDurationMs', 'whisperVadMinSpeechDurationMs'),
  speechVadMinSilenceDurationMs: speechVad('minSilenceDurationMs', 'whisperVadMinSilenceDurationMs'),
  speechVadMaxSpeechDurationS: speechVad('maxSpeechDurationS', 'whisperVadMaxSpeechDurationS'),
  speechVadSpeechPadMs: speechVad('speechPadMs', 'whisperVadSpeechPadMs'),
  speechVadSamplesOverlap: speechVad('samplesOverlap', 'whisperVadSamplesOverlap'),

  autoGenerateNoteTitle: flag(true),
  noteFilesEnabled: flag(false),
  noteFilesPath: text(),

  useCleanupModel: flag(false),
  useDictationAgent: flag(false),

  cleanupMode: inferenceMode,
  cleanupProvider: text('qwen'),
  cleanupModel: text(),
  cleanupCloudMode: cloudMode('byok'),
  cleanupCloudBaseUrl: text(DEFAULT_API_BASE),
  cleanupRemoteUrl: text(),
  cleanupDisableThinking: flag(true),

  dictationAgentMode: inferenceMode,
  dictationAgentProvider: text(),
  dictationAgentModel: text(),
  dictationAgentCloudMode: cloudMode(''),
  dictationAgentCloudBaseUrl: text(),
  dictationAgentRemoteUrl: text(),
  dictationAgentDisableThinking: flag(true),

  noteFormattingMode: inferenceMode,
  noteFormattingProvider: text(),
  noteFormattingModel: text(),
  noteFormattingCloudMode: cloudMode(''),
  noteFormattingCloudBaseUrl: text(),
  noteFormattingRemoteUrl: text(),
  noteFormattingDisableThinking: flag(true),

  chatAgentMode: inferenceMode,
  chatAgentProvider: text('qwen'),
  chatAgentModel: text(),
  chatAgentCloudMode: cloudMode('byok'),
  chatAgentCloudBaseUrl: text(),
  chatAgentRemoteUrl: text(),
  chatAgentDisableThinking: flag(true),

  bedrockAuthMode: text('sso'),
  bedrockRegion: text('us-east-1'),
  bedrockProfile: text(),
  azureEndpoint: text(),
  azureDeploymentName: text(),
  azureApiVersion: text('2024-10-21'),
  vertexAuthMode: text('adc'),
  vertexProject: text(),
  vertexLocation: text('us-central1'),
};

type Settings = typeof settings;
export type SettingKey = keyof Settings;
export type SettingValues = { [K in SettingKey]: ReturnType<Settings[K]['read']> };

export const settingKeys = Object.keys(settings) as SettingKey[];
export const isSettingKey = (key: string): key is SettingKey => Object.hasOwn(settings, key);

export const toStoredText = (value: unknown): string =>
  typeof value === 'object' ? JSON.stringify(value) : String(value);

/** Reads every preference, and moves those that an earlier version kept elsewhere. */
export function readSettings(storage?: SettingsStorage): SettingValues {
  const read = (key: SettingKey) => {
    const { formerKey, read }: Setting<unknown> = settings[key] as Setting<unknown>;
    const former = formerKey && storage?.getItem(formerKey);
    if (storage && formerKey && typeof former === 'string' && storage.getItem(key) === null) {
      storage.setItem(key, former);
      storage.removeItem(formerKey);
    }
    return read(storage?.getItem(key) ?? null);
  };
  return Object.fromEntries(settingKeys.map((key) => [key, read(key)])) as unknown as SettingValues;
}

/** What another window stored, as a value like the current one; a text that is no number changes nothing. */
export function followStoredText<K extends SettingKey>(key: K, stored: string, current: SettingValues[K]) {
  const follow = (): unknown => {
    if (typeof current === 'boolean') return stored === 'true';
    if (typeof current === 'number') {
      const number = Number.parseFloat(stored);
      return Number.isNaN(number) ? current : number;
    }
    return key === 'gcalAccounts' ? readAccounts(stored) : stored;
  };
  return follow() as SettingValues[K];
}

/** The user's own texts in place of the built-in prompts. */
export const PROMPT_KIND_LIST = ['cleanup', 'dictationAgent', 'chatAgent'] as const;
export type PromptKind = (typeof PROMPT_KIND_LIST)[number];
