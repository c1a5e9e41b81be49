const MODIFIERS: Record<string, string> = {
  commandorcontrol: '<Control>',
  control: '<Control>',
  ctrl: '<Control>',
  alt: '<Alt>',
  shift: '<Shift>',
  super: '<Super>',
  meta: '<Super>',
};

const KEYS: Record<string, string> = {
  space: 'space',
  tab: 'Tab',
  escape: 'Escape',
  backspace: 'BackSpace',
  delete: 'Delete',
  return: 'Return',
  enter: 'Return',
  home: 'Home',
  end: 'End',
  insert: 'Insert',
  pause: 'Pause',
  print: 'Print',
  printscreen: 'Print',
  pageup: 'Page_Up',
  pagedown: 'Page_Down',
  scrolllock: 'Scroll_Lock',
  arrowup: 'Up',
  arrowdown: 'Down',
  arrowleft: 'Left',
  arrowright: 'Right',
  up: 'Up',
  down: 'Down',
  left: 'Left',
  right: 'Right',
  '`': 'grave',
  backquote: 'grave',
};

const VALID = new RegExp(
  `^(<(Control|Alt|Shift|Super)>)*(F([1-9]|1\\d|2[0-4])|[a-z0-9]|${[...new Set(Object.values(KEYS))].join('|')})$`,
);

/** Modifiers that GNOME has no word for are left out. What comes out may still be no shortcut. */
export function convertToGnomeFormat(hotkey: string): string {
  const parts = hotkey.split('+').map((part) => part.trim().toLowerCase());
  const [key = '', ...modifiers] = parts.filter(Boolean).reverse();
  const tokens = modifiers.reverse().map((modifier) => MODIFIERS[modifier] ?? '');
  return tokens.join('') + (KEYS[key] ?? (/^f\d+$/.test(key) ? key.toUpperCase() : key));
}

/** GNOME takes any text as a binding, and ignores what it doesn't understand. */
export const isValidShortcut = (accelerator: string) => VALID.test(accelerator);

/** People and other programs write one shortcut in several ways. */
export function isSameShortcut(one: string, other: string): boolean {
  return normalize(one) === normalize(other);
}

function normalize(accelerator: string): string {
  const modifiers = Array.from(accelerator.toLowerCase().matchAll(/<(\w+)>/g), ([, name]) =>
    name === 'primary' ? 'control' : name,
  );
  return [...modifiers.sort(), accelerator.toLowerCase().replace(/<\w+>/g, '')].join('+');
}
