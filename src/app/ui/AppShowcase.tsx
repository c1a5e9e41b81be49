/*
 * Draws a gallery of the application's real components, fed with fixed or simulated data from
 * ShowcaseScreens and ShowcaseKit instead of live state. Each example sits in a ShowcaseFrame,
 * which adds the heading and the window dressing around it. Handlers passed in from here do
 * nothing, so pressing a button in a card leaves the data as it is; what does move, such as the
 * simulated download, keeps its own state inside its component. AppRouter loads the page with
 * lazy, which needs the default export.
 */
import type { ReactNode } from 'react';
import { AppLoadingFallback } from '../../kit/ui/AppLoadingFallback.tsx';
import { MotionProvider } from '../../kit/ui/MotionProvider.tsx';
import { useZovududeAppleSkin } from '../../kit/ui/useZovududeAppleSkin.ts';
import { PermissionsSection } from '../../settings/ui/permissions/PermissionsSection.tsx';
import { CorvenaModelStatusCard } from '../../settings/ui/speechModel/CorvenaModelStatusCard.tsx';
import { LocalModelHealthBanner } from '../../settings/ui/speechModel/LocalModelHealthBanner.tsx';
import { ShowcaseCells, ShowcaseCorners, ShowcaseDialogs } from './ShowcaseKit.tsx';
import {
  FAILED_ENGINE,
  makeDownloadingStatus,
  nothing,
  SHOWCASE_MODEL_STATES,
  SHOWCASE_PERMISSIONS,
  ShowcaseGeneralSettings,
  ShowcaseMeetingCard,
  ShowcasePreviews,
  SimulatedDownloadCard,
  TROUBLED_PERMISSIONS,
} from './ShowcaseScreens.tsx';
import './appShowcase.css';

/** The screens side by side, for those who work on them. Nothing in it reaches the main process. */
export default function AppShowcase() {
  useZovududeAppleSkin();
  // Read from the address on each render and not kept as state, so changing the theme means
  // loading another address. Exactly "?theme=dark" adds the dark class; a different value, or
  // none, gives the light page.
  const isDark = new URLSearchParams(location.search).get('theme') === 'dark';
  // The frames appear in the order written here, except that the model states come from a map:
  // each entry's name serves as both frame title and React key, so a new state added there shows
  // up without a change here. Of those states only the one at stage "ready" gets the action
  // button. The last banner pairs a 99 percent download with isRestarting, to show the restart
  // beside the failure. The link replaces the whole query, so a theme given in the address is gone
  // after following it.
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
          <ShowcaseFrame eyebrow="Onboarding" title="Permissions: new user">
            <PermissionsSection permissions={SHOWCASE_PERMISSIONS.fresh} variant="zovudude" />
          </ShowcaseFrame>
          <ShowcaseFrame eyebrow="Onboarding" title="Permissions: microphone granted">
            <PermissionsSection permissions={SHOWCASE_PERMISSIONS.partial} variant="zovudude" />
          </ShowcaseFrame>
          <ShowcaseFrame eyebrow="Onboarding" title="Permissions: granted">
            <PermissionsSection permissions={SHOWCASE_PERMISSIONS.granted} variant="zovudude" />
          </ShowcaseFrame>
          <ShowcaseFrame eyebrow="Boot" title="Loading: permissions check">
            <AppLoadingFallback embedded className="showcase-loading" />
          </ShowcaseFrame>
          <ShowcaseFrame eyebrow="Boot" title="Loading: lazy route">
            <AppLoadingFallback embedded className="showcase-loading" />
          </ShowcaseFrame>
          <ShowcaseFrame eyebrow="Settings" title="General settings">
            <ShowcaseGeneralSettings />
          </ShowcaseFrame>
          <ShowcaseFrame eyebrow="Corvena" title="Download">
            <SimulatedDownloadCard />
          </ShowcaseFrame>
          {Object.entries(SHOWCASE_MODEL_STATES).map(([title, status]) => (
            <ShowcaseFrame key={title} eyebrow="Corvena" title={title}>
              <CorvenaModelStatusCard
                status={status}
                restart={nothing}
                showReadyAction={status.modelStage === 'ready'}
                readyActionLabel="Начать"
                onReadyAction={nothing}
              />
            </ShowcaseFrame>
          ))}
          <ShowcaseFrame eyebrow="Meetings" title="Offer to take notes">
            <ShowcaseMeetingCard />
          </ShowcaseFrame>
          <ShowcaseFrame eyebrow="Meetings" title="Text while it is being said">
            <ShowcasePreviews />
          </ShowcaseFrame>
          <ShowcaseFrame eyebrow="Trouble" title="Permissions: no microphone, no way to paste">
            <PermissionsSection permissions={TROUBLED_PERMISSIONS} variant="zovudude" />
          </ShowcaseFrame>
          <ShowcaseFrame eyebrow="Trouble" title="Model: failed">
            <CorvenaModelStatusCard status={FAILED_ENGINE} restart={nothing} />
          </ShowcaseFrame>
          <ShowcaseFrame eyebrow="Trouble" title="Engine: failed and restarting">
            <div className="showcase-banners">
              <LocalModelHealthBanner status={FAILED_ENGINE} restart={nothing} isRestarting={false} />
              <LocalModelHealthBanner status={makeDownloadingStatus(99)} restart={nothing} isRestarting />
            </div>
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

/**
 * The eyebrow is the small line above the title and names the group. Several frames may share it,
 * so it can't serve as a key.
 */
interface ShowcaseFrameProps {
  eyebrow: string;
  title: string;
  children: ReactNode;
}

/** A window in which a screen stands. */
function ShowcaseFrame({ eyebrow, title, children }: ShowcaseFrameProps) {
  // The dots are mere decoration and are hidden from screen readers. The children go into the
  // inner surface, apart from the frame's own header, so styles can address the example without
  // touching its title.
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
