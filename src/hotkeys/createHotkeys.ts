import type { EnvironmentManager } from '../base/environmentManager.ts';
import type { Shell } from '../shell/contract.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import { hotkeyChannels } from './common/hotkeyChannels.ts';
import { offerShortcuts } from './desktops/offerShortcuts.ts';
import { DictationCommands } from './dictationCommands.ts';
import { HotkeyCapture } from './hotkeyCapture.ts';
import { isSeenByWindows } from './hotkeyKinds.ts';
import { HotkeyManager } from './hotkeyManager.ts';
import { hotkeyRequests } from './hotkeyRequests.ts';
import { KeyListenerWiring } from './keyListenerWiring.ts';
import { GlobeKeyManager } from './listeners/globeKeyManager.ts';
import type { KeyListener } from './listeners/keyListener.ts';
import { LinuxKeyManager } from './listeners/linuxKeyManager.ts';
import { WindowsKeyManager } from './listeners/windowsKeyManager.ts';
import { checkAndNotifyAccessibility, followMacKeys, sayWhyGlobeKeyIsDead } from './macKeyWiring.ts';

/** By then the control panel can show what is missing. */
const ACCESSIBILITY_CHECK_DELAY_MS = 3000;

/** All that stands between a press of the hotkey and the dictation page. */
export function createHotkeys(
  shell: Shell,
  settings: EnvironmentManager,
  windowManager: WindowManager,
  {
    platform = process.platform,
    env = process.env,
    listener = (platform === 'win32' ? new WindowsKeyManager() : new LinuxKeyManager()) as KeyListener,
    offer = offerShortcuts,
  } = {},
) {
  const { dictationPanel: panel, controlPanel } = windowManager;
  const { mac, power } = shell;
  const hotkeyManager = new HotkeyManager({ shell, settings, listener, platform, env });
  const commands = new DictationCommands({ panel, settings, hotkeyManager, listener, power, platform });
  const world = { shell, panel, settings, hotkeyManager, listener, commands, platform };
  const wiring = new KeyListenerWiring(world);
  const capture = new HotkeyCapture(world);
  const macKeys = platform === 'darwin' ? new GlobeKeyManager() : undefined;
  if (macKeys) {
    followMacKeys(macKeys, { controlPanel, settings, hotkeyManager, commands });
    macKeys.on('error', (error) => sayWhyGlobeKeyIsDead(shell, error));
  }
  const callFromOutside = commands.createCommandCallback();
  void wiring.firstStatus.then(() => {
    if (hotkeyManager.hearsAllWindows) return;
    const toggle = () => {
      settings.saveOwnShortcut();
      wiring.tellOfOwnShortcut();
      callFromOutside();
    };
    void offer({ Toggle: toggle }, env);
  });
  if (mac)
    setTimeout(() => checkAndNotifyAccessibility(mac, controlPanel), ACCESSIBILITY_CHECK_DELAY_MS).unref();
  windowManager.initializeHotkey = () => {
    if (panel.window) void hotkeyManager.initializeHotkey(panel.window, commands.createHotkeyCallback());
  };
  // The machine slept: whatever was held is long released.
  for (const event of ['resumed', 'unlocked'] as const) {
    power.on(event, () => {
      commands.pushToTalk.release();
      if (platform === 'win32') wiring.restartAfterSleep();
    });
  }
  power.on('locked', () => {
    commands.pushToTalk.release();
    commands.run('stop');
  });
  return {
    channels: hotkeyChannels,
    requests: hotkeyRequests({ ...world, wiring, capture }),
    /** Whether the focused window, too, sees the hotkey or a part of it being pressed. */
    isSeenByWindows: () => isSeenByWindows(hotkeyManager.getCurrentHotkey(), platform),
    /** Calls this at each press that is meant for dictation. */
    onPress(listener: () => void) {
      commands.onPress = listener;
    },
    /** Calls this with true when a dictation begins to record, and with false when it no longer does. */
    onRecording(listener: (isRecording: boolean) => void) {
      commands.onRecording = listener;
    },
    /** Fulfilled when it is known which hotkey works, or why none does. */
    ready: wiring.firstStatus,
    start: () => macKeys?.start(),
    stop() {
      macKeys?.stop();
      wiring.stop();
    },
    sidecars: { hotkeys: () => hotkeyManager.unregisterAll() },
  };
}
