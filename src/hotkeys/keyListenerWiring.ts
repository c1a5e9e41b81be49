import { debugLogger } from '../base/debugLogger.ts';
import type { EnvironmentManager } from '../base/environmentManager.ts';
import { i18nMain } from '../base/i18nMain.ts';
import { sendEvent } from '../bridge/sendEvent.ts';
import type { Shell } from '../shell/contract.ts';
import type { DictationPanel } from '../windows/dictationPanel.ts';
import { hotkeyChannels } from './common/hotkeyChannels.ts';
import type { DictationCommands } from './dictationCommands.ts';
import { needsNativeListener } from './hotkeyKinds.ts';
import type { HotkeyManager } from './hotkeyManager.ts';
import type { KeyListener } from './keyListener.ts';

interface World {
  shell: Pick<Shell, 'notify'>;
  panel: Pick<DictationPanel, 'window'>;
  settings: Pick<EnvironmentManager, 'getActivationMode'>;
  hotkeyManager: HotkeyManager;
  listener: KeyListener;
  commands: DictationCommands;
  platform: NodeJS.Platform;
}

/** Lets the key listener serve the dictation hotkey whenever the desktop's own shortcut isn't enough. */
export class KeyListenerWiring {
  readonly #world: World;
  #hasToldWhyItFails = false;

  constructor(world: World) {
    this.#world = world;
    const { panel, settings, hotkeyManager, listener, commands, platform } = world;

    listener.on('key-down', () => {
      if (settings.getActivationMode() === 'push') commands.pushToTalk.press();
      else commands.run('toggle');
    });
    listener.on('key-up', () => commands.pushToTalk.release());

    listener.on('permission-denied', () => {
      sendEvent(panel.window ?? undefined, hotkeyChannels.onLinuxPttPermissionDenied);
      this.#tellWhyItFails(i18nMain.t('hotkey.listener.noPermission'));
    });
    const unavailable = () => i18nMain.t('windows.pttUnavailable');
    const fail = (reason: 'error' | 'binary_not_found', message: string) => {
      debugLogger.warn('No key listener', { reason, message }, 'hotkey');
      commands.pushToTalk.release(); // nobody will tell of it any more
      if (platform === 'win32') {
        const { onWindowsPushToTalkUnavailable } = hotkeyChannels;
        sendEvent(panel.window ?? undefined, onWindowsPushToTalkUnavailable, { reason, message });
      }
      this.#tellWhyItFails(unavailable());
    };
    listener.on('error', (error) => fail('error', error.message));
    listener.on('unavailable', () => fail('binary_not_found', unavailable()));

    hotkeyManager.on('hotkey-changed', () => this.follow());
  }

  /** After every change of hotkey or mode. A press that the listener can't see to its end is ended. */
  follow(): void {
    const { hotkeyManager, settings, listener, commands } = this.#world;
    if (commands.isListeningMode) return;
    const hotkey = hotkeyManager.getCurrentHotkey();
    const mode = settings.getActivationMode();
    if (mode === 'tap' || !listener.serves(hotkey)) commands.pushToTalk.release();
    if (needsNativeListener(hotkey, mode)) listener.start(hotkey);
    else listener.stop();
  }

  /** A hotkey that does nothing must say why, but not at every change. */
  #tellWhyItFails(body: string): void {
    if (this.#hasToldWhyItFails) return;
    this.#hasToldWhyItFails = true;
    void this.#world.shell.notify({ title: i18nMain.t('hotkey.listener.title'), body });
  }
}
