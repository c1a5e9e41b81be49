/*
 * Lends the keyboard to a page while a person chooses a new hotkey, and afterwards gives it back
 * to dictation. Beginning ends a running press, mutes the commands, has the listener catch keys
 * and suspends the registered hotkeys; ending undoes this and resumes with the new hotkey or none.
 * `#capturing` says which of the two states holds, and also where caught keys are sent.
 */
import { sendEvent } from '../bridge/sendEvent.ts';
import type { ShellWindow } from '../shell/contract.ts';
import { oncePageEnds } from '../windows/oncePageEnds.ts';
import { hotkeyChannels, type ListeningModeResult } from './common/hotkeyChannels.ts';
import type { DictationCommands } from './dictationCommands.ts';
import type { HotkeyManager } from './hotkeyManager.ts';
import { CAPTURE, type KeyListener } from './listeners/keyListener.ts';

interface World {
  hotkeyManager: HotkeyManager;
  listener: KeyListener;
  commands: DictationCommands;
}

/** While a page catches a new hotkey, all keys reach it, and none starts a dictation. */
export class HotkeyCapture {
  readonly #world: World;
  /** The window whose page captures, if one does, and what gives it back as it was. */
  #capturing: { window: ShellWindow; letGo(): void } | undefined;

  constructor(world: World) {
    this.#world = world;
    const { onWindowsHotkeyCaptured, onWindowsHotkeyCaptureCancelled } = hotkeyChannels;
    world.listener.on('capture', (hotkey) =>
      sendEvent(this.#capturing?.window, onWindowsHotkeyCaptured, hotkey),
    );
    world.listener.on('capture-cancel', () =>
      sendEvent(this.#capturing?.window, onWindowsHotkeyCaptureCancelled),
    );
  }

  async setListeningMode(
    enabled: boolean,
    newHotkey: string | null,
    window: ShellWindow,
  ): Promise<ListeningModeResult> {
    const { listener } = this.#world;
    // A repeated request changes nothing. A repeated start still answers whether the listener is
    // catching, if it is one that can.
    if (enabled === Boolean(this.#capturing)) {
      if (!enabled || !listener.startCapture) return { success: true, skipped: true };
      const isReady = listener.serves(CAPTURE);
      return { success: isReady, nativeReady: isReady, skipped: true };
    }
    if (enabled) return this.#begin(window);
    await this.#end(newHotkey);
    return { success: true, nativeReady: true };
  }

  async #begin(window: ShellWindow): Promise<ListeningModeResult> {
    const { commands, listener, hotkeyManager } = this.#world;
    commands.pushToTalk.release(); // nobody will tell of it any more
    // Set only after the release above: `run` sends no event in listening mode, so the `stop` of a
    // recording would be lost.
    commands.isListeningMode = true;
    listener.stop();
    const catching = listener.startCapture?.();

    const end = () => void this.#end(null);
    const stopWatching = oncePageEnds(window, end);
    // Whoever left it for another one wants the hotkey there.
    window.once('blurred', end);
    const isOverlay = !window.isFocusable();
    if (isOverlay) {
      window.setFocusable(true);
      window.focus();
    }
    // An overlay goes back to being unfocusable, but its window may be gone when the end of its
    // page led here.
    const letGo = () => {
      stopWatching();
      window.off('blurred', end);
      if (isOverlay && !window.isDestroyed()) window.setFocusable(false);
    };
    // Set before the first `await`, so that a second request meanwhile finds the capture begun.
    this.#capturing = { window, letGo };
    await hotkeyManager.suspend();
    // A listener without `startCapture` has nothing to wait for, which counts as success.
    const { success, reason } = (await catching) ?? { success: true };
    return { success, nativeReady: success, ...(reason && { error: reason }) };
  }

  #end(newHotkey: string | null): Promise<void> {
    const { commands, hotkeyManager } = this.#world;
    this.#capturing?.letGo();
    this.#capturing = undefined;
    commands.isListeningMode = false;
    // For the next 1000 ms the hotkey callback ignores presses, as the chosen key may still be
    // down and repeating.
    if (newHotkey) commands.chosenAt = performance.now();
    return hotkeyManager.resume(newHotkey, commands.createHotkeyCallback());
  }
}
