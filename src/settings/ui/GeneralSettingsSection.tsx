/*
 * Connects the settings, the hotkey status and the hotkey registration to the dictation settings
 * panel, which gets its values and callbacks from here. Switches and the microphone choice go
 * straight to the setters of the settings. A new hotkey takes the longer way through registration,
 * with its setter as the success callback. Registration and the warning about Fn share one alert
 * dialog.
 */
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { trackTelemetryEvent } from '../../base/ui/telemetry.ts';
import { isNeededToType, validateHotkeyForSlot } from '../../hotkeys/ui/hotkeyValidation.ts';
import { useHotkeyRegistration } from '../../hotkeys/ui/useHotkeyRegistration.ts';
import { useHotkeyStatus } from '../../hotkeys/ui/useHotkeyStatus.ts';
import { AlertDialogBox } from '../../kit/ui/DialogBoxes.tsx';
import { useDialogs } from '../../kit/ui/useDialogs.ts';
import { DictationSettingsPanel } from './dictationSettings/DictationSettingsPanel.tsx';
import { useSettings } from './SettingsProvider.tsx';

/** The dictation settings, with what they are and what a change does. */
export function GeneralSettingsSection() {
  const { t } = useTranslation();
  const settings = useSettings();
  // The key on show is taken from this status, not from the stored dictationKey. The panel gets
  // null both while there is no status and when the status has no hotkey.
  const hotkeyStatus = useHotkeyStatus();
  const { alertDialog, showAlertDialog, hideAlertDialog } = useDialogs();
  // The setter is passed as onSuccess instead of being called by the panel, so that storing a key
  // is tied to its registration. The panel's hotkey field is disabled while isRegistering is true.
  const { registerHotkey, isRegistering } = useHotkeyRegistration({
    onSuccess: settings.setDictationKey,
    showSuccessToast: false,
    showAlert: showAlertDialog,
  });
  // Without dependencies this runs when the section mounts, not at each redraw that a changed
  // setting causes.
  useEffect(() => {
    void trackTelemetryEvent('settings_screen_viewed', {}, { onceKey: 'settings_screen_viewed_sent' });
  }, []);

  // The alert only informs, so its OK has nothing to do. A key needed for typing is refused before
  // the slot's own rules are asked, so its message comes first.
  return (
    <>
      <AlertDialogBox {...alertDialog} onOpenChange={hideAlertDialog} onOk={() => {}} />
      <DictationSettingsPanel
        dictationKey={hotkeyStatus?.hotkey ?? null}
        onHotkeyChange={registerHotkey}
        hotkeyDisabled={isRegistering}
        validateHotkey={(hotkey) =>
          isNeededToType(hotkey) ? 'People type with this key.' : validateHotkeyForSlot(hotkey, {}, t)
        }
        onFnConflictWarning={() =>
          showAlertDialog({
            title: 'Fn используется macOS',
            description:
              'Хоткей сохранится, но Vorlen и системное действие Fn могут срабатывать одновременно. Системное действие можно изменить в настройках клавиатуры macOS.',
          })
        }
        activationMode={settings.activationMode}
        onActivationModeChange={settings.setActivationMode}
        preferBuiltInMic={settings.preferBuiltInMic}
        onPreferBuiltInChange={settings.setPreferBuiltInMic}
        selectedMicDeviceId={settings.selectedMicDeviceId}
        selectedMicLabel={settings.selectedMicLabel}
        onDeviceSelect={(deviceId, label) => {
          // A microphone is stored as a label and an id, and the two have to change together. With
          // the label first, whoever reacts to the new id can find the label that belongs to it.
          settings.setSelectedMicLabel(label);
          settings.setSelectedMicDeviceId(deviceId);
        }}
        hideCapsule={settings.hideCapsule}
        onHideCapsuleChange={settings.setHideCapsule}
        showDockIcon={settings.showDockIcon}
        onShowDockIconChange={settings.setShowDockIcon}
        audioCuesEnabled={settings.audioCuesEnabled}
        onAudioCuesEnabledChange={settings.setAudioCuesEnabled}
      />
    </>
  );
}
