/** All bits of a code that stand for modifiers. */
const QT_MODIFIER_MASK = 0xfe000000;

/**
 * Names missing here have no number, so "Option+K" gives null.
 */
const QT_MODIFIERS: Record<string, number> = {
  control: 0x04000000,
  ctrl: 0x04000000,
  commandorcontrol: 0x04000000,
  alt: 0x08000000,
  shift: 0x02000000,
  super: 0x10000000,
  meta: 0x10000000,
};

const QT_KEYS: Record<string, number> = {
  space: 0x20,
  '`': 0x60,
  grave: 0x60,
  escape: 0x01000000,
  tab: 0x01000001,
  backspace: 0x01000003,
  return: 0x01000004,
  enter: 0x01000005,
  insert: 0x01000006,
  delete: 0x01000007,
  pause: 0x01000008,
  print: 0x01000009,
  home: 0x01000010,
  end: 0x01000011,
  left: 0x01000012,
  up: 0x01000013,
  right: 0x01000014,
  down: 0x01000015,
  pageup: 0x01000016,
  pagedown: 0x01000017,
  scrolllock: 0x01000026,
};
// Letters count by their capitals: "k" becomes 0x4b.
for (const key of 'abcdefghijklmnopqrstuvwxyz0123456789') QT_KEYS[key] = key.toUpperCase().charCodeAt(0);
// F8 becomes 0x01000030 + 7, which is 0x01000037.
for (let number = 1; number <= 12; number++) QT_KEYS[`f${number}`] = 0x01000030 + number - 1;

/** KDE's number for a hotkey; null when it has none. */
export function convertToQtKeyCode(hotkey: string): number | null {
  let code = 0;
  for (const part of hotkey.split('+')) {
    const name = part.trim().toLowerCase();
    // "ArrowLeft" is found as "left" at the last try.
    const bits = QT_MODIFIERS[name] ?? QT_KEYS[name] ?? QT_KEYS[name.replace('arrow', '')];
    // An empty part ends here too, so "Control++" has no number.
    if (bits === undefined) return null;
    // Joined bit by bit and not added, so "Control+Ctrl+K" has Control once: 0x0400004b.
    code |= bits;
  }
  return code;
}

/**
 * Control+Super, 0x14000000, leaves nothing outside the mask, while F8 leaves 0x01000037. A code
 * of 0 counts as modifiers only.
 */
export const isModifiersOnly = (code: number) => (code & ~QT_MODIFIER_MASK) === 0;
