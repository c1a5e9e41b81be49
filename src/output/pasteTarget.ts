import { readFile } from 'node:fs/promises';
import { askTool } from '../base/runTool.ts';
import type { LinuxSessionInfo } from './linuxSession.ts';
import type { PasteTools } from './pasteTools.ts';
import type { NativeWindows } from './wayland/nativeWindows.ts';

/** The window that has the focus, as far as it is known. */
export interface FocusedWindow {
  /** An X11 window's, in decimal. */
  windowId?: string;
  /** No X11 window has it, says the X server. */
  isElsewhere?: boolean;
  /** A native window's, in the words of its desktop. */
  nativeId?: string;
  /** The X server's time of what was last typed or clicked in it; undefined where the window doesn't tell. */
  lastInput?: string;
}

/** What is known of the window that will get the paste. */
export interface PasteTarget extends FocusedWindow {
  inTerminal: boolean;
  /** Only Shift+Insert pastes there. */
  needsShiftInsert: boolean;
  /** No window told its class or program. */
  isUnknown: boolean;
  /** No program's window has the keyboard. */
  isBackground?: boolean;
  /** The kernel's code of the key that writes "v" in the person's layout. */
  vKey?: number;
}

// An entry counts wherever it stands in a name.
const TERMINAL_CLASSES = [
  'konsole',
  'gnome-terminal',
  'terminal',
  'kitty',
  'alacritty',
  'terminator',
  'xterm',
  'urxvt',
  'rxvt',
  'tilix',
  'terminology',
  'wezterm',
  'foot',
  'yakuake',
  'ghostty',
  'guake',
  'tilda',
  'hyper',
  'tabby',
  'sakura',
  'warp',
  'termius',
  'waveterm',
  'kgx', // GNOME's Console, which native windows call by the next name
  'gnome.console',
  'ptyxis',
  'blackbox',
  'roxterm',
  'cool-retro-term',
];
const SHIFT_INSERT_PROGRAMS = ['konsole', 'xterm', 'rxvt', 'mlterm', 'emacs', 'gvim'];

/** From the lower-case names that a window gives of itself: its class and its program. */
export function classifyTarget(signals: string[]): Omit<PasteTarget, keyof FocusedWindow> {
  const has = (names: string[]) => signals.some((signal) => names.some((name) => signal.includes(name)));
  return {
    // "st" is a terminal, too, but stands in the names of many other programs.
    inTerminal: has(TERMINAL_CLASSES) || signals.some((signal) => /^st(-|$)/.test(signal)),
    needsShiftInsert: has(SHIFT_INSERT_PROGRAMS),
    isUnknown: signals.length === 0,
  };
}

/** Finds out which window has the focus, so that it gets the keystroke it answers to. Never fails. */
export async function detectPasteTarget(
  session: LinuxSessionInfo,
  tools: PasteTools,
  nativeWindows: NativeWindows,
  env: NodeJS.ProcessEnv,
): Promise<PasteTarget> {
  const { pid, xClass, ...window } = await focusedXWindow(session, tools, env);
  const native = session.isWayland && !xClass ? await nativeWindows.focused(session) : undefined;
  const names = [xClass || native?.name, await programName(pid)];
  const signals = names.flatMap((name) => (name ? [name.toLowerCase()] : []));
  return { ...window, nativeId: native?.id, isBackground: native?.isBackground, ...classifyTarget(signals) };
}

/** Our helper tells all at once; xdotool takes three runs, and the one of Debian 12 doesn't know classes. */
export async function focusedXWindow(
  session: LinuxSessionInfo,
  tools: PasteTools,
  env: NodeJS.ProcessEnv,
): Promise<FocusedWindow & { pid?: string; xClass?: string; vKey?: number }> {
  if (session.isWayland && !session.xwaylandAvailable) return { isElsewhere: true };
  const ask = (command: string, ...args: string[]) => askTool(command, args, { limitMs: 1000, env });
  const helper = tools.resolveLinuxFastPasteBinary();
  if (helper) {
    const [v, windowId, pid, xClass, lastInput] = (await ask(helper, '--target'))?.split('\n') ?? [];
    const vKey = v === undefined ? undefined : Number(v);
    if (windowId === '0') return { isElsewhere: true, vKey };
    return { windowId, pid, xClass, lastInput: lastInput === '0' ? undefined : lastInput, vKey };
  }
  if (!tools.commandExists('xdotool')) return {};
  const id = await ask('xdotool', 'getactivewindow');
  const about = (question: string) =>
    id ? ask('xdotool', question, id) : ask('xdotool', 'getactivewindow', question);
  const [name, owner] = await Promise.all([about('getwindowclassname'), about('getwindowpid')]);
  return { windowId: id, pid: owner, xClass: name };
}

async function programName(pid: string | undefined): Promise<string | undefined> {
  const id = Number.parseInt(pid ?? '', 10);
  if (!(id > 0)) return undefined;
  const name = await readFile(`/proc/${id}/comm`, 'utf8').catch(() => '');
  return name.trim() || undefined;
}
