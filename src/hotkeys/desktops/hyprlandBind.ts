const MODIFIERS: Record<string, string> = {
  commandorcontrol: 'CTRL',
  cmdorctrl: 'CTRL',
  control: 'CTRL',
  ctrl: 'CTRL',
  alt: 'ALT',
  option: 'ALT',
  shift: 'SHIFT',
  super: 'SUPER',
  meta: 'SUPER',
  win: 'SUPER',
  command: 'SUPER',
  cmd: 'SUPER',
};

/** A bind needs a key: of modifiers alone, the last one is it. */
const TRIGGERS: Record<string, string> = {
  CTRL: 'Control_L',
  ALT: 'Alt_L',
  SHIFT: 'Shift_L',
  SUPER: 'Super_L',
};

/** The other keys are called there as here. */
const KEYS: Record<string, string> = {
  pageup: 'Page_Up',
  pagedown: 'Page_Down',
  arrowup: 'Up',
  arrowdown: 'Down',
  arrowleft: 'Left',
  arrowright: 'Right',
  scrolllock: 'Scroll_Lock',
  printscreen: 'Print',
  enter: 'Return',
  backquote: 'grave',
  '`': 'grave',
};

const modifier = Object.keys(MODIFIERS).join('|');
const key = `F([1-9]|1\\d|2[0-4])|[a-z0-9]|Space|Escape|Tab|Backspace|Delete|Insert|Home|End|Pause|${Object.keys(KEYS).join('|')}`;
const VALID = new RegExp(`^((${modifier})(\\+(${modifier}))*\\+?)?(${key})?$`, 'i');

/** Hyprland takes binds that never fire. */
export const isValidHotkey = (hotkey: string) => hotkey !== '' && VALID.test(hotkey);

/** What `bind` and `unbind` call the hotkey, such as "CTRL SHIFT, Space"; null for a modifier alone. */
export function convertToHyprlandFormat(hotkey: string): string | null {
  const modifiers: string[] = [];
  let key: string | undefined;
  for (const part of hotkey.split('+').map((text) => text.trim())) {
    const modifier = MODIFIERS[part.toLowerCase()];
    if (modifier) modifiers.push(modifier);
    else if (part) key = KEYS[part.toLowerCase()] ?? part;
  }
  if (!key && modifiers.length > 1) key = TRIGGERS[modifiers.pop() ?? ''];
  return key ? `${[...new Set(modifiers)].join(' ')}, ${key}` : null;
}
