import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../base/debugLogger.ts';
import { i18nMain } from '../base/i18nMain.ts';
import { runTool } from '../base/runTool.ts';
import type { LinuxSessionInfo } from './linuxSession.ts';
import type { PasteTarget } from './pasteTarget.ts';
import type { PasteTools } from './pasteTools.ts';
import type { PortalPaste } from './portalPaste.ts';

const TOOL_LIMIT_MS = 2000;
/** An X11 application needs a moment to see the new clipboard owner. */
const TOOL_DELAY_MS = 50;

type LinuxPasteMethod =
  'portal' | 'uinput' | 'xtest' | 'xtest-xwayland' | 'wtype' | 'xdotool' | 'ydotool' | 'xdotool-type';

type Tool = 'wtype' | 'xdotool' | 'ydotool';

export interface Keystroke {
  /** How our own helper is told. */
  flag: string[];
  xdotool: string;
  ydotool: string[];
  ydotoolLegacy: string;
  wtype: string[];
}

// ydotool takes Linux key codes with 1 for pressed and 0 for released.
// To wtype the last argument is the release of a key that isn't down: GTK 3 overlooks the last key of a keyboard.
const CTRL_V: Keystroke = {
  flag: [],
  xdotool: 'ctrl+v',
  ydotool: ['29:1', '47:1', '47:0', '29:0'],
  ydotoolLegacy: 'ctrl+v',
  wtype: ['-M', 'ctrl', '-k', 'v', '-m', 'ctrl', '-p', 'Shift_L'],
};
const CTRL_SHIFT_V: Keystroke = {
  flag: ['--terminal'],
  xdotool: 'ctrl+shift+v',
  ydotool: ['29:1', '42:1', '47:1', '47:0', '42:0', '29:0'],
  ydotoolLegacy: 'ctrl+shift+v',
  wtype: ['-M', 'ctrl', '-M', 'shift', '-k', 'v', '-m', 'shift', '-m', 'ctrl', '-p', 'Shift_L'],
};
export const SHIFT_INSERT: Keystroke = {
  flag: ['--shift-insert'],
  xdotool: 'shift+Insert',
  ydotool: ['42:1', '110:1', '110:0', '42:0'],
  ydotoolLegacy: 'shift+Insert',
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
  portal: PortalPaste;
  env: NodeJS.ProcessEnv;
}

/** Makes the focused application paste: by our own helper, else by the first tool of the desktop that works. */
export async function pasteLinux(paste: LinuxPaste): Promise<LinuxPasteMethod> {
  const { keystroke, session, target, tools, env } = paste;

  const byHelper = await pasteByHelper(paste);
  if (byHelper) return byHelper;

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
    xdotool: () => [...activate, 'key', keystroke.xdotool],
    ydotool: async () => [
      'key',
      ...((await tools.isYdotoolLegacy()) ? [keystroke.ydotoolLegacy] : keystroke.ydotool),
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

/** Keys that go through the X server reach only its own windows. */
const canReachByX = ({ session, target }: LinuxPaste) =>
  !session.isWayland || (session.xwaylandAvailable && !target.isElsewhere);

async function pasteByHelper(paste: LinuxPaste): Promise<LinuxPasteMethod | undefined> {
  const { keystroke, session, target, tools, portal, env } = paste;
  const helper = tools.resolveLinuxFastPasteBinary();
  if (!helper) return undefined;

  const works = (...args: string[]) =>
    runTool(helper, [...args, ...keystroke.flag], {
      limitMs: TOOL_LIMIT_MS,
      what: 'linux-fast-paste',
      env,
    }).then(
      () => true,
      (error: Error) => {
        debugLogger.debug('Paste helper failed', { args, error: error.message }, 'clipboard');
        return false;
      },
    );
  const window = target.windowId ? ['--window', target.windowId] : [];

  if (!session.isWayland) return (await works(...window)) ? 'xtest' : undefined;
  if (session.isKde && (await portal.paste(helper, keystroke.flag))) return 'portal';
  if (await works('--uinput')) return 'uinput';
  if (session.isGnome && (await portal.paste(helper, keystroke.flag))) return 'portal';
  if (canReachByX(paste) && (await works(...window))) return 'xtest-xwayland';
  return undefined;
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
