const modifierNames: Record<string, string> = {
  control: 'Control',
  ctrl: 'Control',
  commandorcontrol: 'Control',
  cmdorctrl: 'Control',
  alt: 'Alt',
  option: 'Alt',
  shift: 'Shift',
  super: 'Super',
  meta: 'Super',
  win: 'Super',
  command: 'Super',
  cmd: 'Super',
};

/** X11's names of the keys that aren't called after their own character. */
const keyNames: Record<string, string> = {
  space: 'space',
  tab: 'Tab',
  enter: 'Return',
  return: 'Return',
  backspace: 'BackSpace',
  esc: 'Escape',
  escape: 'Escape',
  insert: 'Insert',
  delete: 'Delete',
  home: 'Home',
  end: 'End',
  pageup: 'Page_Up',
  pagedown: 'Page_Down',
  up: 'Up',
  down: 'Down',
  left: 'Left',
  right: 'Right',
  arrowup: 'Up',
  arrowdown: 'Down',
  arrowleft: 'Left',
  arrowright: 'Right',
  pause: 'Pause',
  printscreen: 'Print',
  capslock: 'Caps_Lock',
  numlock: 'Num_Lock',
  scrolllock: 'Scroll_Lock',
  backquote: 'grave',
  plus: 'plus',
  numadd: 'KP_Add',
  numsub: 'KP_Subtract',
  nummult: 'KP_Multiply',
  numdiv: 'KP_Divide',
  numdec: 'KP_Decimal',
  mediaplaypause: 'XF86AudioPlay',
  mediastop: 'XF86AudioStop',
  medianexttrack: 'XF86AudioNext',
  mediaprevioustrack: 'XF86AudioPrev',
};

/**
 * The one way to write an accelerator for the desktop host: `Control+Shift+k` for "shift + CmdOrCtrl + K". Two
 * modifiers are one without a key, a single modifier is none, and undefined is the answer.
 */
export function hostAccelerator(accelerator: string): string | undefined {
  const parts = accelerator.split('+').map((part) => part.trim().toLowerCase());
  const key = keyName(parts.at(-1) ?? '');
  if (key) parts.pop();
  const modifiers = new Set(parts.map((part) => modifierNames[part]));
  if (modifiers.has(undefined) || (!key && modifiers.size < 2)) return undefined;
  return [...[...modifiers].sort(), ...(key ? [key] : [])].join('+');
}

function keyName(key: string): string | undefined {
  if ([...key].length === 1) return key;
  if (/^f([1-9]|1\d|2[0-4])$/.test(key)) return key.toUpperCase();
  if (/^num\d$/.test(key)) return `KP_${key.slice(3)}`;
  return keyNames[key];
}
