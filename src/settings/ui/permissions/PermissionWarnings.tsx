/*
 * Shows two warnings, one about the microphone and one about a missing paste tool on Linux.
 * Neither looks anything up or repairs it: what to show comes in as props, and the buttons only
 * call back to the owner. Labels are translated, while the install commands appear as they stand.
 */
import { TriangleAlert } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { getPlatform } from '../../../base/ui/platform.ts';
import type { PasteToolsResult } from '../../../output/common/outputChannels.ts';

interface MicPermissionWarningProps {
  /**
   * Shown as it is, so it has to be in the user's language already.
   */
  error: string;
  onOpenSoundSettings: () => unknown;
  onOpenPrivacySettings: () => unknown;
}

export function MicPermissionWarning({
  error,
  onOpenSoundSettings,
  onOpenPrivacySettings,
}: MicPermissionWarningProps) {
  const { t } = useTranslation();
  // The alert role has screen readers announce the warning when it appears. On Linux only the
  // sound button is offered.
  return (
    <div className="panel-warning" role="alert">
      <TriangleAlert size={20} />
      <p>{error}</p>
      <button type="button" className="small-button" onClick={onOpenSoundSettings}>
        {t('hooks.permissions.warning.soundLabel')}
      </button>
      {getPlatform() !== 'linux' && (
        <button type="button" className="small-button" onClick={onOpenPrivacySettings}>
          {t('hooks.permissions.warning.privacyLabel')}
        </button>
      )}
    </div>
  );
}

/**
 * The first of each pair is both a translation key under pasteToolsInfo.installCommands and the
 * React key, so it must be unique within its list and have a text.
 */
const WTYPE_COMMANDS = [
  ['fedoraRhel', 'sudo dnf install wtype'],
  ['debianUbuntu', 'sudo apt install wtype'],
  ['archLinux', 'sudo pacman -S wtype'],
] as const;
const XDOTOOL_COMMANDS = [
  ['debianUbuntuMint', 'sudo apt install xdotool'],
  ['fedoraRhel', 'sudo dnf install xdotool'],
  ['archLinux', 'sudo pacman -S xdotool'],
] as const;

interface PasteToolsInfoProps {
  pasteToolsInfo: PasteToolsResult;
  /**
   * While true, the button is disabled, so a second check can't be started from it.
   */
  isChecking: boolean;
  onCheck: () => unknown;
}

/** For a Linux desktop on which nothing can paste. */
export function PasteToolsInfo({ pasteToolsInfo, isChecking, onCheck }: PasteToolsInfoProps) {
  const { t } = useTranslation();
  // Any other recommendation, or none, leads to xdotool, and this one flag keeps the tool's name,
  // the commands and the Wayland note in step.
  const isWtype = pasteToolsInfo.recommendedInstall === 'wtype';
  return (
    <div className="panel-warning">
      <TriangleAlert size={20} />
      <div className="paste-tools">
        <h3>{t('pasteToolsInfo.optionalEnableTitle')}</h3>
        <p>
          {t('pasteToolsInfo.installPrefix')} <code>{isWtype ? 'wtype' : 'xdotool'}</code>:
        </p>
        <pre>
          {(isWtype ? WTYPE_COMMANDS : XDOTOOL_COMMANDS).map(([label, command]) => (
            <div key={label}>
              <span>{t(`pasteToolsInfo.installCommands.${label}`)}</span>
              {`\n${command}`}
            </div>
          ))}
        </pre>
        {pasteToolsInfo.isWayland && (
          <p>{t(isWtype ? 'pasteToolsInfo.noteXwaylandAlso' : 'pasteToolsInfo.noteXwaylandOnly')}</p>
        )}
        <p>{t('pasteToolsInfo.withoutToolPrefix')}</p>
        <button type="button" className="small-button" onClick={onCheck} disabled={isChecking}>
          {t(isChecking ? 'pasteToolsInfo.recheckChecking' : 'pasteToolsInfo.recheck')}
        </button>
      </div>
    </div>
  );
}
