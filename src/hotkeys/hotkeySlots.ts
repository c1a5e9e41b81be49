/*
 * Keeps one hotkey for each named purpose and has it held by the desktop, by the shell, or by
 * neither when a key listener hears it. A setup first checks the request against all slots, then
 * asks the desktop or the shell, and writes the slot only on success. Suspending and holding
 * change what is registered but not what the slots remember, which is how the keys can be taken
 * back. The methods await in between and share the slots without a lock, so callers have to run
 * them one after another.
 */
import { debugLogger } from '../base/debugLogger.ts';
import { i18nMain } from '../base/i18nMain.ts';
import type { ShellShortcuts } from '../shell/contract.ts';
import type { HotkeyRefusal, HotkeyRegistrationResult } from './common/hotkeyChannels.ts';
import type { DesktopShortcuts, KeybindingAnswer } from './desktops/desktopShortcuts.ts';
import { getSuggestions } from './hotkeyDefaults.ts';
import {
  hasFnOrGlobeToken,
  isMouseButtonHotkey,
  isNativeListenerHotkey,
  normalizeToAccelerator,
} from './hotkeyKinds.ts';
import type { KeyListener } from './listeners/keyListener.ts';

interface HotkeySlot {
  /** As it was asked for; null in an empty slot. */
  hotkey: string | null;
  /** What the shell registered for it; null when a key listener hears it, or the desktop itself holds it. */
  accelerator: string | null;
  /**
   * Kept so that hold and resume can register the key again. It stays after the slot is emptied,
   * so a null hotkey is what marks an empty slot.
   */
  callback?: () => void;
}

/**
 * The hotkeys by what they are for, and what the desktop holds for each. One call must have ended before the next
 * begins.
 */
export class HotkeySlots {
  /** Set where the desktop itself holds some of them. */
  desktop: DesktopShortcuts | undefined;
  readonly #shortcuts: ShellShortcuts;
  readonly #listener: Pick<KeyListener, 'canHear'>;
  readonly #platform: NodeJS.Platform;
  /**
   * Slots are emptied but not deleted, so a name keeps its place in the walk order once it has
   * been used.
   */
  readonly #slots = new Map<string, HotkeySlot>();

