import { debugLogger } from '../base/debugLogger.ts';
import type { EnvironmentManager } from '../base/environmentManager.ts';
import { i18nMain } from '../base/i18nMain.ts';
import { sendEvent } from '../bridge/sendEvent.ts';
import type { Shell } from '../shell/contract.ts';
import type { DictationPanel } from '../windows/dictationPanel.ts';
import { type HotkeyProblem, type HotkeyStatus, hotkeyChannels } from './common/hotkeyChannels.ts';
import { shortcutCommand } from './desktops/offerShortcuts.ts';
import type { DictationCommands } from './dictationCommands.ts';
import { isModifierOnlyHotkey, isRightSideModifier, needsNativeListener } from './hotkeyKinds.ts';
import type { HotkeyManager } from './hotkeyManager.ts';
import type { KeyListener } from './listeners/keyListener.ts';

/** A listener that fails is started again, each time after twice the delay unless it has worked for a while. */
const FIRST_DELAY_MS = 100;
const LONGEST_DELAY_MS = 60_000;
/** For so long nobody notices, and a press that is under way goes on. */
const SHORT_DELAY_MS = 1000;
/** The unlocking that follows is one with the waking. */
const WAKE_DELAY_MS = 750;

interface World {
  shell: Pick<Shell, 'notify' | 'windows'>;
  panel: Pick<DictationPanel, 'window'>;
  settings: Pick<EnvironmentManager, 'getActivationMode' | 'hasOwnShortcut'>;
  hotkeyManager: HotkeyManager;
  listener: KeyListener;
  commands: DictationCommands;
  platform: NodeJS.Platform;
}

/** Lets the key listener serve the dictation hotkey whenever the desktop's own shortcut isn't enough. */
export class KeyListenerWiring {
  /** What the windows say of the hotkey; null until it is known. */
  status: HotkeyStatus | null = null;
  readonly #firstStatus = Promise.withResolvers<HotkeyStatus>();
  readonly firstStatus = this.#firstStatus.promise;
  readonly #world: World;
  #isHotkeyKnown = false;
  /** The hotkey and the mode that were the last to be followed. */
  #followed = '';
  #startedAt = 0;
  #nextDelay = FIRST_DELAY_MS;
  /** Set from the end of one that failed until the next one listens. */
  #restart: NodeJS.Timeout | undefined;
  #hasToldWhyItFails = false;

