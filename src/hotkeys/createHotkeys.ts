import type { EnvironmentManager } from '../base/environmentManager.ts';
import type { Shell } from '../shell/contract.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import { DictationCommands } from './dictationCommands.ts';
import { HotkeyCapture } from './hotkeyCapture.ts';
import { HotkeyManager } from './hotkeyManager.ts';
import { hotkeyRequests } from './hotkeyRequests.ts';
import { KeyListenerWiring } from './keyListenerWiring.ts';
import { LinuxKeyManager } from './linuxKeyManager.ts';

/** All that stands between a press of the hotkey and the dictation page. */
export function createHotkeys(shell: Shell, settings: EnvironmentManager, { dictationPanel }: WindowManager) {
  const hotkeyManager = new HotkeyManager({ shell, settings });
  const listener = new LinuxKeyManager();
  const commands = new DictationCommands({ panel: dictationPanel, settings, hotkeyManager, listener });
  const wiring = new KeyListenerWiring({
    shell,
    panel: dictationPanel,
    settings,
    hotkeyManager,
    listener,
    commands,
  });
  const capture = new HotkeyCapture({ hotkeyManager, listener, commands, wiring });
  return {
    requests: hotkeyRequests({ panel: dictationPanel, hotkeyManager, listener, commands, wiring, capture }),
    /** Once the dictation page can hear of it. */
    initializeHotkey() {
      if (!dictationPanel.window) return;
      void hotkeyManager.initializeHotkey(dictationPanel.window, commands.createHotkeyCallback());
    },
    activationModeChanged: () => wiring.follow(),
    /** The machine slept: whatever was held is long released. */
    recoverAfterSystemResume: () => commands.pushToTalk.release(),
    stop() {
      hotkeyManager.unregisterAll();
      listener.stop();
    },
  };
}