  constructor(shortcuts: ShellShortcuts, listener: Pick<KeyListener, 'canHear'>, platform: NodeJS.Platform) {
    this.#shortcuts = shortcuts;
    this.#listener = listener;
    this.#platform = platform;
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
    // The slot enters the map before anything can be refused. If the first setup fails it stays
    // there empty, which reads as null and conflicts with nothing.
    const slot = this.#slots.get(name) ?? { hotkey: null, accelerator: null };
    this.#slots.set(name, slot);
    const desktop = this.#desktopOf(name);
    const isAccelerator = !desktop && !isNativeListenerHotkey(hotkey, this.#platform);
    const accelerator = isAccelerator ? normalizeToAccelerator(hotkey, this.#platform) : null;
    // Asking again for a key that the shell still holds changes nothing, and the earlier callback
    // stays in use. After a suspend the shell no longer holds it, so resume gets past this point
    // and registers anew.
    if (accelerator && hotkey === slot.hotkey && this.#shortcuts.isRegistered(accelerator)) {
      return { success: true, hotkey };
    }

    // Checked before any key is touched, so a conflict costs neither slot its registration.
    const conflictSlot = this.#findSlotConflict(name, hotkey, accelerator);
    if (conflictSlot) {
      const error = i18nMain.t('hotkey.errors.slotConflict', { slot: conflictSlot });
      return refuse(error, { reason: 'slot_conflict', conflictSlot });
    }
    if (!isMac && isMouseButtonHotkey(hotkey)) return refuse(i18nMain.t('hotkey.errors.mouseButtonOnlyMac'));

    if (desktop) {
      const answer = await desktop.registerKeybinding(hotkey, name, callback);
      // The desktop can't hold a hotkey made of modifiers alone. If the listener hears it, the
      // desktop's binding is dropped and the slot is filled without an accelerator; if not, the
      // setup ends in a refusal.
      const isLeftToListener = answer === 'modifier-only' && (await this.#listener.canHear(hotkey));
      if (isLeftToListener) await desktop.unregisterKeybinding(name);
      else if (answer !== true) return refuseOfDesktop(answer, hotkey);
    }
    // The old key goes first, because the new hotkey may be another spelling of the same
    // accelerator, and our own registration would then stand in its way.
    if (slot.accelerator) this.#shortcuts.unregister(slot.accelerator);
    const refusal = accelerator && (await this.#register(accelerator, callback));
    if (refusal) {
      // #register answers undefined on success, hence the negation. The slot itself has not been
      // changed yet, so it still names the old hotkey.
      const isRestored = slot.accelerator && !(await this.#register(slot.accelerator, callback));
      debugLogger.warn('Hotkey refused', { name, hotkey, previous: slot.hotkey, isRestored }, 'hotkey');
      return refusal;
    }
    Object.assign(slot, { hotkey, accelerator, callback });
    return { success: true, hotkey };
  }

  /** What the slot had is gone even after a refusal, unless no machine like this one has such a key. */
  async registerSlot(name: string, hotkey: string, callback: () => void): Promise<HotkeyRegistrationResult> {
    // Off the Mac, setup refuses an Fn or Globe key anyway, so the slot is left alone then.
    // Otherwise emptying it first means that even the same hotkey is registered afresh, with the
    // new callback.
    if (this.#platform === 'darwin' || !hasFnOrGlobeToken(hotkey)) await this.unregisterSlot(name);
    return this.setupShortcuts(name, hotkey, callback);
  }

  async unregisterSlot(name: string): Promise<void> {
    const slot = this.#slots.get(name);
    if (!slot) return;
    if (slot.accelerator) this.#shortcuts.unregister(slot.accelerator);
    // Emptied before the desktop is awaited, so getHotkey answers null from here on.
    Object.assign(slot, { hotkey: null, accelerator: null });
    const desktop = this.#desktopOf(name);
    if (desktop?.registeredSlots.has(name)) await desktop.unregisterKeybinding(name);
  }

  /** Gives up the desktop's own way: it holds none of the hotkeys that it was asked for. */
  async leaveDesktop(): Promise<void> {
    await this.desktop?.close();
    this.desktop = undefined;
  }

  /** Whether the desktop holds the slot's key; the slot remembers it. */
  async hold(name: string, isWanted: boolean): Promise<void> {
    const { hotkey, accelerator, callback } = this.#slots.get(name) ?? {};
    const desktop = this.#desktopOf(name);
    // Acts only when the wanted state differs from the present one, so a repeated call does
    // nothing.
    if (desktop && hotkey && callback && isWanted !== desktop.registeredSlots.has(name)) {
      if (isWanted) await desktop.registerKeybinding(hotkey, name, callback);
      else await desktop.unregisterKeybinding(name);
    }
    if (!accelerator || !callback || isWanted === this.#shortcuts.isRegistered(accelerator)) return;
    // A refusal is only logged. The slot keeps its hotkey, so a later call can try again.
    if (!isWanted) this.#shortcuts.unregister(accelerator);
    else if (await this.#register(accelerator, callback))
      debugLogger.warn('Another program took the hotkey meanwhile', { name, accelerator }, 'hotkey');
  }

  /** Leaves the keys to others for a while; the slots remember theirs. */
  async suspend(): Promise<void> {
    for (const { accelerator } of this.#slots.values()) {
      if (accelerator) this.#shortcuts.unregister(accelerator);
    }
    for (const name of this.desktop?.registeredSlots ?? []) await this.desktop?.unregisterKeybinding(name);
  }

  /** Takes back all but the cancel key: what it was to cancel is over. */
  async resume(dictationHotkey: string | null, dictationCallback: () => void): Promise<void> {
    // Setup writes to names that are already in the map, which adds no entries to this walk. A
    // slot that fails is logged and the others still get their turn.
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

  /**
   * A desktop may serve some slots and not others; those it doesn't serve go to the shell or the
   * listener.
   */
  #desktopOf(slot: string): DesktopShortcuts | undefined {
    return this.desktop?.serves(slot) ? this.desktop : undefined;
  }

  /** Answers why it failed, if it did. */
  async #register(accelerator: string, callback: () => void): Promise<HotkeyRefusal | undefined> {
    // The shell can refuse by answering false or by throwing. An exception gives only its message,
    // with neither reason nor suggestions.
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
    // The order decides: Super+K on Linux is already_registered if the shell has it, and
    // os_reserved if not. On Windows the second case would be registration_failed.
    if (this.#shortcuts.isRegistered(accelerator)) return 'already_registered';
    const isDesktopsOwn = this.#platform === 'linux' && /Super|Meta/.test(accelerator);
    return isDesktopsOwn ? 'os_reserved' : 'registration_failed';
  }

  #findSlotConflict(slotName: string, hotkey: string, accelerator: string | null): string | undefined {
    for (const [name, slot] of this.#slots) {
      // Two spellings conflict if they come to the same accelerator. Null is left out, or else any
      // two slots without an accelerator would seem to conflict.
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

function refuseOfDesktop(answer: Exclude<KeybindingAnswer, true>, hotkey: string): HotkeyRefusal {
  const reasons = { conflict: 'already_registered', 'modifier-only': 'os_reserved' } as const;
  // A false answer carries no cause and becomes registration_failed.
  const reason = answer ? reasons[answer] : 'registration_failed';
  return refuse(i18nMain.t(FAILURE_TEXTS[reason], { hotkey }), { reason });
}
