import { startTransition } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { getCachedPlatform } from '../../base/ui/platform.ts';
import { SettingsProvider } from '../../settings/ui/SettingsProvider.tsx';
import '../../windows/ui/dragLayer.ts';
import { AppRouter, viewIsLoaded } from './AppRouter.tsx';
import { ErrorBoundary } from './ErrorBoundary.tsx';
import { applyTheme } from './useTheme.ts';
import './theme.css';

document.documentElement.dataset.platform = getCachedPlatform();
// Before the first view is drawn, so that a dark desktop sees no white flash.
applyTheme('auto');

await viewIsLoaded;
const render = () =>
  createRoot(document.getElementById('root') as HTMLElement).render(
    <ErrorBoundary>
      <SettingsProvider>
        <AppRouter />
      </SettingsProvider>
    </ErrorBoundary>,
  );
// The first frame shows the view. React would begin with the loader, and leave it for a third of a second.
if (viewIsLoaded) startTransition(render);
// From the overlay's first answer on the hotkey works, so by then it must be ready to listen.
else flushSync(render);
