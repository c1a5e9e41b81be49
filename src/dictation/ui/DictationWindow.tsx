import { useEffect, useSyncExternalStore } from 'react';
import { DictationCapsule } from './capsule/DictationCapsule.tsx';
import { prepareCapsule } from './capsule/prepareCapsule.ts';
import { useAudioRecording } from './useAudioRecording.ts';
import './dictationWindow.css';

/** The overlay: runs the dictations, and is seen only while there is one. */
export function DictationWindow() {
  const { isRecording, isProcessing, audioLevel, cancelRecording } = useAudioRecording();
  const isCapsuleHidden = useSyncExternalStore(followStorage, isCapsuleHiddenByUser);
  const isShown = (isRecording || isProcessing) && !isCapsuleHidden;

  useEffect(prepareCapsule, []);

  useEffect(() => {
    const { bridge } = globalThis;
    const askForPanel = () => void (isShown ? bridge?.showDictationPanel() : bridge?.hideDictationPanel());
    askForPanel();
    // After sleep the main process has hidden it.
    return bridge?.onSystemResumed(askForPanel);
  }, [isShown]);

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
      {isShown && (
        <DictationCapsule phase={isProcessing ? 'transcribing' : 'listening'} audioLevel={audioLevel} />
      )}
    </main>
  );
}

const isCapsuleHiddenByUser = () => localStorage.getItem('hideCapsule') === 'true';

function followStorage(onChange: () => void) {
  addEventListener('storage', onChange);
  return () => removeEventListener('storage', onChange);
}
