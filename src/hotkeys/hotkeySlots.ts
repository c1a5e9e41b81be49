import { debugLogger } from '../base/debugLogger.ts';
import { i18nMain } from '../base/i18nMain.ts';
import type { ShellShortcuts } from '../shell/contract.ts';
import type { HotkeyRefusal, HotkeyRegistrationResult } from './common/hotkeyChannels.ts';
import { getSuggestions } from './hotkeyDefaults.ts';
import {
  hasFnOrGlobeToken,
  isMouseButtonHotkey,
  isNativeListenerHotkey,
  normalizeToAccelerator,
} from './hotkeyKinds.ts';

interface HotkeySlot {
  /** As it was asked for; null in an empty slot. */
  hotkey: string | null;
  /** What the desktop registered for it; null when a key listener hears it. */
  accelerator: string | null;
  callback?: () => void;
}

/**
 * The hotkeys by what they are for, and what the desktop holds for each. One call must have ended before the next
 * begins.
 */
export class HotkeySlots {
  readonly #shortcuts: ShellShortcuts;
  readonly #platform: NodeJS.Platform;
  readonly #slots = new Map<string, HotkeySlot>();

  constructor(shortcuts: ShellShortcuts, platform: NodeJS.Platform, initialHotkey: string) {
    this.#shortcuts = shortcuts;
    this.#platform = platform;
    this.#slots.set('dictation', { hotkey: initialHotkey, accelerator: null });
  }

  getHotkey(name: string): string | null {
    return this.#slots.get(name)?.hotkey ?? null;
  }

  /** After a refusal the slot has what it had before. */
  async setupShortcuts(
    name: string,
    hotkey: string,
    callback: () => void,
  ): Promise<HotkeyRegistrationResult> {
    const isMac = this.#platform === 'darwin';
    if (!isMac && hasFnOrGlobeToken(hotkey)) {
      return refuse(i18nMain.t('hotkey.errors.globeOnlyMac'), { reason: 'unsupported_fn_key' });
    }
    const slot = this.#slots.get(name) ?? { hotkey: null, accelerator: null };
    this.#slots.set(name, slot);
    const accelerator = isNativeListenerHotkey(hotkey, this.#platform)
      ? null
      : normalizeToAccelerator(hotkey, this.#platform);
    if (accelerator && hotkey === slot.hotkey && this.#shortcuts.isRegistered(accelerator)) {
      return { success: true, hotkey };
    }

    const conflictSlot = this.#findSlotConflict(name, hotkey, accelerator);
    if (conflictSlot) {
      const error = i18nMain.t('hotkey.errors.slotConflict', { slot: conflictSlot });
      return refuse(error, { reason: 'slot_conflict', conflictSlot });
    }
    if (!isMac && isMouseButtonHotkey(hotkey)) return refuse(i18nMain.t('hotkey.errors.mouseButtonOnlyMac'));

    if (slot.accelerator) this.#shortcuts.unregister(slot.accelerator);
    const refusal = accelerator && (await this.#register(accelerator, callback));
    if (refusal) {
      const isRestored = slot.accelerator && !(await this.#register(slot.accelerator, callback));
      debugLogger.warn('Hotkey refused', { name, hotkey, previous: slot.hotkey, isRestored }, 'hotkey');
      return refusal;
    }
    Object.assign(slot, { hotkey, accelerator, callback });
    return { success: true, hotkey };
  }

  /** What the slot had is gone even after a refusal, unless no machine like this one has such a key. */
  registerSlot(name: string, hotkey: string, callback: () => void): Promise<HotkeyRegistrationResult> {
    if (this.#platform === 'darwin' || !hasFnOrGlobeToken(hotkey)) this.unregisterSlot(name);
    return this.setupShortcuts(name, hotkey, callback);
  }

  unregisterSlot(name: string): void {
    const slot = this.#slots.get(name);
    if (slot?.accelerator) this.#shortcuts.unregister(slot.accelerator);
    if (slot) Object.assign(slot, { hotkey: null, accelerator: null });
  }

  unregisterAll(): void {
    for (const name of this.#slots.keys()) this.unregisterSlot(name);
    this.#shortcuts.unregisterAll();
  }

  /** Whether the desktop holds the slot's key; the slot remembers it. */
  async hold(name: string, isWanted: boolean): Promise<void> {
    const { accelerator, callback } = this.#slots.get(name) ?? {};
    if (!accelerator || !callback || isWanted === this.#shortcuts.isRegistered(accelerator)) return;
    if (!isWanted) this.#shortcuts.unregister(accelerator);
    else if (await this.#register(accelerator, callback))
      debugLogger.warn('Another program took the hotkey meanwhile', { name, accelerator }, 'hotkey');
  }

  /** Leaves the keys to others for a while; the slots remember theirs. */
  suspend(): void {
    for (const { accelerator } of this.#slots.values()) {
      if (accelerator) this.#shortcuts.unregister(accelerator);
    }
  }

  /** Takes back all but the cancel key: what it was to cancel is over. */
  async resume(dictationHotkey: string | null, dictationCallback: () => void): Promise<void> {
    for (const [name, slot] of this.#slots) {
      if (name === 'cancel') continue;
      const [hotkey, callback] =
        name === 'dictation' ? [dictationHotkey, dictationCallback] : [slot.hotkey, slot.callback];
      if (!hotkey || !callback) continue;
      const result = await this.setupShortcuts(name, hotkey, callback);
      if (!result.success) {
        debugLogger.warn('Hotkey not registered again', { name, hotkey, error: result.error }, 'hotkey');
      }
    }
  }

  /** Answers why it failed, if it did. */
  async #register(accelerator: string, callback: () => void): Promise<HotkeyRefusal | undefined> {
    try {
      if (await this.#shortcuts.register(accelerator, callback)) return undefined;
    } catch (error) {
      return refuse((error as Error).message);
    }
    const reason = this.#getFailureReason(accelerator);
    const suggestions = getSuggestions(accelerator, this.#platform);
    const texts = [
      i18nMain.t(FAILURE_TEXTS[reason], { hotkey: accelerator }),
      i18nMain.t('hotkey.errors.trySuggestions', { suggestions: suggestions.join(', ') }),
    ];
    return refuse(texts.join(' '), { reason, suggestions });
  }

  #getFailureReason(accelerator: string): keyof typeof FAILURE_TEXTS {
    if (this.#shortcuts.isRegistered(accelerator)) return 'already_registered';
    const isDesktopsOwn = this.#platform === 'linux' && /Super|Meta/.test(accelerator);
    return isDesktopsOwn ? 'os_reserved' : 'registration_failed';
  }

  #findSlotConflict(slotName: string, hotkey: string, accelerator: string | null): string | undefined {
    for (const [name, slot] of this.#slots) {
      const isSame = slot.hotkey === hotkey || (accelerator !== null && slot.accelerator === accelerator);
      if (isSame && name !== slotName) return name;
    }
    return undefined;
  }
}

const FAILURE_TEXTS = {
  already_registered: 'hotkey.errors.alreadyRegistered',
  os_reserved: 'hotkey.errors.osReserved',
  registration_failed: 'hotkey.errors.registrationFailed',
} as const;

const refuse = (error: string, details: Omit<HotkeyRefusal, 'success' | 'error'> = {}): HotkeyRefusal => ({
  success: false,
  error,
  ...details,
});
