import type { Platform } from '../../base/ui/platform.ts';

type Key = Pick<KeyboardEvent, 'code' | 'key'>;
type Modifier = 'ctrl' | 'meta' | 'alt' | 'shift';

/** By the key codes: what the events say of held modifiers isn't always true. */
const MODIFIER_KEY_CODES: Record<string, Modifier> = {
  ControlLeft: 'ctrl',
  ControlRight: 'ctrl',
  MetaLeft: 'meta',
  MetaRight: 'meta',
  OSLeft: 'meta',
  OSRight: 'meta',
  AltLeft: 'alt',
  AltRight: 'alt',
  ShiftLeft: 'shift',
  ShiftRight: 'shift',
};

export const isModifier = ({ code }: Pick<Key, 'code'>): boolean => code in MODIFIER_KEY_CODES;

const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, i) => from + i);
const sameNames = (names: string[]) => Object.fromEntries(names.map((name) => [name, name]));

/** What a hotkey calls the keys that browsers tell of. */
export const KEY_CODE_ACCELERATOR_MAP: Record<string, string> = {
  ...Object.fromEntries([...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].map((letter) => [`Key${letter}`, letter])),
  ...Object.fromEntries(
    range(0, 9).flatMap((n) => [
      [`Digit${n}`, `${n}`],
      [`Numpad${n}`, `num${n}`],
    ]),
  ),
  ...sameNames(range(1, 24).map((n) => `F${n}`)),
  ...{ Backquote: '`', Minus: '-', Equal: '=', BracketLeft: '[', BracketRight: ']', Backslash: '\\' },
  ...{ Semicolon: ';', Quote: "'", Comma: ',', Period: '.', Slash: '/' },
  ...sameNames(['Space', 'Tab', 'Enter', 'Backspace', 'Insert', 'Delete', 'Home', 'End', 'PageUp']),
  ...sameNames(['PageDown', 'Pause', 'PrintScreen', 'CapsLock', 'MediaPlayPause', 'MediaStop']),
  ...{ Escape: 'Esc', ArrowUp: 'Up', ArrowDown: 'Down', ArrowLeft: 'Left', ArrowRight: 'Right' },
  ...{ ScrollLock: 'Scrolllock', NumLock: 'Numlock', NumpadEnter: 'Enter' },
  ...{ NumpadAdd: 'numadd', NumpadSubtract: 'numsub', NumpadMultiply: 'nummult' },
  ...{ NumpadDivide: 'numdiv', NumpadDecimal: 'numdec' },
  ...{ MediaTrackNext: 'MediaNextTrack', MediaTrackPrevious: 'MediaPreviousTrack' },
};

const modifiersOf = (codes: Iterable<string>) =>
  new Set(Array.from(codes, (code) => MODIFIER_KEY_CODES[code]));

function modifierNames(held: Set<Modifier | undefined>, platform: Platform): string[] {
  const names: [Modifier, string][] = [
    ['ctrl', 'Control'],
    ['meta', platform === 'darwin' ? 'Command' : 'Super'],
    ['alt', 'Alt'],
    ['shift', 'Shift'],
  ];
  return names.filter(([modifier]) => held.has(modifier)).map(([, name]) => name);
}

/** A key with the modifiers that are held, or nothing for a modifier and for a key without a name. */
export function formatKeyboardAccelerator(
  { code, key }: Key,
  heldCodes: Iterable<string>,
  platform: Platform,
): string | undefined {
  const name = KEY_CODE_ACCELERATOR_MAP[code];
  if (!name) return undefined;
  // Letters change their places with the layout, and a hotkey means what is printed on the key.
  const label = code.startsWith('Key') && /^[a-z]$/i.test(key) ? key.toUpperCase() : name;
  return [...modifierNames(modifiersOf(heldCodes), platform), label].join('+');
}

/** Several modifiers, or a single one of the right-hand side. */
export function resolveModifierOnlyHotkey(
  heldCodes: Iterable<string>,
  platform: Platform,
): string | undefined {
  const codes = [...heldCodes];
  const held = modifiersOf(codes);
  if (held.size > 1) return modifierNames(held, platform).join('+');
  const isMac = platform === 'darwin';
  const rightSide: Record<string, string> = {
    ControlRight: 'RightControl',
    MetaRight: isMac ? 'RightCommand' : 'RightSuper',
    OSRight: isMac ? 'RightCommand' : 'RightSuper',
    AltRight: isMac ? 'RightOption' : 'RightAlt',
    ShiftRight: 'RightShift',
  };
  return rightSide[codes.at(-1) ?? ''];
}

/** Whoever lets go of modifiers sooner has only touched them. */
const MIN_HOLD_MS = 200;

/** Turns keys that go down and up into a hotkey. */
export class KeyCombination {
  readonly #platform: Platform;
  readonly #down = new Set<string>();
  /** The modifiers that were held together last. */
  #held: string[] = [];
  #startedAt: number | undefined;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** Answers the hotkey that is complete with this key. */
  press(event: Key, now: number): string | undefined {
    const isMac = this.#platform === 'darwin';
    if (!isMac && [event.code, event.key].some((name) => name === 'Fn' || name === 'FnLock')) return 'Fn';
    if (isModifier(event)) this.#down.add(event.code);
    this.#held = [...this.#down];
    this.#startedAt ??= now;
    const accelerator = formatKeyboardAccelerator(event, this.#held, this.#platform);
    if (accelerator || isModifier(event) || isMac) return accelerator;
    return event.key || event.code || 'Unsupported';
  }

  /** Modifiers alone are complete when the first of them is released. */
  release(event: Key, now: number): string | undefined {
    const held = this.#held;
    const heldFor = now - (this.#startedAt ?? now);
    this.#down.delete(event.code);
    this.forget();
    const isComplete = isModifier(event) && heldFor >= MIN_HOLD_MS;
    return isComplete ? resolveModifierOnlyHotkey(held, this.#platform) : undefined;
  }

  /** Keys that are still down belong to what comes next. */
  forget(): void {
    this.#held = [];
    this.#startedAt = undefined;
  }

  /** How people call the modifiers that are held. */
  get labels(): string[] {
    const held = modifiersOf(this.#held);
    const labels: [Modifier, string][] = {
      darwin: [
        ['meta', 'Cmd'],
        ['ctrl', 'Ctrl'],
        ['alt', 'Option'],
        ['shift', 'Shift'],
      ],
      win32: [
        ['ctrl', 'Ctrl'],
        ['meta', 'Win'],
        ['alt', 'Alt'],
        ['shift', 'Shift'],
      ],
      linux: [
        ['ctrl', 'Ctrl'],
        ['meta', 'Super'],
        ['alt', 'Alt'],
        ['shift', 'Shift'],
      ],
    }[this.#platform] as [Modifier, string][];
    return labels.filter(([modifier]) => held.has(modifier)).map(([, label]) => label);
  }
}
