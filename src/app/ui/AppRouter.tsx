import { lazy, Suspense, useEffect } from 'react';
import { DictationWindow } from '../../dictation/ui/DictationWindow.tsx';
import { AppLoadingFallback } from '../../kit/ui/AppLoadingFallback.tsx';
import { isBeforeLastStep, shouldShowOnboarding } from '../../settings/ui/onboarding.ts';
import { useTheme } from './useTheme.ts';
import { isControlPanel } from './windowKind.ts';

// The overlay must be there at once and takes no weight from the other views.
const ControlPanelWindow = lazy(() => withLetters(import('./ControlPanelWindow.tsx')));

/** Not before the font is there too: texts would come later than all else. */
async function withLetters<View>(view: Promise<View>): Promise<View> {
  await document.fonts?.load('1em Inter', 'Яz').catch(() => {});
  return view;
}

/** Every window loads the same page; its address tells which view it is for. */
export function AppRouter() {
  useTheme();
  if (!isControlPanel(location)) return <Overlay />;
  return (
    <Suspense fallback={<AppLoadingFallback />}>
      <ControlPanelWindow />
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
