import { createStore } from 'zustand/vanilla';
import { logger } from '../../base/ui/logger.ts';
import type { Platform } from '../../base/ui/platform.ts';
import { isModifier, KeyCombination } from './keyCombination.ts';

const MESSAGE_MS = 4000;

export interface HotkeyCatcherOptions {
  value: string;
  /** Registers the hotkey; false means that it was refused. */
  onChange: (hotkey: string) => Promise<boolean>;
  /** Told of a hotkey that breaks the owner's rules; without it the field says why. */
  onInvalid?: (hotkey: string, message: string) => void;
  /** The field has lost the focus, and the keys are everybody's again. */
  onBlur?: () => void;
  disabled?: boolean;
  /** The owner's rules: why people can't have a hotkey. */
  validate?: (hotkey: string) => string | null | undefined;
}

/** What the field shows. */
interface Shown {
  phase: 'idle' | 'arming' | 'capturing';
  /** As people call them. */
  heldModifiers: string[];
  isFnHeld: boolean;
  message: string | null;
}
const NOTHING = { heldModifiers: [], isFnHeld: false, message: null };

type Key = Pick<
  KeyboardEvent,
  | 'code'
  | 'key'
  | 'repeat'
  | 'ctrlKey'
  | 'metaKey'
  | 'altKey'
  | 'shiftKey'
  | 'timeStamp'
  | 'preventDefault'
  | 'stopPropagation'
>;

const log = (message: string, context?: Record<string, unknown>) =>
  void logger.debug(message, context, 'hotkey-capture');
const warn = (message: string, context: Record<string, unknown>) =>
  void logger.warn(message, context, 'hotkey-capture');

/**
 * Makes the next keys that reach a field a hotkey. While it has the focus the main process keeps all hotkeys quiet;
 * on Windows it also hears keys that no page is told of, and must be ready before any key counts.
 */
