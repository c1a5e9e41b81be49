import { Spinner } from './Spinner.tsx';
import { useZovududeAppleSkin } from './useZovududeAppleSkin.ts';
import './loading.css';

/** What a window, or with `embedded` a frame within one, shows while its view is on the way. */
export function AppLoadingFallback({ className = 'min-h-screen', embedded = false }) {
  useZovududeAppleSkin();
  return (
    <div className={`${embedded ? 'zovudude-loading-surface' : 'zovudude-loading-window'} ${className}`}>
      {!embedded && <div className="zovudude-window-drag-layer" aria-hidden="true" />}
      <div className="zovudude-window-content">
        <Spinner size={28} aria-label="Загрузка" />
      </div>
    </div>
  );
}
