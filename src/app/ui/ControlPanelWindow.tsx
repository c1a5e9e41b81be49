import { ControlPanel } from '../../settings/ui/ControlPanel.tsx';
import { AppToaster } from './AppToaster.tsx';

export default function ControlPanelWindow() {
  return (
    <>
      <ControlPanel />
      <AppToaster />
    </>
  );
}
