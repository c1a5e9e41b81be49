import { TriangleAlert } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useHotkeyStatus } from '../../hotkeys/ui/useHotkeyStatus.ts';
import { AppLogo, BuildLabel } from '../../kit/ui/AppLogo.tsx';
import { DailyDictationHeadline } from './DailyDictationHeadline.tsx';
import { GeneralSettingsSection } from './GeneralSettingsSection.tsx';
import './panel.css';

export const SettingsScreen = () => (
  <section className="panel-column">
    <AppLogo showBuildLabel={false} />
    <DailyDictationHeadline />
    <HotkeyProblem />
    <GeneralSettingsSection />
    <BuildLabel size="small" />
  </section>
);

/** The headline tells people to press it. */
function HotkeyProblem() {
  const { t } = useTranslation();
  const status = useHotkeyStatus();
  if (!status || !('problem' in status)) return null;
  return (
    <div className="panel-warning" role="alert">
      <TriangleAlert size={20} />
      <p>{t(status.problem)}</p>
    </div>
  );
}
