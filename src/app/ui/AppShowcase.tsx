import type { ReactNode } from 'react';
import { AppLoadingFallback } from '../../kit/ui/AppLoadingFallback.tsx';
import { MotionProvider } from '../../kit/ui/MotionProvider.tsx';
import { useZovududeAppleSkin } from '../../kit/ui/useZovududeAppleSkin.ts';
import { ShowcaseCells, ShowcaseCorners, ShowcaseDialogs } from './ShowcaseKit.tsx';
import './appShowcase.css';

/** The screens side by side, for those who work on them. Nothing in it reaches the main process. */
export default function AppShowcase() {
  useZovududeAppleSkin();
  const isDark = new URLSearchParams(location.search).get('theme') === 'dark';
  return (
    <MotionProvider>
      <main className={isDark ? 'showcase dark' : 'showcase'}>
        <header className="showcase-header">
          <div>
            <p className="showcase-eyebrow">Vorlen UI</p>
            <h1>App Screens</h1>
          </div>
          <a href="?panel=true">Open live panel</a>
        </header>
        <div className="showcase-grid">
          <ShowcaseFrame eyebrow="Boot" title="Loading: permissions check">
            <AppLoadingFallback embedded className="showcase-loading" />
          </ShowcaseFrame>
          <ShowcaseFrame eyebrow="Boot" title="Loading: lazy route">
            <AppLoadingFallback embedded className="showcase-loading" />
          </ShowcaseFrame>
          <ShowcaseFrame eyebrow="Kit" title="Cells">
            <ShowcaseCells />
          </ShowcaseFrame>
          <ShowcaseFrame eyebrow="Kit" title="Dialogs">
            <ShowcaseDialogs />
          </ShowcaseFrame>
          <ShowcaseFrame eyebrow="Kit" title="Smooth corners">
            <ShowcaseCorners />
          </ShowcaseFrame>
        </div>
      </main>
    </MotionProvider>
  );
}

interface ShowcaseFrameProps {
  eyebrow: string;
  title: string;
  children: ReactNode;
}

/** A window in which a screen stands. */
function ShowcaseFrame({ eyebrow, title, children }: ShowcaseFrameProps) {
  return (
    <article className="showcase-frame">
      <header>
        <div>
          <p className="showcase-eyebrow">{eyebrow}</p>
          <h2>{title}</h2>
        </div>
        <div className="showcase-dots" aria-hidden="true">
          <i />
          <i />
          <i />
        </div>
      </header>
      <div className="zovudude-showcase-surface">{children}</div>
    </article>
  );
}
