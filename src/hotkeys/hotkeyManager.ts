import { EventEmitter } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../base/debugLogger.ts';
import type { EnvironmentManager } from '../base/environmentManager.ts';
import { i18nMain } from '../base/i18nMain.ts';
import { inTurn } from '../base/inTurn.ts';
import { sendEvent } from '../bridge/sendEvent.ts';
import type { Shell, ShellWindow } from '../shell/contract.ts';
import {
  type HotkeyRefusal,
  type HotkeyRegistrationResult,
  type HotkeyUpdateResult,
  hotkeyChannels,
} from './common/hotkeyChannels.ts';
import type { DesktopShortcuts } from './desktops/desktopShortcuts.ts';
import { openDesktopShortcuts } from './desktops/openDesktopShortcuts.ts';
import { FALLBACK_HOTKEYS, getEffectiveDefaultHotkey } from './hotkeyDefaults.ts';
import { HotkeySlots } from './hotkeySlots.ts';
import type { KeyListener } from './listeners/keyListener.ts';
import { isFnUsageAvailable, readAppleFnUsageType } from './macosFnUsage.ts';

/** What a desktop needs to give its keys back. */
const LONGEST_FAREWELL_MS = 1000;

interface World {
  shell: Pick<Shell, 'shortcuts' | 'windows'>;
  settings: Pick<EnvironmentManager, 'getDictationKey' | 'saveDictationKey'>;
  listener: Pick<KeyListener, 'canHear'>;
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  readFnUsage?: typeof readAppleFnUsageType;
  openDesktop?: typeof openDesktopShortcuts;
}

/**
 * The global hotkeys: "dictation", and "cancel" while there is something to cancel. The desktop answers late, so
 * whatever changes them waits for its turn.
 */
