import type { EnvironmentManager } from '../base/environmentManager.ts';
import { sendEvent } from '../bridge/sendEvent.ts';
import type { DictationPanel } from '../windows/dictationPanel.ts';
import { hotkeyChannels } from './common/hotkeyChannels.ts';
import type { Command } from './hold.ts';
import { HoldToTalk } from './holdToTalk.ts';
import type { HotkeyManager } from './hotkeyManager.ts';
import type { LinuxKeyManager } from './linuxKeyManager.ts';

/** A desktop may tell of one press twice. */
const TOGGLE_DEBOUNCE_MS = 150;

const EVENTS = {
  toggle: hotkeyChannels.onToggleDictation,
  start: hotkeyChannels.onStartDictation,
  stop: hotkeyChannels.onStopDictation,
};

interface World {
  panel: Pick<DictationPanel, 'window' | 'hideDictationPanel'>;
  settings: Pick<EnvironmentManager, 'getActivationMode'>;
  hotkeyManager: Pick<HotkeyManager, 'getCurrentHotkey'>;
  listener: Pick<LinuxKeyManager, 'serves'>;
}

/** What presses of the dictation hotkey lead to, however they are noticed. */
export class DictationCommands {
  /** The hotkey as the key listener of Windows or Linux sees it. */
  readonly pushToTalk = new HoldToTalk((command) => this.run(command));
  /** While a page catches a new hotkey, presses are meant for it alone. */
  isListeningMode = false;
  readonly #world: World;

  constructor(world: World) {
    this.#world = world;
  }

  run(command: Command | 'toggle'): void {
    const { panel } = this.#world;
    if (command === 'hide') panel.hideDictationPanel();
    else if (!this.isListeningMode) sendEvent(panel.window ?? undefined, EVENTS[command]);
  }

  /** For a desktop that tells of presses and never of releases. */
  createHotkeyCallback(): () => void {
    let lastToggle = Number.NEGATIVE_INFINITY;
    return () => {
      const { settings, hotkeyManager, listener } = this.#world;
      // Then the key listener tells of every press, and of its end.
      if (settings.getActivationMode() === 'push' || listener.serves(hotkeyManager.getCurrentHotkey()))
        return;
      const now = performance.now();
      if (now - lastToggle < TOGGLE_DEBOUNCE_MS) return;
      lastToggle = now;
      this.run('toggle');
    };
  }
}
