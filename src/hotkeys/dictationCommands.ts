import type { EnvironmentManager } from '../base/environmentManager.ts';
import { sendEvent } from '../bridge/sendEvent.ts';
import type { ShellPower } from '../shell/contract.ts';
import type { DictationPanel } from '../windows/dictationPanel.ts';
import { hotkeyChannels } from './common/hotkeyChannels.ts';
import { oncePerPress } from './desktops/repeatedKey.ts';
import type { Command } from './hold.ts';
import { HoldToTalk } from './holdToTalk.ts';
import type { HotkeyManager } from './hotkeyManager.ts';
import type { KeyListener } from './listeners/keyListener.ts';
import { meaningOfShortcut } from './shortcutPress.ts';

/** A key that was just chosen may still be down, and begins to repeat sooner. */
const LONGEST_REPEAT_DELAY_MS = 1000;
/** On macOS the release of a combination is told by another program, which may have ended. */
const LONGEST_MAC_PRESS_MS = 300_000;

const EVENTS = {
  listen: hotkeyChannels.onOpenMicrophone,
  forget: hotkeyChannels.onCloseMicrophone,
  hide: hotkeyChannels.onCloseMicrophone,
  toggle: hotkeyChannels.onToggleDictation,
  start: hotkeyChannels.onStartDictation,
  stop: hotkeyChannels.onStopDictation,
};

interface World {
  panel: Pick<DictationPanel, 'window' | 'hideDictationPanel'>;
  settings: Pick<EnvironmentManager, 'getActivationMode'>;
  hotkeyManager: Pick<HotkeyManager, 'getCurrentHotkey' | 'tellsReleases'>;
  listener: Pick<KeyListener, 'serves' | 'expectPress'>;
  power: Pick<ShellPower, 'isLocked'>;
  platform: NodeJS.Platform;
}

/** What presses of the dictation hotkey lead to, however they are noticed. */
export class DictationCommands {
  readonly pushToTalk: HoldToTalk = new HoldToTalk((command) => {
    if (command === 'listen') void this.#listen(this.pushToTalk);
    else this.run(command);
  });
  /** Of modifiers alone, with which other programs' shortcuts begin: it counts once no other key has followed. */
  readonly tap: HoldToTalk = new HoldToTalk((command) => {
    if (command === 'listen') void this.#listen(this.tap);
    else if (command === 'forget') this.run(command);
    else if (command !== 'stop') void this.toggle();
  });
  /** While a page catches a new hotkey, presses are meant for it alone. */
  isListeningMode = false;
  /** When a page has caught the hotkey. */
  chosenAt = Number.NEGATIVE_INFINITY;
  /** Called at each press, also at one that ends a dictation: the text is for whatever is in front now. */
  onPress = () => {};
  /** Called when a dictation begins to record, and when it has ended, however it did. */
  onRecording = (_isRecording: boolean) => {};
  readonly #world: World;

  constructor(world: World) {
    this.#world = world;
  }

  run(command: Command | 'toggle'): void {
    const { panel } = this.#world;
    if (command === 'hide') panel.hideDictationPanel();
    if (this.isListeningMode) return;
    sendEvent(panel.window, EVENTS[command]);
    panel.window?.page.hurry();
  }

  /** Behind a locked screen nothing begins: the answer is there long before the key has been held for long enough. */
  async #listen(press: HoldToTalk): Promise<void> {
    if (await this.#world.power.isLocked()) press.release();
    else if (press.isUndecided) this.run('listen');
  }

  /** Behind a locked screen it only ends what is still going on. */
  async toggle(): Promise<void> {
    this.run((await this.#world.power.isLocked()) ? 'stop' : 'toggle');
  }

  /** A combination on macOS; a listener tells when one of its modifiers is released. */
  holdOnMac(): void {
    this.onPress();
    this.pushToTalk.press({ longest: LONGEST_MAC_PRESS_MS });
  }

  /** What a shortcut calls that people have given our command; it toggles whatever the mode is. */
  createCommandCallback(): () => void {
    const press = oncePerPress(() => {
      if (this.isListeningMode) return;
      this.onPress();
      void this.toggle();
    });
    return () => {
      // Whoever hears the same key has told of its press already; its last repeat comes late.
      const isHeardElsewhere = [this.pushToTalk, this.tap].some((hold) =>
        hold.wasHeldWithin(LONGEST_REPEAT_DELAY_MS),
      );
      if (!isHeardElsewhere) press();
    };
  }

  /** What the desktop calls at every press of the hotkey. */
  createHotkeyCallback(): () => void {
    let lastToggle = Number.NEGATIVE_INFINITY;
    return () => {
      const { settings, hotkeyManager, listener, platform } = this.#world;
      const hotkey = hotkeyManager.getCurrentHotkey();
      const isHeardElsewhere = listener.serves(hotkey);
      if (isHeardElsewhere) listener.expectPress?.();
      const now = performance.now();
      const meaning = meaningOfShortcut({
        hotkey,
        mode: settings.getActivationMode(),
        platform,
        isHeardElsewhere,
        tellsReleases: hotkeyManager.tellsReleases,
        sinceLastToggle: now - lastToggle,
      });
      const isJustChosen = now - this.chosenAt < LONGEST_REPEAT_DELAY_MS;
      if (this.isListeningMode || isJustChosen || !meaning) return;
      if (meaning === 'hold') return platform === 'darwin' ? this.holdOnMac() : this.pushToTalk.press();
      lastToggle = now;
      this.onPress();
      void this.toggle();
    };
  }
}