export class HotkeyManager extends EventEmitter<{
  /** The dictation hotkey that works from now on; null while none does. */
  'hotkey-changed': [hotkey: string | null];
  /** Of the dictation hotkey, where the desktop itself tells of that. */
  released: [mayBeTouch?: boolean];
}> {
  readonly #shortcuts: Shell['shortcuts'];
  readonly #windows: Shell['windows'];
  readonly #settings: World['settings'];
  readonly #platform: NodeJS.Platform;
  readonly #env: NodeJS.ProcessEnv;
  readonly #readFnUsage: typeof readAppleFnUsageType;
  readonly #openDesktop: typeof openDesktopShortcuts;
  readonly #slots: HotkeySlots;
  readonly #inTurn = inTurn();
  #panel: ShellWindow | undefined;

  constructor({
    shell,
    settings,
    listener,
    platform = process.platform,
    env = process.env,
    readFnUsage = readAppleFnUsageType,
    openDesktop = openDesktopShortcuts,
  }: World) {
    super();
    this.#shortcuts = shell.shortcuts;
    this.#windows = shell.windows;
    this.#settings = settings;
    this.#platform = platform;
    this.#env = env;
    this.#readFnUsage = readFnUsage;
    this.#openDesktop = openDesktop;
    this.#slots = new HotkeySlots(shell.shortcuts, listener, platform);
  }

  /** The dictation hotkey that is registered; null until one is. */
  getCurrentHotkey(): string | null {
    return this.getSlotHotkey('dictation');
  }
  getSlotHotkey(name: string): string | null {
    return this.#slots.getHotkey(name);
  }
  getEffectiveDefaultHotkey(): string {
    const hotkey = getEffectiveDefaultHotkey(this.#platform, this.#env, this.#readFnUsage);
    debugLogger.info('Default hotkey', { hotkey }, 'hotkey');
    return hotkey;
  }
  isFnHotkeyAvailable(): boolean {
    return isFnUsageAvailable(this.#readFnUsage({ platform: this.#platform }));
  }

  /** The dictation hotkey of the start; the windows hear when it isn't the one that the user chose. */
  initializeHotkey(panel: ShellWindow, callback: () => void): Promise<void> {
    this.#panel = panel;
    return this.#inTurn(async () => {
      try {
        const isServed = await this.#registerWithDesktop(panel, callback);
        if (!isServed) await this.#loadSavedHotkeyOrDefault(panel, callback);
      } catch (error) {
        debugLogger.error('Failed to initialize hotkey', { error }, 'hotkey');
      }
      this.#announceChange();
    });
  }

  /** The user chose another hotkey. After a refusal the old one goes on working, and stays saved. */
  updateHotkey(hotkey: string, callback: () => void): Promise<HotkeyUpdateResult> {
    return this.#inTurn(async () => {
      const { desktop } = this.#slots;
      const result = await this.#slots.setupShortcuts('dictation', hotkey, callback);
      if (!result.success) {
        const { error, reason, suggestions } = result;
        const isOddKey = desktop && desktop.name !== 'KDE' && reason === 'registration_failed';
        const message = isOddKey
          ? `Failed to update ${desktop.name} hotkey to "${hotkey}". Check the format is valid.`
          : error;
        if (reason === 'slot_conflict') return { success: false, message, reason };
        return { success: false, message, ...(suggestions && { suggestions }) };
      }
      this.#announceChange();
      this.#settings.saveDictationKey(hotkey);
      sendEvent(this.#panel, hotkeyChannels.onSettingUpdated, { key: 'dictationKey', value: hotkey });
      const way = desktop ? ` (via ${desktop.label})` : '';
      return { success: true, message: `Hotkey updated to: ${hotkey}${way}` };
    });
  }

  registerSlot(name: string, hotkey: string, callback: () => void): Promise<HotkeyRegistrationResult> {
    return this.#inTurn(() => this.#slots.registerSlot(name, hotkey, callback));
  }
  unregisterSlot(name: string): Promise<void> {
    return this.#inTurn(() => this.#slots.unregisterSlot(name));
  }

  /** Leaves all keys to others while a page catches a new hotkey. */
  suspend(): Promise<void> {
    return this.#inTurn(async () => {
      await this.#slots.suspend();
      this.emit('hotkey-changed', null);
    });
  }
  /** A hotkey that was just chosen comes in place of the current one. */
  resume(newHotkey: string | null, callback: () => void): Promise<void> {
    return this.#inTurn(async () => {
      await this.#slots.resume(newHotkey || this.getCurrentHotkey(), callback);
      this.#announceChange();
    });
  }

  /** Leaves the dictation key to other programs, or takes it back. */
  hold(isWanted: boolean): Promise<void> {
    return this.#inTurn(() => this.#slots.hold('dictation', isWanted));
  }

  /** At the end of the application, which can't wait for long. */
  async unregisterAll(): Promise<void> {
    this.#shortcuts.unregisterAll();
    const left = this.#inTurn(() => this.#slots.leaveDesktop());
    await Promise.race([left, pause(LONGEST_FAREWELL_MS, undefined, { ref: false })]);
  }

  /** Which desktop holds the hotkeys itself. */
  get desktop(): DesktopShortcuts['name'] | undefined {
    return this.#slots.desktop?.name;
  }

  /** Whether presses are told of in every window: under Wayland the shell's own shortcuts hear only those of X11. */
  get hearsAllWindows(): boolean {
    return this.desktop !== undefined || this.#env.XDG_SESSION_TYPE !== 'wayland';
  }

  /** Whether that desktop tells how long the dictation hotkey is held. */
  get tellsReleases(): boolean {
    return this.#slots.desktop?.tellsReleases ?? false;
  }

  async #findDesktop(): Promise<DesktopShortcuts | undefined> {
    const desktop = await this.#openDesktop(this.#env);
    desktop?.on('released', (slot, mayBeTouch) => slot === 'dictation' && this.emit('released', mayBeTouch));
    desktop?.on('changed', () => this.#announceChange());
    return desktop;
  }

  /** Answers false where the desktop holds no hotkeys itself, or none that we have for it. */
  async #registerWithDesktop(panel: ShellWindow, callback: () => void): Promise<boolean> {
    if (this.#platform !== 'linux') return false;
    this.#slots.desktop ??= await this.#findDesktop();
    const { desktop } = this.#slots;
    if (!desktop) return false;

    const saved =
      (await this.#readHotkeyOfPage(panel)) ||
      this.#settings.getDictationKey().trim() ||
      this.getEffectiveDefaultHotkey();
    const result = await this.#slots.setupShortcuts('dictation', saved, callback);
    if (result.success) {
      this.#notifyActiveHotkey(saved);
      return true;
    }
    // Its service may have failed, and then does so for every key.
    const knowsKey = desktop.name !== 'KDE' || result.reason !== 'registration_failed';
    if (knowsKey && (await this.#tryFallbacks(saved, callback))) return true;
    if (knowsKey && desktop.name === 'KDE') {
      const error = i18nMain.t('hotkey.errors.registrationFailed', { hotkey: saved });
      this.#notifyHotkeyFailure(saved, { ...result, error });
      return true;
    }
    await this.#slots.leaveDesktop();
    return false;
  }

  async #loadSavedHotkeyOrDefault(panel: ShellWindow, callback: () => void): Promise<void> {
    const setUp = (hotkey: string) => this.#slots.setupShortcuts('dictation', hotkey, callback);

    const ownKey = this.#settings.getDictationKey().trim();
    const saved = ownKey || (await this.#readHotkeyOfPage(panel));
    if (saved) {
      if (!ownKey) this.#settings.saveDictationKey(saved);
      const result = await setUp(saved);
      if (result.success) return ownKey ? undefined : this.#notifyActiveHotkey(saved);
      this.#notifyHotkeyFailure(saved, result);
    }

    const preferred = this.getEffectiveDefaultHotkey();
    const result = await setUp(preferred);
    if (result.success) {
      if (preferred === 'GLOBE') this.#settings.saveDictationKey(preferred);
      return;
    }

    if (await this.#tryFallbacks(preferred, callback)) return;
    this.#notifyHotkeyFailure(preferred, result);
  }

  async #tryFallbacks(original: string, callback: () => void): Promise<boolean> {
    for (const fallback of FALLBACK_HOTKEYS) {
      if (!(await this.#slots.setupShortcuts('dictation', fallback, callback)).success) continue;
      // Only here: the windows' own storage keeps the hotkey that the user chose.
      this.#settings.saveDictationKey(fallback);
      this.#notifyActiveHotkey(fallback);
      for (const window of this.#windows.all()) {
        sendEvent(window, hotkeyChannels.onHotkeyFallbackUsed, { original, fallback });
      }
      return true;
    }
    return false;
  }

  /** The windows keep the hotkey too. */
  async #readHotkeyOfPage(panel: ShellWindow): Promise<string> {
    try {
      const hotkey = await panel.page.run('localStorage.getItem("dictationKey")');
      return typeof hotkey === 'string' && hotkey.trim() ? hotkey : '';
    } catch (error) {
      debugLogger.warn("The page's hotkey can't be read", { error }, 'hotkey');
      return '';
    }
  }

  #announceChange(): void {
    this.emit('hotkey-changed', this.getCurrentHotkey());
  }

  #notifyActiveHotkey(hotkey: string): void {
    for (const window of this.#windows.all()) sendEvent(window, hotkeyChannels.onDictationKeyActive, hotkey);
  }

  #notifyHotkeyFailure(hotkey: string, { error, suggestions = [...FALLBACK_HOTKEYS] }: HotkeyRefusal): void {
    sendEvent(this.#panel, hotkeyChannels.onHotkeyRegistrationFailed, { hotkey, error, suggestions });
  }
}
