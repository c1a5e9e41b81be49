import { Check, Minus, TriangleAlert, X } from 'lucide-react';
import { type RefObject, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import logo from '../../../resources/icons/icon.svg';
import { getCachedPlatform } from '../../base/ui/platform.ts';
import { useHotkeyStatus } from '../../hotkeys/ui/useHotkeyStatus.ts';
import { Spinner } from '../../kit/ui/Spinner.tsx';
import { useZovududeAppleSkin } from '../../kit/ui/useZovududeAppleSkin.ts';
import { isCorvenaModelReady } from '../../speech/common/corvenaSidecarStatus.ts';
import { useCorvenaSidecarStatus } from '../../speech/ui/useCorvenaSidecarStatus.ts';
import { useSettings } from './SettingsProvider.tsx';
import './controlPanel.css';

const WIDTH = 500;

export function ControlPanel() {
  useZovududeAppleSkin();
  const content = useRef<HTMLDivElement>(null);
  useWindowFit(content);
  return (
    <main className="control-panel">
      <div className="zovudude-window-drag-layer" aria-hidden="true" />
      {getCachedPlatform() !== 'darwin' && <WindowControls />}
      <div className="control-panel-content" ref={content} style={{ width: WIDTH }}>
        <img src={logo} alt="" width={88} height={88} draggable={false} />
        <h1>Vorlen</h1>
        <EngineStatus />
      </div>
    </main>
  );
}

function WindowControls() {
  const { t } = useTranslation();
  const minimize = t('windowControls.minimize');
  const close = t('windowControls.close');
  return (
    <div className="window-controls">
      <button type="button" title={minimize} aria-label={minimize} onClick={() => bridge.windowMinimize()}>
        <Minus size={16} />
      </button>
      <button type="button" title={close} aria-label={close} onClick={() => bridge.windowClose()}>
        <X size={16} />
      </button>
    </div>
  );
}

/** With the one thing to know, until there are settings to show. */
function EngineStatus() {
  const { t } = useTranslation();
  const { status, restart, isRestarting } = useCorvenaSidecarStatus();
  if (!status) return <p className="engine-status" />;
  if (isCorvenaModelReady(status)) {
    return (
      <>
        <p className="engine-status">
          <Check className="engine-ready" size={20} />
          {t('controlPanel.engine.ready')}
        </p>
        <HowToDictate />
      </>
    );
  }
  if (status.healthStatus === 'error' && !isRestarting) {
    return (
      <p className="engine-status" title={status.healthDetail ?? undefined}>
        <TriangleAlert className="engine-failed" size={20} />
        {t('controlPanel.engine.failed')}
        <button className="engine-retry" type="button" onClick={restart}>
          {t('controlPanel.engine.retry')}
        </button>
      </p>
    );
  }
  return (
    <p className="engine-status">
      <Spinner size={20} />
      {status.modelStage === 'downloading'
        ? t('controlPanel.engine.downloading', { progress: status.modelProgress ?? 0 })
        : t('controlPanel.engine.preparing')}
    </p>
  );
}

function HowToDictate() {
  const { t } = useTranslation();
  const { activationMode } = useSettings();
  const status = useHotkeyStatus();
  if (!status) return null;
  return (
    <p className="how-to-dictate">
      {'problem' in status ? t(status.problem) : t(`controlPanel.howToDictate.${activationMode}`, status)}
    </p>
  );
}

/** Keeps the window as large as what it shows, also when its user enlarges that. */
function useWindowFit(content: RefObject<HTMLElement | null>) {
  useEffect(() => {
    const element = content.current;
    if (!element) return;
    const fitWindow = () => {
      const zoom = Number(getComputedStyle(document.documentElement).getPropertyValue('--zoom')) || 1;
      const { height } = element.getBoundingClientRect();
      void globalThis.bridge?.resizeControlPanelToContent(height * zoom, WIDTH * zoom);
    };
    const observer = new ResizeObserver(fitWindow);
    observer.observe(element);
    addEventListener('resize', fitWindow);
    return () => {
      observer.disconnect();
      removeEventListener('resize', fitWindow);
    };
  }, [content]);
}
