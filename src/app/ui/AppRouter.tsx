import { lazy, Suspense, useEffect } from 'react';
import { DictationWindow } from '../../dictation/ui/DictationWindow.tsx';
import { AppLoadingFallback } from '../../kit/ui/AppLoadingFallback.tsx';
import { isBeforeLastStep, shouldShowOnboarding } from '../../settings/ui/onboarding.ts';
import {
  isControlPanel,
  isMeetingNotification,
  isShowcase,
  isTranscriptionPreview,
} from '../../windows/ui/windowKind.ts';
import { useTheme } from './useTheme.ts';

/** Every window loads the same page; its address tells which view it is for. */
const view = loadView();
const View = view && lazy(() => view);

/** Fulfilled when the first frame can show it all; a view that can't be loaded ends in the error screen. */
export const viewIsLoaded = view?.catch(() => {});

/** The overlay must be there at once and takes no weight from the other views. */
function loadView() {
  if (isShowcase(location)) return withLetters(import('./AppShowcase.tsx'));
  if (isMeetingNotification(location))
    return withLetters(import('../../meetings/ui/MeetingNotificationWindow.tsx'));
  if (isTranscriptionPreview(location))
    return withLetters(import('../../meetings/ui/TranscriptionPreviewWindow.tsx'));
  if (isControlPanel(location)) return withLetters(import('./ControlPanelWindow.tsx'));
}

/** Not before the font is there too: texts would come later than all else. */
async function withLetters<Module>(module: Promise<Module>): Promise<Module> {
  await document.fonts?.load('1em Inter', 'Яz').catch(() => {});
  return module;
}

export function AppRouter() {
  useTheme();
  if (!View) return <Overlay />;
  return (
    <Suspense fallback={<AppLoadingFallback />}>
      <View />
    </Suspense>
  );
}

function Overlay() {
  useEffect(() => {
    shouldShowOnboarding().then((isDue) => {
      if (isDue && isBeforeLastStep()) void globalThis.bridge?.hideWindow();
    });
  }, []);
  return <DictationWindow />;
}
