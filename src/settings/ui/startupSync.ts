/*
 * Settles at startup which preferences hold, then keeps this window's store in step with the
 * storage and the main process. Listeners are attached first; after that a list of steps runs in
 * order, some fetching a value from the main process, others sending it what the store holds. What
 * arrives from outside goes straight into the store and not through its setters, so it isn't
 * announced back. Language and theme are the exception to following: a change to them only makes
 * the fixed values be set again.
 */
import { logger } from '../../base/ui/logger.ts';
import type { CorvenaSidecarStatus } from '../../speech/common/corvenaSidecarStatus.ts';
import { pinLanguageAndTheme, purgeStoredApiKeys, writeForcedPreferences } from '../common/loadSteps.ts';
import { LOCAL_SPEECH_FLAG, localSpeechDefaults } from '../common/localSpeech.ts';
import {
  followStoredText,
  isSettingKey,
  normalizeActivationMode,
  PROMPT_KIND_LIST,
  type SettingValues,
  toStoredText,
} from '../common/settings.ts';
import { i18n } from './i18n.ts';
import {
  getSettings,
  hadTranscriptionSettings,
  stateWith,
  storage,
  useSettingsStore,
  writeSettingsBatch,
} from './settingsStore.ts';

const setState = useSettingsStore.setState;

/**
 * Per window, and never reset: a second run would attach every listener twice.
 */
let started = false;

/**
 * Brings this window and the main process to the same preferences, and follows what other windows and the main
 * process change. The steps run one after the other; one that fails doesn't keep the next from running.
 */
export async function initializeSettings(): Promise<void> {
  // A second call returns at once, even while the first is still at work, so its promise doesn't
  // tell that the steps are done.
  if (started || !storage) return;
  started = true;
  purgeStoredApiKeys(storage);
  // First, so that nothing is missed that changes while the steps run.
  followChanges(storage);
  if (globalThis.bridge) {
    for (const [failure, step] of startupSteps(globalThis.bridge, storage)) {
      try {
        // Called inside the `try`, so a step that throws before it returns a promise is caught as
        // well.
        await step();
      } catch (error) {
        void logger.warn(failure, { error }, 'settings');
      }
    }
  }
}

type Step = [failure: string, step: () => Promise<unknown>];

/**
 * Each step reads the settings when it runs, not when this list is made, so later ones send what
 * earlier ones have settled.
 */
const startupSteps = (bridge: typeof globalThis.bridge, storage: Storage): Step[] => [
  [
    'Failed to sync dictation key on startup',
    async () => {
      // Only fills a gap. It has to run before the next step, which puts a key into the store
      // without storing it: after that, this check would find a key and the storage would get
      // none.
      if (getSettings().dictationKey) return;
      const dictationKey = await bridge.getDictationKey();
      if (dictationKey) writeSettingsBatch({ dictationKey });
    },
  ],
  [
    'Failed to sync active dictation key on startup',
    async () => {
      // The stored key stays the one that the user chose; this one may be a fallback.
      const dictationKey = await bridge.getActiveDictationKey();
      if (dictationKey) setState({ dictationKey });
    },
  ],
  [
    'Failed to sync runtime settings on startup',
    async () => {
      // Asks the storage, because the value in the store doesn't tell whether a mode was ever
      // written down.
      if (storage.getItem('activationMode') === null) {
        writeSettingsBatch({ activationMode: normalizeActivationMode(await bridge.getActivationMode()) });
      }
      // Read after the batch above, so a mode just taken over from the main process is the one
      // that goes back to it.
      const { activationMode } = getSettings();
      writeForcedPreferences(storage);
      await bridge.saveActivationMode(activationMode);
      bridge.notifyActivationModeChanged(activationMode);
      // Here the main process has the say. Only null or undefined becomes true; an answer of false
      // stays false.
      writeSettingsBatch({ showDockIcon: (await bridge.getShowDockIcon()) ?? true });
    },
  ],
  [
    'Failed to sync UI language on startup',
    async () => {
      await pin(storage);
      await bridge.setUiLanguage('ru');
    },
  ],
  [
    'Failed to read Corvena sidecar status',
    async () => applyLocalAsrDefaults(await bridge.getCorvenaSidecarStatus()),
  ],
  [
    'Failed to sync meeting detection preferences on startup',
    () => {
      const { meetingProcessDetection, meetingAudioDetection } = getSettings();
      return bridge.meetingDetectionSetPreferences({
        processDetection: meetingProcessDetection,
        audioDetection: meetingAudioDetection,
      });
    },
  ],
  [
    'Failed to sync notification preferences on startup',
    () => {
      const { notificationsEnabled, notifyMeetingDetection, notifyCalendarReminders, notifyUpdates } =
        getSettings();
      return bridge.syncNotificationPreferences({
        notificationsEnabled,
        notifyMeetingDetection,
        notifyCalendarReminders,
        notifyUpdates,
      });
    },
  ],
  [
    'Failed to sync gcal primary-only on startup',
    () => bridge.gcalSetPrimaryOnly(getSettings().gcalPrimaryOnly),
  ],
  [
    'Failed to sync speaker diarization preference on startup',
    () => bridge.setSpeakerDiarizationEnabled(getSettings().speakerDiarizationEnabled),
  ],
  [
    'Failed to sync speech VAD config on startup',
    () => {
      // One snapshot for all fields. The receiver's names lack the `speechVad` prefix that the
      // settings carry.
      const now = getSettings();
      return bridge.setSpeechVadConfig({
        dictationSileroEnabled: now.dictationSileroEnabled,
        noteRecordingSileroEnabled: now.noteRecordingSileroEnabled,
        meetingSileroEnabled: now.meetingSileroEnabled,
        threshold: now.speechVadThreshold,
        minSpeechDurationMs: now.speechVadMinSpeechDurationMs,
        minSilenceDurationMs: now.speechVadMinSilenceDurationMs,
        maxSpeechDurationS: now.speechVadMaxSpeechDurationS,
        speechPadMs: now.speechVadSpeechPadMs,
        samplesOverlap: now.speechVadSamplesOverlap,
      });
    },
  ],
  ['Failed to sync startup preferences', () => bridge.syncStartupPreferences({})],
];

