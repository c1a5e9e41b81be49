import {
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react';
import { logger } from '../../base/ui/logger.ts';
import { getPlatform } from '../../base/ui/platform.ts';
import { isModifier, KeyCombination } from './keyCombination.ts';

const MESSAGE_MS = 4000;

export interface HotkeyCaptureOptions {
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

const log = (message: string, context?: Record<string, unknown>) =>
  void logger.debug(message, context, 'hotkey-capture');
const warn = (message: string, context: Record<string, unknown>) =>
  void logger.warn(message, context, 'hotkey-capture');

/**
 * Makes the next keys that reach a field a hotkey. While it has the focus the main process keeps all hotkeys quiet;
 * on Windows it also hears keys that no page is told of, and must be ready before any key counts.
 */
export function useHotkeyCapture(field: RefObject<HTMLElement | null>, options: HotkeyCaptureOptions) {
  const { value, onChange, onInvalid, onBlur, disabled = false, validate } = options;
  const [platform] = useState(getPlatform);
  const [phase, setPhase] = useState<'idle' | 'arming' | 'capturing'>('idle');
  const [heldModifiers, setHeldModifiers] = useState<string[]>([]);
  const [message, setMessage] = useState<string | null>(null);
  const [isFnHeld, setIsFnHeld] = useState(false);
  const [keys] = useState(() => new KeyCombination(platform));
  /** The capture that is going on. Each is another object, by which a late answer is told. */
  const capture = useRef<{ takesKeys: boolean; fn?: 'held' | 'combined' }>(undefined);
  /** To be named to the main process in the end. */
  const captured = useRef<string | null>(null);
  const messageTimer = useRef<ReturnType<typeof setTimeout>>(undefined);

  function showNothing() {
    clearTimeout(messageTimer.current);
    keys.forget();
    setMessage(null);
    setHeldModifiers([]);
    setIsFnHeld(false);
  }

  function end() {
    capture.current = undefined;
    showNothing();
    setPhase('idle');
  }

  function leave() {
    end();
    field.current?.blur();
  }

  async function arm() {
    if (disabled || capture.current) return;
    log('capture arming', { value });
    const mustWait = platform === 'win32' && globalThis.bridge !== undefined;
    const own = { takesKeys: !mustWait };
    capture.current = own;
    captured.current = null;
    showNothing();
    setPhase(mustWait ? 'arming' : 'capturing');
    try {
      const answer = await globalThis.bridge?.setHotkeyListeningMode(true);
      if (capture.current !== own) return;
      if (answer && (!answer.success || answer.nativeReady === false)) {
        warn('native capture failed to arm', { error: answer.error ?? 'listener-not-ready' });
        return leave();
      }
    } catch (error) {
      if (capture.current !== own) return;
      warn('capture failed to arm', { error });
      return leave();
    }
    log('capture armed', { value });
    own.takesKeys = true;
    setPhase('capturing');
  }

  async function finish(hotkey: string) {
    const refusal = validate?.(hotkey);
    if (refusal) {
      log('capture rejected by validation', { hotkey, message: refusal });
      showNothing();
      if (onInvalid) {
        onInvalid(hotkey, refusal);
        return leave();
      }
      setMessage(refusal);
      messageTimer.current = setTimeout(() => setMessage(null), MESSAGE_MS);
      return;
    }
    log('captured', { hotkey });
    setMessage(null);
    capture.current = undefined;
    const isRegistered = await onChange(hotkey).catch((error: unknown) => {
      warn('registration rejected', { hotkey, error });
      return false;
    });
    captured.current = isRegistered === false ? null : hotkey;
    leave();
  }

  function cancel() {
    log('capture cancelled');
    captured.current = null;
    leave();
  }

  /** With the Globe key held, which only macOS tells of. */
  function withFn(hotkey: string): string {
    if (!capture.current?.fn) return hotkey;
    capture.current.fn = 'combined';
    return `Fn+${hotkey}`;
  }

  function onKeyDown(event: KeyboardEvent) {
    if (disabled) return;
    event.preventDefault();
    event.stopPropagation();
    // One that repeats was pressed before the field was there, such as the Enter that opened it. A modifier only seems
    // to, where its last release went to another window, as with Alt+Tab.
    if (!capture.current?.takesKeys || (event.repeat && !isModifier(event))) return;
    const { code, key, ctrlKey, metaKey, altKey, shiftKey } = event;
    log('keydown', { code, key, ctrlKey, metaKey, altKey, shiftKey });
    if (code === 'Escape') return cancel();
    const hotkey = keys.press(event, event.timeStamp);
    setHeldModifiers(keys.labels);
    if (!hotkey) return;
    keys.forget();
    void finish(withFn(hotkey));
  }

  function onKeyUp(event: KeyboardEvent) {
    if (disabled) return;
    event.preventDefault();
    const hotkey = keys.release(event, event.timeStamp);
    setHeldModifiers([]);
    if (hotkey && capture.current?.takesKeys) void finish(withFn(hotkey));
  }

  function onMouseDown(event: MouseEvent) {
    const button = { 3: 'MouseButton4', 4: 'MouseButton5' }[event.button];
    if (disabled || !button || !capture.current?.takesKeys) return;
    event.preventDefault();
    void finish(button);
  }

  function onFocusLost() {
    log('capture blurred', { captured: captured.current });
    end();
    void globalThis.bridge?.setHotkeyListeningMode(false, captured.current).catch(() => {});
    captured.current = null;
    onBlur?.();
  }

  const onGlobe = useEffectEvent((isDown: boolean) => {
    const now = capture.current;
    if (!now) return;
    const wasAlone = now.fn === 'held';
    now.fn = isDown ? 'held' : undefined;
    setIsFnHeld(isDown);
    if (isDown) setMessage(null);
    else if (wasAlone) void finish('GLOBE');
  });
  const onCaptured = useEffectEvent((hotkey: string) => void (capture.current && finish(hotkey)));
  const onCancelled = useEffectEvent(() => void (capture.current && cancel()));
  useEffect(() => {
    const { bridge } = globalThis;
    const stops = {
      darwin: [
        bridge?.onGlobeKeyPressed(() => onGlobe(true)),
        bridge?.onGlobeKeyReleased(() => onGlobe(false)),
      ],
      win32: [
        bridge?.onWindowsHotkeyCaptured((hotkey) => onCaptured(hotkey)),
        bridge?.onWindowsHotkeyCaptureCancelled(() => onCancelled()),
      ],
      linux: [],
    }[platform];
    return () => {
      for (const stop of stops) stop?.();
    };
  }, [platform]);

  // Another window may take the keyboard; WebKit doesn't tell the field that it has lost it.
  const onWindowLeft = useEffectEvent(() => void (capture.current && cancel()));
  useEffect(() => {
    const leave = () => onWindowLeft();
    window.addEventListener('blur', leave);
    return () => window.removeEventListener('blur', leave);
  }, []);

  useEffect(
    () => () => {
      capture.current = undefined;
      clearTimeout(messageTimer.current);
      void globalThis.bridge?.setHotkeyListeningMode(false, null).catch(() => {});
    },
    [],
  );

  return {
    phase,
    /** As people call them. */
    heldModifiers: isFnHeld ? [...heldModifiers, 'Fn'] : heldModifiers,
    message,
    isFnHeld,
    handlers: {
      onFocus: () => void arm(),
      onBlur: onFocusLost,
      onKeyDown,
      onKeyUp,
      onMouseDown,
    },
  };
}
