import type { SettingKey, SettingValues } from '../../settings/common/settings.ts';
import { getSettings } from '../../settings/ui/settingsStore.ts';

const storeKeys = <Name extends string>(name: Name) =>
  ({
    mode: `${name}Mode`,
    provider: `${name}Provider`,
    model: `${name}Model`,
    cloudMode: `${name}CloudMode`,
    cloudBaseUrl: `${name}CloudBaseUrl`,
    remoteUrl: `${name}RemoteUrl`,
    disableThinking: `${name}DisableThinking`,
  }) as const;

/** What language models are used for, and the settings that tell which one does it. */
export const INFERENCE_SCOPES = {
  dictationCleanup: { storeKeys: storeKeys('cleanup') },
  /** A command spoken to the agent by its name. */
  dictationAgent: { storeKeys: storeKeys('dictationAgent') },
  noteFormatting: { storeKeys: storeKeys('noteFormatting'), fallbackScope: 'dictationCleanup' },
  chatIntelligence: { storeKeys: storeKeys('chatAgent') },
} as const satisfies Record<string, { storeKeys: Record<string, SettingKey>; fallbackScope?: string }>;

export type InferenceScope = keyof typeof INFERENCE_SCOPES;

type Keys = (typeof INFERENCE_SCOPES)['dictationCleanup']['storeKeys'];
export type InferenceSettings = { [K in keyof Keys]: SettingValues[Keys[K]] };

/** The settings of a scope as they are now; where it names no model of its own, those of the one it falls back to. */
export function readInferenceScope(name: InferenceScope): InferenceSettings {
  const scope = INFERENCE_SCOPES[name];
  const settings = getSettings();
  if ('fallbackScope' in scope && !settings[scope.storeKeys.model])
    return readInferenceScope(scope.fallbackScope);
  return Object.fromEntries(
    Object.entries(scope.storeKeys).map(([name, key]) => [name, settings[key]]),
  ) as InferenceSettings;
}
