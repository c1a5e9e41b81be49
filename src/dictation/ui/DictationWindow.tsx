import { useEffect, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import { DictationCapsule } from './capsule/DictationCapsule.tsx';
import type { Notice } from './recordingErrors.ts';
import { useAudioRecording } from './useAudioRecording.ts';
import './dictationWindow.css';

/** The overlay: runs the dictations, and is seen only while there is one. */
export function DictationWindow() {
  const { isRecording, isProcessing, audioLevel, cancelRecording } = useAudioRecording(tell);
  const isCapsuleHidden = useSyncExternalStore(followStorage, isCapsuleHiddenByUser);
  const phase = isRecording ? 'listening' : isProcessing ? 'transcribing' : undefined;
  const shownPhase = isCapsuleHidden ? undefined : phase;
  const [isCapsuleGone, setIsCapsuleGone] = useState(true);
  if (shownPhase && isCapsuleGone) setIsCapsuleGone(false);

  // What holds up the page comes before its first answer, from which on the hotkey works: later, somebody may speak.
  // For the same reason the capsule is always there, if only to draw nothing.
  useLayoutEffect(() => {
    new Audio().canPlayType('audio/wav'); // makes WebKit look for its sound plugins
  }, []);

  useEffect(() => {
    const { bridge } = globalThis;
    const askForPanel = () => void (shownPhase ? bridge?.showDictationPanel() : bridge?.hideDictationPanel());
    let frame = 0;
    // In each phase anew: a press of the hotkey that was too short to record has hidden it.
    if (shownPhase) askForPanel();
    // A window comes back with its last picture: that must be an empty one.
    else if (isCapsuleGone) frame = requestAnimationFrame(() => (frame = requestAnimationFrame(askForPanel)));
    // After sleep the main process has hidden it.
    const forget = bridge?.onSystemResumed(askForPanel);
    return () => {
      cancelAnimationFrame(frame);
      forget?.();
    };
  }, [shownPhase, isCapsuleGone]);

  useEffect(() => globalThis.bridge?.onCancelHotkeyPressed(() => void cancelRecording()), [cancelRecording]);

  useEffect(() => {
    const hideOnEscape = ({ key }: KeyboardEvent) => {
      if (key === 'Escape') void globalThis.bridge?.hideDictationPanel();
    };
    document.addEventListener('keydown', hideOnEscape);
    return () => document.removeEventListener('keydown', hideOnEscape);
  }, []);

  return (
    <main className="dictation-window">
      <DictationCapsule phase={shownPhase} audioLevel={audioLevel} onGone={() => setIsCapsuleGone(true)} />
    </main>
  );
}

/** The panel has no room for words. */
const tell = ({ title, description }: Notice) => globalThis.bridge.showNotice(title, description);

const isCapsuleHiddenByUser = () => localStorage.getItem('hideCapsule') === 'true';

function followStorage(onChange: () => void) {
  addEventListener('storage', onChange);
  return () => removeEventListener('storage', onChange);
}
