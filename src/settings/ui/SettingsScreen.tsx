/*
 * Stacks the logo, the headline, the settings and the build label in one column; the logo's own
 * label is off because the build label stands at the end.
 */
import { AppLogo, BuildLabel } from '../../kit/ui/AppLogo.tsx';
import type { CorvenaSidecarStatus } from '../../speech/common/corvenaSidecarStatus.ts';
import { DailyDictationHeadline } from './DailyDictationHeadline.tsx';
import { GeneralSettingsSection } from './GeneralSettingsSection.tsx';
import './panel.css';

export const SettingsScreen = ({ engine }: { engine: CorvenaSidecarStatus | null }) => (
  <section className="panel-column">
    <AppLogo showBuildLabel={false} />
    <DailyDictationHeadline engine={engine} />
    <GeneralSettingsSection />
    <BuildLabel size="small" />
  </section>
);