  constructor(world: World) {
    this.#world = world;
    const { panel, settings, hotkeyManager, listener, commands, platform } = world;

    const isOfModifiers = () => {
      const hotkey = hotkeyManager.getCurrentHotkey();
      return isModifierOnlyHotkey(hotkey) || isRightSideModifier(hotkey);
    };
    listener.on('key-down', () => {
      if (settings.getActivationMode() === 'push') commands.pushToTalk.press();
      else commands.tap.press(isOfModifiers() ? {} : { minHold: 0 });
    });
    listener.on('key-up', () => {
      commands.pushToTalk.release();
      commands.tap.release();
    });
    listener.on('other-key', () => {
      if (isOfModifiers()) commands.pushToTalk.interrupt();
      commands.tap.interrupt();
    });

    listener.on('ready', (isDown) => {
      if (commands.isListeningMode) return;
      this.#takeKey();
      const isRestarted = this.#restart !== undefined;
      this.#restart = undefined;
      if (!isRestarted || settings.getActivationMode() === 'tap') return;
      // The one before it could not see this press to its end, or not at all.
      if (isDown) commands.pushToTalk.press();
      else commands.pushToTalk.release();
    });

    listener.on('permission-denied', () => {
      sendEvent(panel.window, hotkeyChannels.onLinuxPttPermissionDenied);
      this.#leaveKeyToOthers('noPermission');
    });
    const tellPage = (reason: 'error' | 'binary_not_found', message: string) => {
      debugLogger.warn('No key listener', { reason, message }, 'hotkey');
      if (platform !== 'win32') return;
      const { onWindowsPushToTalkUnavailable } = hotkeyChannels;
      sendEvent(panel.window, onWindowsPushToTalkUnavailable, { reason, message });
    };
    listener.on('error', ({ message }) => {
      tellPage('error', message);
      commands.tap.release();
      if (performance.now() - this.#startedAt > LONGEST_DELAY_MS) this.#nextDelay = FIRST_DELAY_MS;
      if (this.#nextDelay > SHORT_DELAY_MS) this.#leaveKeyToOthers('noListener');
      clearTimeout(this.#restart);
      this.#restart = setTimeout(() => this.#listen(), this.#nextDelay);
      this.#nextDelay = Math.min(this.#nextDelay * 2, LONGEST_DELAY_MS);
    });
    listener.on('unavailable', () => {
      tellPage('binary_not_found', i18nMain.t('windows.pttUnavailable'));
      this.#leaveKeyToOthers('noListener');
    });

    hotkeyManager.on('released', (mayBeTouch) => {
      if (listener.serves(hotkeyManager.getCurrentHotkey())) return;
      if (mayBeTouch && commands.pushToTalk.isRecording)
        sendEvent(panel.window, hotkeyChannels.onHotkeyTouched);
      commands.pushToTalk.release();
    });
    hotkeyManager.on('hotkey-changed', (hotkey) => {
      this.#isHotkeyKnown = true;
      // It was just caught, and is heard as soon as its page lets go of the keyboard.
      if (hotkey && commands.isListeningMode && this.status?.hotkey)
        this.#tellWindows({ ...this.status, hotkey });
      this.follow();
    });
  }

  /** After every change of hotkey or mode. A press that the listener can't see to its end is ended. */
  follow(): void {
    const { hotkeyManager, settings, commands, platform } = this.#world;
    if (commands.isListeningMode || !this.#isHotkeyKnown) return;
    const followed = `${settings.getActivationMode()} ${hotkeyManager.getCurrentHotkey()}`;
    // The listener of macOS is another one, and goes on.
    if (platform !== 'darwin' && followed !== this.#followed) commands.pushToTalk.release();
    this.#followed = followed;
    this.#listen();
  }

  #listen(): void {
    const { hotkeyManager, settings, listener, commands, platform } = this.#world;
    if (commands.isListeningMode) return;
    const hotkey = hotkeyManager.getCurrentHotkey();
    const isNeeded = needsNativeListener(hotkey, settings.getActivationMode(), platform);
    if (hotkey && (isNeeded || !hotkeyManager.hearsAllWindows)) {
      this.#startedAt = performance.now();
      listener.start(hotkey);
    } else {
      listener.stop();
      this.#takeKey();
    }
  }

  /** Windows no longer tells a listener of keys that slept with the machine, and doesn't say so. */
  restartAfterSleep(): void {
    const { commands, listener } = this.#world;
    clearTimeout(this.#restart);
    this.#restart = setTimeout(() => {
      if (commands.isListeningMode) return;
      listener.stop();
      this.#listen();
    }, WAKE_DELAY_MS);
  }

  stop(): void {
    clearTimeout(this.#restart);
    this.#world.listener.stop();
  }

  #takeKey(): void {
    const { hotkeyManager } = this.#world;
    const hotkey = hotkeyManager.getCurrentHotkey();
    void hotkeyManager.hold(true);
    this.#tellWindows(hotkey ? { hotkey } : { hotkey, problem: 'taken' });
  }

  /** While nobody hears how long it is held. The desktop itself may tell of that, or of a press where one is enough. */
  #leaveKeyToOthers(problem: HotkeyProblem): void {
    const { settings, hotkeyManager } = this.#world;
    if (hotkeyManager.tellsReleases || (settings.getActivationMode() === 'tap' && hotkeyManager.desktop)) {
      this.#takeKey();
      return;
    }
    this.#world.commands.pushToTalk.release();
    void hotkeyManager.hold(false);
    const hotkey = hotkeyManager.getCurrentHotkey();
    if (hotkeyManager.hearsAllWindows) {
      this.#tellOfProblem({ hotkey, problem: hotkeyManager.desktop === 'GNOME' ? 'noKeyRepeat' : problem });
    } else if (settings.hasOwnShortcut()) {
      this.#tellWindows({ hotkey: null });
    } else {
      this.#tellOfProblem({ hotkey: null, problem: 'notHeard', command: shortcutCommand('Toggle') });
    }
  }

  /** A shortcut of the desktop called us, so people needn't be told how to have one. */
  tellOfOwnShortcut(): void {
    if (this.status?.problem) this.#tellWindows({ hotkey: null });
  }

  #tellOfProblem(status: HotkeyStatus): void {
    this.#tellWindows(status);
    if (this.#hasToldWhyItFails) return;
    this.#hasToldWhyItFails = true;
    const { why, help } = describeProblem(status);
    void this.#world.shell.notify({ title: why, body: help });
  }

  #tellWindows(status: HotkeyStatus): void {
    this.status = status;
    this.#firstStatus.resolve(status);
    for (const window of this.#world.shell.windows.all())
      sendEvent(window, hotkeyChannels.onHotkeyStatus, status);
  }
}

/** For people who don't see the window. */
export function describeProblem({ problem = 'taken', command = '' }: HotkeyStatus, lng?: string) {
  const help = i18nMain.t(`hotkey.problems.${problem}.help`, { lng });
  return { why: i18nMain.t(`hotkey.problems.${problem}.why`, { lng }), help: `${help} ${command}`.trim() };
}