export class HotkeyCatcher {
  readonly shown = createStore<Shown>(() => ({ phase: 'idle', ...NOTHING }));
  options: HotkeyCatcherOptions;
  readonly #platform: Platform;
  /** Takes the focus from the field. */
  readonly #leaveField: () => void;
  readonly #keys: KeyCombination;
  /** The capture that is going on. Each is another object, by which a late answer is told. */
  #capture: { takesKeys: boolean; fn?: 'held' | 'combined' } | undefined;
  /** To be named to the main process in the end. */
  #caught: string | null = null;
  #messageTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(options: HotkeyCatcherOptions, platform: Platform, leaveField: () => void) {
    this.options = options;
    this.#platform = platform;
    this.#leaveField = leaveField;
    this.#keys = new KeyCombination(platform);
  }

  /** What the field itself doesn't hear. The answer ends it, for a field that goes away. */
  listen(): () => void {
    const { bridge } = globalThis;
    const unlessIdle =
      <Args extends unknown[]>(listener: (...args: Args) => void) =>
      (...args: Args) =>
        void (this.#capture && listener(...args));
    const cancel = unlessIdle(() => this.#cancel());
    const stops = {
      darwin: [
        bridge?.onGlobeKeyPressed(unlessIdle(() => this.#followGlobe(true))),
        bridge?.onGlobeKeyReleased(unlessIdle(() => this.#followGlobe(false))),
      ],
      win32: [
        bridge?.onWindowsHotkeyCaptured(unlessIdle((hotkey: string) => void this.#finish(hotkey))),
        bridge?.onWindowsHotkeyCaptureCancelled(cancel),
      ],
      linux: [],
    }[this.#platform];
    // Another window may take the keyboard; WebKit doesn't tell the field that it has lost it.
    window.addEventListener('blur', cancel);
    return () => {
      for (const stop of stops) stop?.();
      window.removeEventListener('blur', cancel);
      this.#capture = undefined;
      clearTimeout(this.#messageTimer);
      this.#giveKeysBack(null);
    };
  }

  readonly handlers = {
    onFocus: () => void this.#arm(),
    onBlur: () => {
      log('capture blurred', { captured: this.#caught });
      this.#end();
      this.#giveKeysBack(this.#caught);
      this.#caught = null;
      this.options.onBlur?.();
    },
    onKeyDown: (event: Key) => this.#press(event),
    onKeyUp: (event: Key) => {
      if (this.options.disabled) return;
      event.preventDefault();
      const hotkey = this.#keys.release(event, event.timeStamp);
      this.shown.setState({ heldModifiers: [] });
      if (hotkey && this.#capture?.takesKeys) void this.#finish(this.#withFn(hotkey));
    },
    onMouseDown: (event: Pick<MouseEvent, 'button' | 'preventDefault'>) => {
      const button = { 3: 'MouseButton4', 4: 'MouseButton5' }[event.button];
      if (this.options.disabled || !button || !this.#capture?.takesKeys) return;
      event.preventDefault();
      void this.#finish(button);
    },
  };

  async #arm(): Promise<void> {
    const { value, disabled } = this.options;
    if (disabled || this.#capture) return;
    log('capture arming', { value });
    const mustWait = this.#platform === 'win32' && globalThis.bridge !== undefined;
    const own = { takesKeys: !mustWait };
    this.#capture = own;
    this.#caught = null;
    this.#show(mustWait ? 'arming' : 'capturing');
    try {
      const answer = await globalThis.bridge?.setHotkeyListeningMode(true);
      if (this.#capture !== own) return;
      if (answer && (!answer.success || answer.nativeReady === false)) {
        warn('native capture failed to arm', { error: answer.error ?? 'listener-not-ready' });
        return this.#leave();
      }
    } catch (error) {
      if (this.#capture !== own) return;
      warn('capture failed to arm', { error });
      return this.#leave();
    }
    log('capture armed', { value });
    own.takesKeys = true;
    this.shown.setState({ phase: 'capturing' });
  }

  #press(event: Key): void {
    const { code, key, ctrlKey, metaKey, altKey, shiftKey } = event;
    const leadsOn = code === 'Tab' && !ctrlKey && !metaKey && !altKey;
    if (this.options.disabled || leadsOn) return;
    event.preventDefault();
    event.stopPropagation();
    // One that repeats was pressed before the field was there, such as the Enter that opened it. A modifier only seems
    // to, where its last release went to another window, as with Alt+Tab.
    if (!this.#capture?.takesKeys || (event.repeat && !isModifier(event))) return;
    log('keydown', { code, key, ctrlKey, metaKey, altKey, shiftKey });
    if (code === 'Escape') {
      this.#cancel();
      return;
    }
    const hotkey = this.#keys.press(event, event.timeStamp);
    this.shown.setState({ heldModifiers: this.#keys.labels });
    if (!hotkey) return;
    this.#keys.forget();
    void this.#finish(this.#withFn(hotkey));
  }

  /** With the Globe key held, which only macOS tells of. */
  #withFn(hotkey: string): string {
    if (!this.#capture?.fn) return hotkey;
    this.#capture.fn = 'combined';
    return `Fn+${hotkey}`;
  }

  #followGlobe(isDown: boolean): void {
    if (!this.#capture) return;
    const wasAlone = this.#capture.fn === 'held';
    this.#capture.fn = isDown ? 'held' : undefined;
    this.shown.setState({ isFnHeld: isDown, ...(isDown && { message: null }) });
    if (!isDown && wasAlone) void this.#finish('GLOBE');
  }

  async #finish(hotkey: string): Promise<void> {
    const { validate, onInvalid, onChange } = this.options;
    const refusal = validate?.(hotkey);
    if (refusal) {
      log('capture rejected by validation', { hotkey, message: refusal });
      if (onInvalid) {
        onInvalid(hotkey, refusal);
        return this.#leave();
      }
      this.#show('capturing', refusal);
      this.#messageTimer = setTimeout(() => this.shown.setState({ message: null }), MESSAGE_MS);
      return;
    }
    log('captured', { hotkey });
    this.shown.setState({ message: null });
    this.#capture = undefined;
    const isRegistered = await onChange(hotkey).catch((error: unknown) => {
      warn('registration rejected', { hotkey, error });
      return false;
    });
    this.#caught = isRegistered === false ? null : hotkey;
    this.#leave();
  }

  #cancel(): void {
    log('capture cancelled');
    this.#caught = null;
    this.#leave();
  }

  #leave(): void {
    this.#end();
    this.#leaveField();
  }

  #end(): void {
    this.#capture = undefined;
    this.#show('idle');
  }

  #show(phase: Shown['phase'], message: string | null = null): void {
    clearTimeout(this.#messageTimer);
    this.#keys.forget();
    this.shown.setState({ phase, ...NOTHING, message });
  }

  #giveKeysBack(caught: string | null): void {
    void globalThis.bridge?.setHotkeyListeningMode(false, caught).catch(() => {});
  }
}