/** Points dictation at the engine of this machine, wherever it now answers. */
export function applyLocalAsrDefaults(status: CorvenaSidecarStatus): void {
  // Runs for the startup step and again for each status that the main process sends. When
  // `localSpeechDefaults` has nothing to change, neither the flag nor the settings are touched.
  if (!storage) return;
  const changes = localSpeechDefaults(storage, status, hadTranscriptionSettings);
  if (!changes) return;
  storage.setItem(LOCAL_SPEECH_FLAG, '1');
  writeSettingsBatch(changes);
}

const pinnedKeys = ['uiLanguage', 'preferredLanguage', 'theme'];

/**
 * Three places must agree: the storage, this window's store and the texts on show. The answer is
 * the promise of the language change, which the startup step waits for and the listeners don't.
 */
function pin(storage: Storage): Promise<unknown> {
  pinLanguageAndTheme(storage);
  setState({ uiLanguage: 'ru', preferredLanguage: 'ru', theme: 'auto' });
  return i18n.changeLanguage('ru');
}

function followChanges(storage: Storage) {
  window.addEventListener('storage', ({ key, newValue, storageArea }) => {
    // The browser sends this event only for changes made in other windows. The key is null when
    // the whole storage was cleared and the new value is null when an entry was removed; in both
    // cases the store keeps what it has.
    if (key === null || newValue === null || storageArea !== storage) return;
    if (pinnedKeys.includes(key)) {
      void pin(storage);
    } else if (key.startsWith('customPrompt.')) {
      // The whole key must match, so an unknown kind behind the prefix is ignored.
      const kind = PROMPT_KIND_LIST.find((kind) => key === `customPrompt.${kind}`);
      if (kind) setState(({ customPrompts }) => ({ customPrompts: { ...customPrompts, [kind]: newValue } }));
    } else if (isSettingKey(key)) {
      setState((state) => stateWith(key, followStoredText(key, newValue, state[key])));
    }
  });

  const { bridge } = globalThis;
  bridge?.onCorvenaSidecarStatus(applyLocalAsrDefaults);
  // Goes into the store alone, as in the startup step, so that the stored key remains the chosen
  // one.
  bridge?.onDictationKeyActive((dictationKey) => setState({ dictationKey }));
  bridge?.onSettingUpdated(({ key, value }) => {
    if (pinnedKeys.includes(key)) {
      void pin(storage);
    } else if (isSettingKey(key)) {
      // Writing it down also reaches the other windows, through their `storage` listeners; this
      // window gets no such event and sets its store itself.
      storage.setItem(key, toStoredText(value));
      setState(stateWith(key, value as SettingValues[typeof key]));
    }
  });
}
