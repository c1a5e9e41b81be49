import { Minus, X } from 'lucide-react';
import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { getCachedPlatform } from '../../base/ui/platform.ts';
import { useZovududeAppleSkin } from '../../kit/ui/useZovududeAppleSkin.ts';
import './panelWindow.css';

const WIDTH = 500;
/** A small screen never has enough room. */
const LONGEST_RESIZE_FRAMES = 12;

interface PanelWindowProps {
  className: string;
  /** Tells one view from the next. */
  view: string;
  children: ReactNode;
}

/** What onboarding and the control panel stand in: a frameless window that is as high as its content. */
export function PanelWindow({ className, view, children }: PanelWindowProps) {
  useZovududeAppleSkin();
  const content = useWindowFit(view);
  return (
    <main className={`panel-window ${className}`}>
      <div className="zovudude-window-drag-layer" aria-hidden="true" />
      <div ref={content} className="panel-window-content" style={{ width: WIDTH }}>
        {children}
      </div>
      {getCachedPlatform() !== 'darwin' && <WindowControls />}
    </main>
  );
}

function WindowControls() {
  const { t } = useTranslation();
  const minimize = t('windowControls.minimize');
  const close = t('windowControls.close');
  const { bridge } = globalThis;
  return (
    <div className="window-controls">
      <button type="button" title={minimize} aria-label={minimize} onClick={() => bridge?.windowMinimize()}>
        <Minus size={16} />
      </button>
      <button type="button" title={close} aria-label={close} onClick={() => bridge?.windowClose()}>
        <X size={16} />
      </button>
    </div>
  );
}

/** The first view comes with the window. */
let hasShownView = false;

/**
 * Keeps the window as large as what it shows, also when its user enlarges that. A new view is seen once it fits, and
 * the keyboard is at its heading, which screen readers then read.
 */
function useWindowFit(view: string) {
  const content = useRef<HTMLDivElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: for each view
  useLayoutEffect(() => {
    const element = content.current;
    if (!element || !hasShownView) {
      hasShownView = true;
      return;
    }
    element.dataset.coming = '';
    const heading = element.querySelector('h1');
    heading?.setAttribute('tabindex', '-1');
    heading?.focus({ preventScroll: true });
    void comeIn(element);
  }, [view]);

  useEffect(() => {
    const element = content.current;
    if (!element) return;
    const fit = () => void fitWindow(element);
    const observer = new ResizeObserver(fit);
    observer.observe(element);
    addEventListener('resize', fit);
    return () => {
      observer.disconnect();
      removeEventListener('resize', fit);
    };
  }, []);
  return content;
}

/** Neither the view before it nor half a view is seen in a window of another size. */
async function comeIn(content: HTMLElement): Promise<void> {
  await nextFrame();
  await nextFrame();
  await fitWindow(content, true);
  const { height } = content.getBoundingClientRect();
  for (let frame = 0; frame < LONGEST_RESIZE_FRAMES && innerHeight < Math.floor(height); frame++)
    await nextFrame();
  await nextFrame();
  delete content.dataset.coming;
}

const nextFrame = () => new Promise(requestAnimationFrame);

async function fitWindow(content: HTMLElement, isNewView = false): Promise<void> {
  const zoom = Number(getComputedStyle(document.documentElement).getPropertyValue('--zoom')) || 1;
  content.dataset.room = roomOn(screen.height / zoom);
  const { height } = content.getBoundingClientRect();
  const fit = globalThis.bridge?.resizeControlPanelToContent(height * zoom, WIDTH * zoom, isNewView);
  await fit?.catch(() => {});
}

/** A small laptop has too little for all that air, and an enlarged page may have none for the logo. */
const roomOn = (screenHeight: number) =>
  screenHeight < 500 ? 'scarce' : screenHeight < 800 ? 'little' : 'ample';
