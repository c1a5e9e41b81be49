import type { ShellWindow } from '../shell/contract.ts';
import { oncePageEnds } from '../windows/oncePageEnds.ts';
import type { ListeningModeResult } from './common/hotkeyChannels.ts';
import type { DictationCommands } from './dictationCommands.ts';
import type { HotkeyManager } from './hotkeyManager.ts';
import type { KeyListener } from './keyListener.ts';

interface World {
  hotkeyManager: HotkeyManager;
  listener: KeyListener;
  commands: DictationCommands;
}

/** While a page catches a new hotkey, all keys reach it, and none starts a dictation. */
export class HotkeyCapture {
  readonly #world: World;
  /** Gives the page's window back as it was; set while a page captures. */
  #letGo: (() => void) | undefined;

  constructor(world: World) {
    this.#world = world;
  }

  async setListeningMode(
    enabled: boolean,
    newHotkey: string | null,
    window: ShellWindow,
  ): Promise<ListeningModeResult> {
    if (enabled === Boolean(this.#letGo)) return { success: true, skipped: true };
    await (enabled ? this.#begin(window) : this.#end(newHotkey));
    return { success: true, nativeReady: true };
  }

  #begin(window: ShellWindow): Promise<void> {
    const { commands, listener, hotkeyManager } = this.#world;
    commands.pushToTalk.release(); // nobody will tell of it any more
    commands.isListeningMode = true;
    listener.stop();

    const stopWatching = oncePageEnds(window, () => void this.#end(null));
    const isOverlay = !window.isFocusable();
    if (isOverlay) {
      window.setFocusable(true);
      window.focus();
    }
    this.#letGo = () => {
      stopWatching();
      if (isOverlay && !window.isDestroyed()) window.setFocusable(false);
    };
    return hotkeyManager.suspend();
  }

  #end(newHotkey: string | null): Promise<void> {
    const { commands, hotkeyManager } = this.#world;
    this.#letGo?.();
    this.#letGo = undefined;
    commands.isListeningMode = false;
    return hotkeyManager.resume(newHotkey, commands.createHotkeyCallback());
  }
}
