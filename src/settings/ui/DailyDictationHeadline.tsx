/*
 * Picks one headline by a fixed order of checks: an engine that isn't ok, a hotkey problem, a
 * chosen microphone that is gone, and otherwise how to start dictating. The first that applies
 * returns, so a later one is seen once the earlier is settled. The engine status comes from the
 * caller, the rest from stores that redraw the headline when they change.
 */
import { useTranslation } from 'react-i18next';
import { useHotkeyStatus } from '../../hotkeys/ui/useHotkeyStatus.ts';
import { Headline } from '../../kit/ui/Headline.tsx';
import type { CorvenaSidecarStatus } from '../../speech/common/corvenaSidecarStatus.ts';
import { isChosenMissing } from './dictationSettings/microphones.ts';
import { useMicrophones } from './dictationSettings/useMicrophones.ts';
import { useSettingsStore } from './settingsStore.ts';

/** How to dictate, or why that wouldn't work now. */
export function DailyDictationHeadline({ engine }: { engine?: CorvenaSidecarStatus | null }) {
  const { t } = useTranslation();
  const mode = useSettingsStore(({ activationMode }) => activationMode);
  const status = useHotkeyStatus();
  // Without a status there is neither a problem nor a command, and the checks go on.
  const { problem, command } = status ?? {};
  const microphones = useMicrophones();
  // While the list is null, nothing is called missing; an empty list is still checked.
  const isMicrophoneGone = useSettingsStore(
    (settings) => microphones !== null && isChosenMissing(microphones, settings),
  );
  // A banner above tells more of the engine.
  if (engine?.available && engine.healthStatus !== 'ok') {
    // Just 'error' is told as a failure. Another status than 'ok', such as 'stopped', reads as
    // preparing.
    const isFailed = engine.healthStatus === 'error';
    return (
      <Headline
        title={t(isFailed ? 'controlPanel.headline.engineFailed' : 'controlPanel.engine.preparing')}
      />
    );
  }
  // The problem is part of the text keys: 'taken' reads hotkey.problems.taken.why and .help, so a
  // new problem needs both texts.
  if (problem) {
    return (
      <div role="alert">
        <Headline
          title={t(`hotkey.problems.${problem}.why`)}
          description={t(`hotkey.problems.${problem}.help`)}
        />
        {command && <code className="panel-command">{command}</code>}
      </div>
    );
  }
  if (isMicrophoneGone) {
    return (
      <div role="alert">
        <Headline
          title={t('hooks.permissions.titles.microphoneUnavailable')}
          description={t('hooks.audioRecording.errorDescriptions.chosenMicrophoneGone')}
        />
      </div>
    );
  }
  // What a shortcut of the desktop calls toggles in either mode.
  const isHeld = mode === 'push' && status?.hotkey !== null;
  // In push mode the hotkey 'F8' gives the text to hold, and null the text to press. Without a
  // status the hotkey is undefined, which isn't null, so the mode alone decides.
  return (
    <Headline
      className="zovudude-settings-start-view"
      title={t('controlPanel.headline.ready')}
      description={t(isHeld ? 'controlPanel.headline.hold' : 'controlPanel.headline.press')}
    />
  );
}
