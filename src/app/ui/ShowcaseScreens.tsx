/*
 * Supplies the showcase with made-up permissions, engine states and meeting texts, and with small
 * wrappers that feed them to the real components. The constants are typed as the real hooks and
 * statuses are, so a change to those types shows up here when types are checked. Variants are
 * built by spreading a base object and overriding single fields, and later fields win. The
 * download card and the settings are the parts that change over time, each through state of its
 * own.
 */
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { validateHotkeyForSlot } from '../../hotkeys/ui/hotkeyValidation.ts';
import { AppLogo, BuildLabel } from '../../kit/ui/AppLogo.tsx';
import { MeetingCard } from '../../meetings/ui/MeetingNotificationWindow.tsx';
import type { Preview } from '../../meetings/ui/preview.ts';
import { PreviewCard } from '../../meetings/ui/TranscriptionPreviewWindow.tsx';
import type { ActivationMode } from '../../settings/common/settings.ts';
import { DailyDictationHeadline } from '../../settings/ui/DailyDictationHeadline.tsx';
import { DictationSettingsPanel } from '../../settings/ui/dictationSettings/DictationSettingsPanel.tsx';
import type { UsePermissionsReturn } from '../../settings/ui/permissions/usePermissions.ts';
import { CorvenaModelStatusCard } from '../../settings/ui/speechModel/CorvenaModelStatusCard.tsx';
import type { CorvenaSidecarStatus } from '../../speech/common/corvenaSidecarStatus.ts';

/**
 * The total for every model status here, so that the byte counts of the loaded and the downloading
 * states agree.
 */
const MODEL_BYTES = 892_000_000;
const DOWNLOAD_MS = 5200;
const PAUSE_MS = 700;

export const nothing = () => {};
/**
 * The asynchronous twin of nothing, for callbacks that must return a promise.
 */
const nothingLater = async () => {};

/**
 * Only the two grants vary. The request functions resolve without changing them, so a card stays
 * in the state it is meant to show whatever is pressed.
 */
export const makeStubPermissions = (microphone: boolean, accessibility: boolean): UsePermissionsReturn => ({
  micPermissionGranted: microphone,
  accessibilityPermissionGranted: accessibility,
  micPermissionError: null,
  pasteToolsInfo: null,
  isCheckingPasteTools: false,
  requestMicPermission: nothingLater,
  requestAccessibilityPermission: nothingLater,
  openMicPrivacySettings: nothingLater,
  openSoundInputSettings: nothingLater,
  checkPasteToolsAvailability: async () => null,
  setMicPermissionGranted: nothing,
  setAccessibilityPermissionGranted: nothing,
});

export const SHOWCASE_PERMISSIONS = {
  fresh: makeStubPermissions(false, false),
  partial: makeStubPermissions(true, false),
  granted: makeStubPermissions(true, true),
};

/** Nothing works yet, and nobody knows why. */
export const TROUBLED_PERMISSIONS: UsePermissionsReturn = {
  ...SHOWCASE_PERMISSIONS.fresh,
  micPermissionError: 'Микрофон не найден. Подключите его и попробуйте ещё раз.',
  pasteToolsInfo: {
    platform: 'linux',
    available: false,
    method: null,
    tools: [],
    requiresPermission: false,
    isWayland: true,
    recommendedInstall: 'wtype',
  },
};

/**
 * Common ground for the states in which the model is on disk. It lacks health, stage and progress,
 * which each user of it has to add.
 */
const loaded = {
  available: true,
  running: true,
  port: 38457,
  apiBaseUrl: 'http://127.0.0.1:38457',
  modelDownloadedBytes: MODEL_BYTES,
  modelTotalBytes: MODEL_BYTES,
  modelCacheComplete: true,
  modelName: 'Corvena e2e RNNT',
};

/**
 * The keys are shown as frame titles, and their order here is the order on the page.
 */
export const SHOWCASE_MODEL_STATES: Record<string, CorvenaSidecarStatus> = {
  'Memory Load': { ...loaded, healthStatus: 'loading', modelStage: 'loading', modelProgress: 99 },
  Unavailable: {
    ...loaded,
    available: false,
    running: false,
    port: null,
    apiBaseUrl: null,
    healthStatus: 'unavailable',
    modelStage: 'stopped',
    modelProgress: 0,
    modelDownloadedBytes: 0,
  },
  Ready: { ...loaded, healthStatus: 'ok', modelStage: 'ready', modelProgress: 100 },
};

/**
 * One object for both the model card and the health banner, so the two frames show the same
 * failure.
 */
export const FAILED_ENGINE: CorvenaSidecarStatus = {
  ...loaded,
  running: false,
  healthStatus: 'error',
  healthDetail: 'ONNX worker exited with code 1',
  modelStage: 'error',
  modelProgress: 43,
};

