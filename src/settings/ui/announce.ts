/*
 * Passes changed preferences on from this window to the main process through the bridge, one
 * handler for each setting that needs it. Not every setting has a handler, so a caller must allow
 * for none. Voice-activity settings go out one field at a time, and the cloud settings also share
 * a timer that delays writing them to a file. Without a bridge those calls are skipped, and a
 * rejected promise given to report is logged, not thrown.
 */
import { logger } from '../../base/ui/logger.ts';
import type { SpeechVadConfig } from '../../speech/common/speechVad.ts';
import type { SettingKey, SettingValues } from '../common/settings.ts';
import { i18n } from './i18n.ts';

/** Nobody waits for the answer: a failure leaves the preference as it was set. */
const report = (answer: Promise<unknown> | undefined, failure: string) =>
  answer?.catch((error) => logger.warn(failure, { error }, 'settings'));

/**
 * Sends just the field that changed, for example { threshold: 0.6 }, never the whole
 * configuration.
 */
const saveVad = (config: object) =>
  report(globalThis.bridge?.setSpeechVadConfig(config), 'Failed to save voice-activity settings');

/**
 * The field is named here because settings and config differ in their names: speechVadThreshold
 * goes out as threshold.
 */
const vadField = (field: keyof SpeechVadConfig) => (value: number) => saveVad({ [field]: value });

/** Of the last change, while the settings file waits for the next. */
let fileTimer: ReturnType<typeof setTimeout> | undefined;

/** These are typed letter by letter, so the file is written when they have settled. */
const cloudSetting =
  (member: keyof Bridge & `save${'Bedrock' | 'Azure' | 'Vertex'}${string}`) => (value: string) => {
    // The new value goes over at once; only the write to the file waits.
    report(globalThis.bridge?.[member](value), 'Failed to save a setting of a cloud');
    // One timer serves all cloud settings: a region typed at 0 ms and a profile at 600 ms end in a
    // single write at 1600 ms.
    clearTimeout(fileTimer);
    fileTimer = setTimeout(
      () => report(globalThis.bridge?.saveRuntimeConfigToEnv(), 'Failed to persist runtime config to .env'),
      1000,
    );
  };

/** What the main process hears when this window changes a preference. */
export const announce: { [K in SettingKey]?: (value: SettingValues[K]) => void } = {
  // This window changes its language without waiting for the main process, so it keeps the new one
  // even if the sync fails.
  uiLanguage(language) {
    void i18n.changeLanguage(language);
    report(globalThis.bridge?.setUiLanguage(language), 'Failed to sync UI language to main process');
  },
  dictationKey(key) {
    globalThis.bridge?.notifyHotkeyChanged(key);
    report(globalThis.bridge?.saveDictationKey(key), 'Failed to save the dictation hotkey');
  },
  activationMode: (mode) => globalThis.bridge?.notifyActivationModeChanged(mode),
  startMinimized: (minimized) => globalThis.bridge?.notifyStartMinimizedChanged(minimized),
  showDockIcon: (shown) =>
    report(globalThis.bridge?.setShowDockIcon(shown), 'Failed to update macOS Dock visibility'),
  dataRetentionEnabled: () =>
    void logger.info(
      'Data retention disabled — transcriptions and audio will not be saved',
      undefined,
      'settings',
    ),
  gcalPrimaryOnly: (primaryOnly) =>
    report(
      globalThis.bridge?.gcalSetPrimaryOnly(primaryOnly),
      'Failed to change which calendars are followed',
    ),
  speakerDiarizationEnabled: (enabled) =>
    report(
      globalThis.bridge?.setSpeakerDiarizationEnabled(enabled),
      'Failed to save whether voices are told apart',
    ),
  // The parameter's name is also the key that is sent, so renaming it would change the message.
  dictationSileroEnabled: (dictationSileroEnabled) => saveVad({ dictationSileroEnabled }),
  noteRecordingSileroEnabled: (noteRecordingSileroEnabled) => saveVad({ noteRecordingSileroEnabled }),
  meetingSileroEnabled: (meetingSileroEnabled) => saveVad({ meetingSileroEnabled }),
  speechVadThreshold: vadField('threshold'),
  speechVadMinSpeechDurationMs: vadField('minSpeechDurationMs'),
  speechVadMinSilenceDurationMs: vadField('minSilenceDurationMs'),
  speechVadMaxSpeechDurationS: vadField('maxSpeechDurationS'),
  speechVadSpeechPadMs: vadField('speechPadMs'),
  speechVadSamplesOverlap: vadField('samplesOverlap'),
  bedrockRegion: cloudSetting('saveBedrockRegion'),
  bedrockProfile: cloudSetting('saveBedrockProfile'),
  azureEndpoint: cloudSetting('saveAzureEndpoint'),
  azureDeploymentName: cloudSetting('saveAzureDeployment'),
  azureApiVersion: cloudSetting('saveAzureApiVersion'),
  vertexProject: cloudSetting('saveVertexProject'),
  vertexLocation: cloudSetting('saveVertexLocation'),
};
