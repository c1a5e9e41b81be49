import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../base/debugLogger.ts';
import { i18nMain } from '../base/i18nMain.ts';
import { runTool } from '../base/runTool.ts';
import type { LinuxSessionInfo } from './linuxSession.ts';
import type { PasteTarget } from './pasteTarget.ts';
import type { PasteTools } from './pasteTools.ts';
import type { PortalKeyboard } from './wayland/portalKeyboard.ts';

const TOOL_LIMIT_MS = 2000;
/** An X11 application needs a moment to see the new clipboard owner. */
const TOOL_DELAY_MS = 50;

type LinuxPasteMethod =
  'portal' | 'uinput' | 'xtest' | 'xtest-xwayland' | 'wtype' | 'xdotool' | 'ydotool' | 'xdotool-type';

type Tool = 'wtype' | 'xdotool' | 'ydotool';

export interface Keystroke {
  /** How our own helper is told. */
  flag: string[];
  /** The kernel's codes of its keys, in the order in which they go down. */
  codes: number[];
  /** To xdotool, and to ydotool's old series. */
  name: string;
  wtype: string[];
}

const [CTRL, SHIFT, V, INSERT] = [29, 42, 47, 110];

// To wtype the last argument is the release of a key that isn't down: GTK 3 overlooks the last key of a keyboard.
const CTRL_V: Keystroke = {
  flag: [],
  codes: [CTRL, V],
  name: 'ctrl+v',
  wtype: ['-M', 'ctrl', '-k', 'v', '-m', 'ctrl', '-p', 'Shift_L'],
};
const CTRL_SHIFT_V: Keystroke = {
  flag: ['--terminal'],
  codes: [CTRL, SHIFT, V],
  name: 'ctrl+shift+v',
  wtype: ['-M', 'ctrl', '-M', 'shift', '-k', 'v', '-m', 'shift', '-m', 'ctrl', '-p', 'Shift_L'],
};
export const SHIFT_INSERT: Keystroke = {
  flag: ['--shift-insert'],
  codes: [SHIFT, INSERT],
  name: 'shift+Insert',
  wtype: ['-M', 'shift', '-k', 'Insert', '-m', 'shift', '-p', 'Shift_L'],
};

export function chooseKeystroke(target: PasteTarget, session: LinuxSessionInfo): Keystroke {
  if (target.needsShiftInsert || (session.isWayland && target.isUnknown)) return SHIFT_INSERT;
  return target.inTerminal ? CTRL_SHIFT_V : CTRL_V;
}

class PasteSimulationError extends Error {
  readonly code = 'PASTE_SIMULATION_FAILED';
  readonly failedAttempts: FailedAttempt[];

  constructor(message: string, failedAttempts: FailedAttempt[]) {
    super(message);
    this.failedAttempts = failedAttempts;
  }
}

interface FailedAttempt {
  tool: string;
  args: string[];
  error: string;
}

interface LinuxPaste {
  text: string;
  keystroke: Keystroke;
  session: LinuxSessionInfo;
  target: PasteTarget;
  tools: PasteTools;
  portal: PortalKeyboard;
  env: NodeJS.ProcessEnv;
}

/**
 * Makes the focused application paste: by what we have ourselves, else by the first tool of the desktop that works.
 * `allowed` means that nothing was pressed, since a person had to be asked first.
 */
export async function pasteLinux(paste: LinuxPaste): Promise<LinuxPasteMethod | 'allowed'> {
  const { keystroke, session, target, tools, env } = paste;

  const byOurselves = await pasteByOurselves(paste);
  if (byOurselves) return byOurselves;

  const failedAttempts: FailedAttempt[] = [];
  const attempt = async (tool: string, command: string, args: string[]): Promise<boolean> => {
    if (!session.isWayland) await pause(TOOL_DELAY_MS);
    try {
      await runTool(command, args, { limitMs: TOOL_LIMIT_MS, what: `Paste with ${command}`, env });
      return true;
    } catch (error) {
      failedAttempts.push({ tool, args, error: (error as Error).message });
      return false;
    }
  };

  const ydotoolRuns = tools.commandExists('ydotool') && (await tools.isYdotoolDaemonRunning());
  const usable: Record<Tool, boolean> = {
    wtype: session.isWlroots && tools.commandExists('wtype'),
    xdotool: tools.commandExists('xdotool') && canReachByX(paste),
    ydotool: ydotoolRuns,
  };
  const activate = target.windowId ? ['windowactivate', '--sync', target.windowId] : [];
  const toolArgs: Record<Tool, () => string[] | Promise<string[]>> = {
    wtype: () => keystroke.wtype,
    xdotool: () => [...activate, 'key', keystroke.name],
    ydotool: async () => [
      'key',
      ...((await tools.isYdotoolLegacy()) ? [keystroke.name] : moves(codesOf(paste))),
    ],
  };
  for (const tool of toolOrder(session).filter((name) => usable[name])) {
    if (await attempt(tool, tool, await toolArgs[tool]())) return tool;
  }

  if (!session.isWayland && target.inTerminal && usable.xdotool) {
    const typed = [...activate, 'type', '--clearmodifiers', '--', onOneLine(paste.text)];
    if (await attempt('xdotool type', 'xdotool', typed)) return 'xdotool-type';
  }

  const error = new PasteSimulationError(
    failureMessage(session, tools, { ydotoolRuns, failedAttempts }),
    failedAttempts,
  );
  debugLogger.error('Paste simulation failed', { message: error.message }, 'clipboard');
  throw error;
}