/**
 * The byte count is derived from the percentage, so the two can't disagree: 43 gives 383,560,000
 * of 892,000,000 bytes. There is no port or address, as the engine isn't running yet.
 */
export const makeDownloadingStatus = (percentage: number): CorvenaSidecarStatus => ({
  available: true,
  running: false,
  port: null,
  apiBaseUrl: null,
  healthStatus: 'starting',
  modelStage: 'downloading',
  modelProgress: percentage,
  modelDownloadedBytes: Math.round((MODEL_BYTES * percentage) / 100),
  modelTotalBytes: MODEL_BYTES,
  modelCacheComplete: false,
  modelName: 'Corvena',
});

/** Again and again. */
export function SimulatedDownloadCard() {
  const [percentage, setPercentage] = useState(0);
  // The empty dependency list starts one loop per mount. Each call of count stores the next
  // request in frame, so the cleanup cancels the one still pending; without it the loop would go
  // on after the card is gone.
  useEffect(() => {
    let start = performance.now();
    const count = (now: number) => {
      // A round lasts 5200 ms of counting and 700 ms of rest; once more than 5900 ms have passed
      // it begins anew from zero.
      if (now - start > DOWNLOAD_MS + PAUSE_MS) start = now;
      // Halfway, at 2600 ms, this is 99 * 0.5 = 49.5, rounded to 50. The inner minimum holds the
      // value at 99 during the rest, so it never reaches 100.
      setPercentage(Math.round(99 * Math.min((now - start) / DOWNLOAD_MS, 1)));
      frame = requestAnimationFrame(count);
    };
    let frame = requestAnimationFrame(count);
    return () => cancelAnimationFrame(frame);
  }, []);
  return <CorvenaModelStatusCard status={makeDownloadingStatus(percentage)} restart={nothing} />;
}

const DEVICES = [
  { deviceId: 'default', label: 'Системный', isBuiltIn: false },
  { deviceId: 'builtin', label: 'MacBook Pro Microphone (Built-in)', isBuiltIn: true },
];

/** The settings, kept by nobody. */
export function ShowcaseGeneralSettings() {
  // The translator is needed for the hotkey validation, which is the real one, so a refused
  // shortcut is explained as in the application.
  const { t } = useTranslation();
  const [hideCapsule, setHideCapsule] = useState(false);
  const [showDockIcon, setShowDockIcon] = useState(true);
  const [audioCuesEnabled, setAudioCuesEnabled] = useState(true);
  const [activationMode, setActivationMode] = useState<ActivationMode>('push');
  // The switches and the mode work because their setters are passed on. The key and the microphone
  // are fixed values with handlers that store nothing, so a choice there doesn't last.
  return (
    <section className="panel-column">
      <AppLogo showBuildLabel={false} />
      <DailyDictationHeadline />
      <DictationSettingsPanel
        dictationKey="CmdOrCtrl+Shift"
        onHotkeyChange={async () => true}
        onFnConflictWarning={nothing}
        validateHotkey={(hotkey) => validateHotkeyForSlot(hotkey, {}, t)}
        activationMode={activationMode}
        onActivationModeChange={setActivationMode}
        preferBuiltInMic={false}
        selectedMicDeviceId=""
        onPreferBuiltInChange={nothing}
        onDeviceSelect={nothing}
        devicesOverride={DEVICES}
        hideCapsule={hideCapsule}
        onHideCapsuleChange={setHideCapsule}
        showDockIcon={showDockIcon}
        onShowDockIconChange={setShowDockIcon}
        audioCuesEnabled={audioCuesEnabled}
        onAudioCuesEnabledChange={setAudioCuesEnabled}
      />
      <BuildLabel size="small" />
    </section>
  );
}

export const ShowcaseMeetingCard = () => (
  <div className="showcase-floating showcase-meeting">
    <MeetingCard isVisible onRespond={nothing} />
  </div>
);

const SAID = 'Завтра в десять созвон с командой, потом обед.';
/**
 * One entry for each phase, which also serves as the React key below, so a phase may appear only
 * once. While listening there is no text yet; the later phases share one sentence, which makes
 * their looks easy to compare.
 */
const PREVIEWS: Preview[] = [
  { phase: 'listening', text: '', isCopied: false, countdown: 0 },
  { phase: 'live', text: SAID, isCopied: false, countdown: 0 },
  { phase: 'cleanup', text: SAID, isCopied: false, countdown: 0 },
  { phase: 'final', text: SAID, isCopied: true, countdown: 0 },
];

export const ShowcasePreviews = () =>
  PREVIEWS.map((preview) => (
    <div key={preview.phase} className="showcase-floating">
      <PreviewCard {...preview} onCopy={nothing} onClose={nothing} />
    </div>
  ));
