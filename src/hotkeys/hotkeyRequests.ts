/*
 * Answers what the windows ask about hotkeys by handing each request to the manager, the wiring,
 * the capture or the commands. The only state kept here is the watch on the page that registered
 * the cancel hotkey, which the requests to set and to drop that key share. Everything else is read
 * from the passed objects at the time of the call.
 */
import type { EnvironmentManager } from '../base/environmentManager.ts';
import type { Handlers } from '../bridge/channels.ts';
import { sendEvent } from '../bridge/sendEvent.ts';
import type { Sender } from '../shell/contract.ts';
import type { DictationPanel } from '../windows/dictationPanel.ts';
import { oncePageEnds } from '../windows/oncePageEnds.ts';
import { hotkeyChannels } from './common/hotkeyChannels.ts';
import type { DictationCommands } from './dictationCommands.ts';
import type { HotkeyCapture } from './hotkeyCapture.ts';
import type { HotkeyManager } from './hotkeyManager.ts';
import type { KeyListenerWiring } from './keyListenerWiring.ts';
import type { KeyListener } from './listeners/keyListener.ts';

interface World {
  panel: Pick<DictationPanel, 'window'>;
  settings: Pick<EnvironmentManager, 'saveActivationMode'>;
  hotkeyManager: HotkeyManager;
  listener: KeyListener;
  commands: DictationCommands;
  wiring: KeyListenerWiring;
  capture: HotkeyCapture;
  platform: NodeJS.Platform;
}

export function hotkeyRequests({
  panel,
  settings,
  hotkeyManager,
  listener,
  commands,
  wiring,
  capture,
  platform,
}: World): Handlers<typeof hotkeyChannels, Sender> {
  let stopWatchingPage = () => {};
  // Serves both the page's own request and the end of that page. The watch goes first, so that a
  // key already given up is not given up again when the page ends later.
  const unregisterCancelHotkey = () => {
    stopWatchingPage();
    commands.onRecording(false);
    return hotkeyManager.unregisterSlot('cancel');
  };

  return {
    updateHotkey: (hotkey) => hotkeyManager.updateHotkey(hotkey, commands.createHotkeyCallback()),
    notifyHotkeyChanged: () => wiring.follow(),
    notifyActivationModeChanged(mode) {
      settings.saveActivationMode(mode);
      wiring.follow();
    },
    setHotkeyListeningMode: (enabled, newHotkey, { window }) =>
      capture.setListeningMode(enabled, newHotkey ?? null, window),
    // Off Linux push-to-talk is reported without asking the listener; on Linux it depends on
    // whether the listener is available.
    getHotkeyModeInfo() {
      const { desktop } = hotkeyManager;
      return {
        isUsingGnome: desktop === 'GNOME',
        isUsingHyprland: desktop === 'Hyprland',
        isUsingKDE: desktop === 'KDE',
        isUsingNativeShortcut: desktop !== undefined,
        supportsPushToTalk: platform !== 'linux' || listener.isAvailable(),
      };
    },
    getActiveDictationKey: () => hotkeyManager.getCurrentHotkey(),
    isHeldToDictate: () => commands.pushToTalk.isRecording,
    getHotkeyStatus: () => wiring.status,
    getEffectiveDefaultHotkey: () => hotkeyManager.getEffectiveDefaultHotkey(),
    isFnHotkeyAvailable: () => hotkeyManager.isFnHotkeyAvailable(),

    /** A page that dies with its recording must not keep the Escape key from every other program. */
    registerCancelHotkey(key, { window }) {
      // A second registration replaces the watch of the first; otherwise the end of the earlier
      // page would take away the newer key.
      stopWatchingPage();
      stopWatchingPage = oncePageEnds(window, unregisterCancelHotkey);
      commands.onRecording(true);
      // The press goes to the panel's window as it is at that moment, whichever window asked for
      // the key.
      return hotkeyManager.registerSlot('cancel', key, () =>
        sendEvent(panel.window, hotkeyChannels.onCancelHotkeyPressed),
      );
    },
    async unregisterCancelHotkey() {
      await unregisterCancelHotkey();
      return { success: true };
    },
  };
}