/** The keys of the person's own layout: where most have the "v", Dvorak has a "k". */
const codesOf = ({ keystroke, target }: LinuxPaste): number[] =>
  keystroke.codes.map((code) => (code === V ? (target.vKey ?? V) : code));

/** ydotool is told of each key twice: 1 presses it, 0 lets go. */
const moves = (codes: number[]): string[] => [
  ...codes.map((code) => `${code}:1`),
  ...codes.toReversed().map((code) => `${code}:0`),
];

/** Keys that go through the X server reach only its own windows. */
const canReachByX = ({ session, target }: LinuxPaste) =>
  !session.isWayland || (session.xwaylandAvailable && !target.isElsewhere);

async function pasteByOurselves(paste: LinuxPaste): Promise<LinuxPasteMethod | 'allowed' | undefined> {
  const { keystroke, session, target, tools, portal, env } = paste;
  const { isWayland, isKde, isGnome } = session;
  const helper = tools.resolveLinuxFastPasteBinary();

  async function works(...args: string[]): Promise<boolean> {
    if (!helper) return false;
    try {
      await runTool(helper, [...args, ...keystroke.flag], {
        limitMs: TOOL_LIMIT_MS,
        what: 'linux-fast-paste',
        env,
      });
      return true;
    } catch (error) {
      debugLogger.debug('Paste helper failed', { args, error }, 'clipboard');
      return false;
    }
  }
  const throughX = () => works(...(target.windowId ? ['--window', target.windowId] : []));
  const throughPortal = () => portal.press(codesOf(paste));

  if (!isWayland) return (await throughX()) ? 'xtest' : undefined;
  const hasPortal = isKde || isGnome;
  // Nobody is asked for it, or sees a sign of it.
  if (hasPortal && target.windowId && (await throughX())) return 'xtest-xwayland';
  return (
    (isKde && (await throughPortal())) ||
    ((await works('--uinput')) && 'uinput') ||
    (isGnome && (await throughPortal())) ||
    (!hasPortal && canReachByX(paste) && (await throughX()) && 'xtest-xwayland') ||
    undefined
  );
}

function toolOrder(session: LinuxSessionInfo): Tool[] {
  if (!session.isWayland) return ['xdotool', 'ydotool'];
  return session.isWlroots ? ['wtype', 'xdotool', 'ydotool'] : ['ydotool', 'xdotool'];
}

/** Typed into a terminal, a line break would run what stands before it. */
function onOneLine(text: string): string {
  return text.replace(/[\r\n]+/g, ' ');
}

function failureMessage(
  session: LinuxSessionInfo,
  tools: PasteTools,
  { ydotoolRuns, failedAttempts }: { ydotoolRuns: boolean; failedAttempts: FailedAttempt[] },
): string {
  const notes = [i18nMain.t(`paste.failed.${whatIsMissing(session, tools, ydotoolRuns)}`)];
  if (tools.commandExists('ydotool') && !ydotoolRuns) {
    const command = 'systemctl --user enable --now ydotoold';
    notes.push(i18nMain.t('paste.failed.daemonStopped', { command }));
  }
  if (failedAttempts.length > 0) {
    const attempts = failedAttempts.map(({ tool, error }) => `${tool} (${error})`).join(', ');
    notes.push(i18nMain.t('paste.failed.attempts', { tools: attempts }));
  }
  return notes.join('\n\n');
}

function whatIsMissing(session: LinuxSessionInfo, tools: PasteTools, ydotoolRuns: boolean) {
  if (!session.isWayland) return 'x11';
  const hasXdotool = tools.commandExists('xdotool');
  if (session.isGnome || session.isKde) {
    if (!session.xwaylandAvailable && !ydotoolRuns) return 'needsXwayland';
    return hasXdotool || ydotoolRuns ? 'plain' : 'needsXdotool';
  }
  if (!session.isWlroots) return 'wayland';
  return tools.commandExists('wtype') || hasXdotool || ydotoolRuns ? 'plain' : 'needsWtype';
}
