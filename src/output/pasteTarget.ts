import { unlinkSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../base/debugLogger.ts';
import { askTool } from '../base/runTool.ts';
import type { LinuxSessionInfo } from './linuxSession.ts';
import type { PasteTools } from './pasteTools.ts';

/** The X11 window that has the focus, as far as it is known. */
export interface XWindow {
  /** In decimal. */
  windowId?: string;
  /** No X11 window has it, says the X server. */
  isElsewhere?: boolean;
  /** The X server's time of what was last typed or clicked in it; undefined where the window doesn't tell. */
  lastInput?: string;
}

/** What is known of the window that will get the paste. */
export interface PasteTarget extends XWindow {
  inTerminal: boolean;
  /** Only Shift+Insert pastes there. */
  needsShiftInsert: boolean;
  /** No window told its class or program. */
  isUnknown: boolean;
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
];
const SHIFT_INSERT_PROGRAMS = ['konsole', 'xterm', 'rxvt', 'emacs', 'gvim'];

/** From the lower-case names that a window gives of itself: its class and its program. */
export function classifyTarget(signals: string[]): Omit<PasteTarget, keyof XWindow> {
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
  env: NodeJS.ProcessEnv = process.env,
): Promise<PasteTarget> {
  const ask = askIn(env);
  const { pid, xClass, ...xWindow } = await focusedXWindow(session, tools, env);
  const program = await programName(pid);
  const windowClass =
    xClass ||
    (session.isKde && (await kdeWindowClass(tools, ask))) ||
    (session.isHyprland &&
      tools.commandExists('hyprctl') &&
      hyprlandClass(await ask('hyprctl', 'activewindow', '-j')));
  const signals = [windowClass, program].filter(
    (name) => typeof name === 'string' && name !== '',
  ) as string[];
  return { ...xWindow, ...classifyTarget(signals.map((name) => name.toLowerCase())) };
}

type Ask = (command: string, ...args: string[]) => Promise<string | undefined>;
const askIn =
  (env: NodeJS.ProcessEnv): Ask =>
  (command, ...args) =>
    askTool(command, args, { limitMs: 1000, env });

/** Our helper tells all at once; xdotool takes three runs, and the one of Debian 12 doesn't know classes. */
export async function focusedXWindow(
  session: LinuxSessionInfo,
  tools: PasteTools,
  env: NodeJS.ProcessEnv,
): Promise<XWindow & { pid?: string; xClass?: string }> {
  if (session.isWayland && !session.xwaylandAvailable) return { isElsewhere: true };
  const ask = askIn(env);
  const helper = tools.resolveLinuxFastPasteBinary();
  if (helper) {
    const [windowId, pid, xClass, lastInput] = (await ask(helper, '--target'))?.split('\n') ?? [];
    if (windowId === '0') return { isElsewhere: true };
    return { windowId, pid, xClass, lastInput: lastInput === '0' ? undefined : lastInput };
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

function hyprlandClass(answer: string | undefined): string | undefined {
  try {
    const window: unknown = JSON.parse(answer ?? '{}');
    const name = (window as { class?: unknown } | null)?.class;
    return typeof name === 'string' ? name : undefined;
  } catch (error) {
    debugLogger.warn('hyprctl gave no window', { error }, 'clipboard');
    return undefined;
  }
}

async function kdeWindowClass(tools: PasteTools, ask: Ask): Promise<string | undefined> {
  if (tools.commandExists('kdotool')) {
    const id = await ask('kdotool', 'getactivewindow');
    const name = id && (await ask('kdotool', 'getwindowclassname', id));
    if (name) return name;
  }
  const qdbus = ['qdbus6', 'qdbus'].find((command) => tools.commandExists(command));
  return qdbus && kwinWindowClass((...args) => ask(qdbus, 'org.kde.KWin', ...args), ask);
}

const KWIN_MARKER = `HV_CLASS_${process.pid}`;
let kwinScript: string | undefined;

/** KWin tells the active window only to scripts of its own, and a script can only speak to the journal. */
async function kwinWindowClass(kwin: (...args: string[]) => Promise<string | undefined>, ask: Ask) {
  try {
    kwinScript ??= await writeKwinScript();
    const script = await kwin('/Scripting', 'loadScript', kwinScript);
    if (!script) return undefined;
    try {
      await kwin(`/Scripting/Script${script}`, 'run');
      await pause(30);
      const newest = [
        '--identifier=kwin_wayland_wrapper',
        '--since=3 seconds ago',
        '-n',
        '5',
        '--no-pager',
        '-o',
        'cat',
      ];
      return (
        classInJournal(await ask('journalctl', '--user', ...newest)) ??
        classInJournal(await ask('journalctl', ...newest))
      );
    } finally {
      await kwin(`/Scripting/Script${script}`, 'stop');
    }
  } catch (error) {
    debugLogger.warn('KWin could not be asked for the active window', { error }, 'clipboard');
    return undefined;
  }
}

/** The desktop runs this file, so nobody else may have made it: it is created new, for us alone. */
async function writeKwinScript(): Promise<string> {
  const path = join(tmpdir(), `kwin-active-class-${process.pid}.js`);
  const statement = `print("${KWIN_MARKER}:" + (workspace.activeWindow ? workspace.activeWindow.resourceClass : ""));\n`;
  await writeFile(path, statement, { flag: 'wx', mode: 0o600 });
  process.once('exit', () => {
    try {
      unlinkSync(path);
    } catch {
      // Gone already.
    }
  });
  return path;
}

function classInJournal(lines: string | undefined): string | undefined {
  return lines
    ?.split('\n')
    .map((line) => line.split(`${KWIN_MARKER}:`)[1]?.trim())
    .findLast(Boolean);
}
