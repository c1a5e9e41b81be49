import { useCallback, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { logger } from '../../base/ui/logger.ts';
import { trackTelemetryEvent } from '../../base/ui/telemetry.ts';
import { i18n } from '../../settings/ui/i18n.ts';
import { getSettings } from '../../settings/ui/settingsStore.ts';
import { type MeterReading, normalizeAudioLevel, smoothAudioLevel } from './audioLevel.ts';
import { AudioManager } from './audioManager.ts';
import { resumeCapture } from './capture.ts';
import { playStartCue, playStopCue } from './cues.ts';
import { type ActivationMode, DictationSession } from './dictationSession.ts';
import { type Notify, type RecordingError, toNotice } from './recordingErrors.ts';

const LEVEL_LOG_INTERVAL_MS = 1000;
const CANCEL_KEY = 'Escape';
/** A press so soon after the one that ended a dictation is a second one by accident. */
const SHORTEST_PAUSE_MS = 300;

const idle = { isRecording: false, isProcessing: false };

/** Lets the hotkey start and stop dictations as long as the view is there. `toast` shows what went wrong. */
export function useAudioRecording(toast?: Notify) {
  const [state, setState] = useState(idle);
  const [audioLevel, setAudioLevel] = useState(0);
  const recorder = useRef<AudioManager>(null);
  const notify = useEffectEvent<Notify>((notice) => toast?.(notice));

  // Before the page is free to do anything else, so that no press of the hotkey finds nobody.
  useLayoutEffect(() => {
    const { bridge } = globalThis;
    if (!bridge) return;
    const logLevel = createLevelLog();
    const manager = new AudioManager({
      onStateChange(state) {
        setState(state);
        if (!state.isRecording) setAudioLevel(0);
      },
      onAudioLevel(reading) {
        if (!manager.getState().isRecording) return; // the last words, which come a moment later
        logLevel(reading);
        setAudioLevel((level) => smoothAudioLevel(level, normalizeAudioLevel(reading)));
      },
      onMicrophoneGone: stop,
      onError: (error) => reportMicrophoneError(error, notify),
    });
    recorder.current = manager;

    let session: DictationSession | undefined;
    async function start(activationMode: ActivationMode) {
      const hasBegun = await manager.startRecording(() => {
        session = new DictationSession(activationMode, notify);
        return session;
      });
      const { isRecording, isProcessing } = manager.getState();
      if (hasBegun) void playStartCue();
      else if (activationMode === 'hold' && !isRecording && !isProcessing) void bridge?.hideDictationPanel();
    }
    function stop() {
      if (!manager.stopRecording()) return;
      void bridge.stopDictationPreview();
      void playStopCue();
    }
    async function finishForDeadPage() {
      for (const recording of await bridge.takeUnfinishedRecordings())
        void manager.transcribe(resumeCapture(recording), new DictationSession('unknown', notify));
      if (await bridge.isHeldToDictate()) void start('hold');
    }
    void finishForDeadPage();
    let endedAt = Number.NEGATIVE_INFINITY;
    const subscriptions = [
      bridge.onOpenMicrophone(() => manager.listen()),
      bridge.onCloseMicrophone(() => manager.forget()),
      bridge.onToggleDictation(() => {
        if (manager.getState().isRecording) {
          endedAt = performance.now();
          stop();
        } else if (performance.now() - endedAt < SHORTEST_PAUSE_MS) manager.forget();
        else void start('toggle');
      }),
      bridge.onStartDictation(() => void start('hold')),
      bridge.onHotkeyTouched(() => session?.expectNothing()),
      bridge.onStopDictation(stop),
    ];
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
      manager.cleanup();
    };
  }, []);

  // The key is taken from all applications, so only while there is something to cancel. A page that died while
  // recording left it taken: the first run gives it back.
  const { isRecording } = state;
  useEffect(() => {
    if (isRecording) void globalThis.bridge?.registerCancelHotkey(CANCEL_KEY);
    else void globalThis.bridge?.unregisterCancelHotkey();
  }, [isRecording]);

  // Until the last text is there, since the next dictation may begin before it.
  const isDictating = isRecording || state.isProcessing;
  useEffect(() => {
    if (!isDictating || !getSettings().pauseMediaOnDictation) return;
    void globalThis.bridge?.pauseMediaPlayback();
    return () => void globalThis.bridge?.resumeMediaPlayback();
  }, [isDictating]);

  const cancelRecording = useCallback(() => recorder.current?.cancelRecording(), []);
  const cancelProcessing = useCallback(() => recorder.current?.cancelProcessing(), []);
  return { ...state, audioLevel, cancelRecording, cancelProcessing };
}

function createLevelLog() {
  let lastAt = 0;
  return (reading: MeterReading) => {
    if (Date.now() - lastAt <= LEVEL_LOG_INTERVAL_MS) return;
    lastAt = Date.now();
    const [rms, peak] = [reading.rms.toFixed(4), reading.peak.toFixed(4)];
    const audioLevel = normalizeAudioLevel(reading).toFixed(3);
    void logger.info('Audio level sample', { rms, peak, audioLevel }, 'audio');
  };
}

function reportMicrophoneError(error: RecordingError, notify: Notify) {
  const notice = toNotice(error, i18n.t);
  void trackTelemetryEvent('error_occurred', {
    session_id: null,
    error_area: 'microphone',
    error_code: error.code ?? error.title,
    safe_message: notice.title,
  });
  notify(notice);
}
