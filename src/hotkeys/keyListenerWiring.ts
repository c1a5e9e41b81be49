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
}

/** Lets the key listener serve the dictation hotkey whenever the desktop's own shortcut isn't enough. */
export class KeyListenerWiring {
  readonly #world: World;
  #hasToldWhyItFails = false;

  constructor(world: World) {
    this.#world = world;
    const { panel, settings, hotkeyManager, listener, commands } = world;

    listener.on('key-down', () => {
      if (settings.getActivationMode() === 'push') commands.pushToTalk.press();
      else commands.run('toggle');
    });
    listener.on('key-up', () => commands.pushToTalk.release());

    listener.on('permission-denied', () => {
      sendEvent(panel.window ?? undefined, hotkeyChannels.onLinuxPttPermissionDenied);
      this.#tellWhyItFails(i18nMain.t('hotkey.listener.noPermission'));
    });
    for (const failure of ['error', 'unavailable'] as const) {
      listener.on(failure, (error) => {
        debugLogger.warn('No key listener', { failure, error }, 'hotkey');
        commands.pushToTalk.release(); // nobody will tell of it any more
        this.#tellWhyItFails(i18nMain.t('windows.pttUnavailable'));
      });
    }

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
