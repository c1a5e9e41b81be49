import { create } from 'zustand';
import { runLoadSteps } from '../common/loadSteps.ts';
import {
  type GoogleCalendarAccount,
  PROMPT_KIND_LIST,
  type PromptKind,
  readSettings,
  type SettingKey,
  type SettingValues,
  settingKeys,
  settings,
  toStoredText,
} from '../common/settings.ts';
import { announce } from './announce.ts';

type Setters = { [K in SettingKey as `set${Capitalize<K>}`]: (value: SettingValues[K]) => void };

export interface SettingsState extends SettingValues, Setters {
  /** Both follow from `gcalAccounts`. */
  gcalConnected: boolean;
  gcalEmail: string;
  /** An empty one means the built-in prompt of the interface language. */
  customPrompts: Record<PromptKind, string>;
  setCustomPrompt(kind: PromptKind, text: string): void;
  updateTranscriptionSettings(changes: Partial<SettingValues>): void;
  updateCleanupSettings(changes: Partial<SettingValues>): void;
  updateChatAgentSettings(changes: Partial<SettingValues>): void;
}

/** Shared by all windows; absent where there is no page, as in a test of something else. */
export const storage: Storage | undefined = globalThis.window?.localStorage;

/** Whether this is no first start. Earlier versions' settings are put in order before the store reads them. */
export const hadTranscriptionSettings = storage !== undefined && runLoadSteps(storage);

const setterName = (key: string) => `set${key.charAt(0).toUpperCase()}${key.slice(1)}`;

const calendarState = (accounts: GoogleCalendarAccount[]) => ({
  gcalAccounts: accounts,
  gcalConnected: accounts.length > 0,
  gcalEmail: accounts[0]?.email ?? '',
});

/** A value with what follows from it. */
export const stateWith = <K extends SettingKey>(key: K, value: SettingValues[K]): Partial<SettingsState> =>
  key === 'gcalAccounts'
    ? calendarState(value as GoogleCalendarAccount[])
    : ({ [key]: value } as Partial<SettingsState>);

/** Each window has its own store; `startupSync.ts` keeps them and the main process in step. */
export const useSettingsStore = create<SettingsState>()((set, get) => {
  function setValue<K extends SettingKey>(key: K, given: SettingValues[K]) {
    const value = (settings[key].accept as (value: SettingValues[K]) => SettingValues[K])(given);
    // Nothing new for the settings file, which this one would rewrite.
    if (key === 'startMinimized' && get()[key] === value) return;
    storage?.setItem(key, toStoredText(value));
    set(stateWith(key, value));
    announce[key]?.(value);
  }

  const setters = Object.fromEntries(
    settingKeys.map((key) => [setterName(key), (value: SettingValues[typeof key]) => setValue(key, value)]),
  ) as Setters;

  const updater = (keys: readonly SettingKey[]) => (changes: Partial<SettingValues>) => {
    for (const key of keys) {
      const value = changes[key];
      if (value !== undefined) setValue(key, value);
    }
  };

  const values = readSettings(storage);
  return {
    ...values,
    ...calendarState(values.gcalAccounts),
    customPrompts: Object.fromEntries(
      PROMPT_KIND_LIST.map((kind) => [kind, storage?.getItem(`customPrompt.${kind}`) ?? '']),
    ) as Record<PromptKind, string>,
    ...setters,
    setCustomPrompt(kind, text) {
      storage?.setItem(`customPrompt.${kind}`, text);
      set({ customPrompts: { ...get().customPrompts, [kind]: text } });
    },
    updateTranscriptionSettings: updater([
      'uiLanguage',
      'allowOpenAIFallback',
      'allowLocalFallback',
      'preferredLanguage',
      'corvenaBaseUrl',
      'showTranscriptionPreview',
    ]),
    updateCleanupSettings: updater([
      'useCleanupModel',
      'useDictationAgent',
      'cleanupModel',
      'cleanupProvider',
      'cleanupCloudBaseUrl',
      'cleanupCloudMode',
    ]),
    updateChatAgentSettings: updater([
      'chatAgentModel',
      'chatAgentProvider',
      'chatAgentKey',
      'chatAgentCloudMode',
    ]),
  };
});

/** The preferences as they are now, for code outside the views. */
export const getSettings = useSettingsStore.getState;

/** Stores and takes over several values at once, and tells nobody. */
export function writeSettingsBatch(changes: Partial<SettingValues>): void {
  for (const [key, value] of Object.entries(changes)) storage?.setItem(key, toStoredText(value));
  if (Object.keys(changes).length > 0) useSettingsStore.setState(changes);
}
