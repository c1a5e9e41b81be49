/*
 * Finds out whether ydotool can paste on this machine and helps the user when it can't.
 * ensureYdotool first asks isOnlyWay, so nothing is probed where something else can paste. Then
 * getYdotoolStatus gathers the facts, startDaemon tries a stopped service, and if that fails
 * missingSteps turns the same status into the text of one warning. Environment, platform and tools
 * come in through World and fall back to those of the running process.
 */
import { existsSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { debugLogger } from '../base/debugLogger.ts';
import { i18nMain } from '../base/i18nMain.ts';
import { askTool } from '../base/runTool.ts';
import type { Shell } from '../shell/contract.ts';
import type { YdotoolStatus } from './common/outputChannels.ts';
import { getLinuxSessionInfo, type LinuxSessionInfo } from './linuxSession.ts';
import { PasteTools } from './pasteTools.ts';

const PROBE_LIMIT_MS = 5000;
const START_LIMIT_MS = 10_000;
/** Distributions call the daemon's service by either name. */
const SERVICES = ['ydotoold', 'ydotool'];

/**
 * Goes between single quotes into the echo command of missingSteps, so it must not contain one
 * itself. Its group is the one that hasGroup looks for.
 */
const RULE = `KERNEL=="uinput", GROUP="input", MODE="0660", TAG+="uaccess"`;

type SetupText = 'noYdotool' | 'noDaemon' | 'noUinput' | 'noGroup' | 'newLogin' | 'noService' | 'stopped';

interface World {
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  tools?: PasteTools;
}

/** What ydotool, one of the ways to paste under Wayland, has of what it needs. */
export async function getYdotoolStatus({
  env = process.env,
  platform = process.platform,
  tools = new PasteTools(env),
}: World = {}): Promise<YdotoolStatus> {
  // These run side by side, and a rejection of one would fail the whole status; hence an
  // unreadable os-release counts as an empty text.
  const [daemonRunning, groups, rules, system] = await Promise.all([
    isDaemonRunning(env),
    askTool('groups', [], { limitMs: PROBE_LIMIT_MS, env }),
    Promise.all(['/etc/udev/rules.d', '/usr/lib/udev/rules.d', '/lib/udev/rules.d'].map(readRules)),
    readFile('/etc/os-release', 'utf8').catch(() => ''),
  ]);
  const services = [
    ...SERVICES.map((name) => `/usr/lib/systemd/user/${name}.service`),
    join(env.HOME || homedir(), '.config/systemd/user/ydotoold.service'),
  ];
  // Just these five decide allGood. hasService, hasUdevRule and isNixOS are reported beside them,
  // so a daemon started by hand can be all good without a service.
  const needs = {
    hasYdotool: tools.commandExists('ydotool'),
    hasYdotoold: tools.commandExists('ydotoold'),
    daemonRunning,
    hasUinput: tools.canAccessUinput(),
    hasGroup: groups?.includes('input') ?? false,
  };
  // The os-release pattern takes ID=nixos with or without quotes, provided both quotes are alike,
  // but not a line such as VARIANT_ID=nixos.
  return {
    isLinux: platform === 'linux',
    isWayland: getLinuxSessionInfo(env).isWayland,
    ...needs,
    hasService: services.some((path) => existsSync(path)),
    hasUdevRule: rules.join().includes('uinput'),
    isNixOS: existsSync('/etc/NIXOS') || /^ID=(["']?)nixos\1$/m.test(system),
    allGood: Object.values(needs).every(Boolean),
  };
}

/** Starts the daemon where nothing else can paste and it is only stopped; otherwise says what ydotool lacks. */
export async function ensureYdotool(dialogs: Shell['dialogs'], world: World = {}): Promise<void> {
  const { env = process.env, tools = new PasteTools(env) } = world;
  if (!isOnlyWay(getLinuxSessionInfo(env), tools)) return;
  const status = await getYdotoolStatus(world);
  debugLogger.debug('ydotool', status, 'clipboard');
  const { isLinux, hasYdotool, hasYdotoold, hasService, daemonRunning } = status;
  // allGood can't decide this: isOnlyWay has just found /dev/uinput out of reach, so hasUinput is
  // false here, yet with both programs and a running daemon there is nothing to warn about.
  if (!isLinux || (hasYdotool && hasYdotoold && daemonRunning)) return;
  if (hasYdotoold && hasService && !daemonRunning && (await startDaemon(env))) return;

  const { title, message, issues, restart, ...texts } = i18nMain.t('paste.setup', { returnObjects: true });
  const steps = missingSteps(status, texts);
  debugLogger.warn('ydotool is not set up', { issues: steps.length }, 'clipboard');
  await dialogs.showMessage({
    kind: 'warning',
    title,
    message,
    detail: [issues, ...steps, restart].join('\n\n'),
    isUnexpected: true,
  });
}

/** The portal pastes under GNOME and KDE, wtype in many other places, and our own helper wherever it has the right. */
function isOnlyWay(session: LinuxSessionInfo, tools: PasteTools): boolean {
  const { isWayland, isGnome, isKde, isWlroots } = session;
  const hasOther = isGnome || isKde || (isWlroots && tools.commandExists('wtype')) || tools.canAccessUinput();
  return isWayland && !hasOther;
}

function missingSteps(status: YdotoolStatus, texts: Record<SetupText, string>): string[] {
  const { hasYdotool, hasYdotoold, hasUinput, hasGroup, hasService, daemonRunning } = status;
  const start = 'systemctl --user start ydotoold';
  // The first line of a step gets the dash, the others are indented by two spaces. The last two
  // steps exclude each other, and both need ydotoold installed, since a service is no use without
  // its program.
  const steps: [isMissing: boolean, ...lines: string[]][] = [
    [!hasYdotool, texts.noYdotool],
    [!hasYdotoold, texts.noDaemon],
    [
      !hasUinput,
      texts.noUinput,
      `echo '${RULE}' | sudo tee /etc/udev/rules.d/70-uinput.rules`,
      'sudo udevadm control --reload-rules && sudo udevadm trigger /dev/uinput',
    ],
    [!hasGroup, texts.noGroup, texts.newLogin],
    [hasYdotoold && !hasService, texts.noService, `systemctl --user enable ydotoold && ${start}`],
    [hasYdotoold && hasService && !daemonRunning, texts.stopped, start],
  ];
  return steps.filter(([isMissing]) => isMissing).map(([, ...lines]) => `- ${lines.join('\n  ')}`);
}

async function isDaemonRunning(env: NodeJS.ProcessEnv): Promise<boolean> {
  const options = { limitMs: PROBE_LIMIT_MS, env };
  for (const name of SERVICES) {
    if ((await askTool('systemctl', ['--user', 'is-active', name], options)) === 'active') return true;
  }
  // Finds a daemon that runs outside these two user services, for instance one started by hand; -x
  // demands the whole process name.
  return (await askTool('pgrep', ['-x', 'ydotoold'], options)) !== undefined;
}

async function startDaemon(env: NodeJS.ProcessEnv): Promise<boolean> {
  for (const name of SERVICES) {
    await askTool('systemctl', ['--user', 'start', name], { limitMs: START_LIMIT_MS, env });
    // The outcome of the start itself is ignored: a name without a service just leaves the daemon
    // down, and the next name gets its turn.
    if (await isDaemonRunning(env)) return true;
  }
  return false;
}

/**
 * A missing folder gives no files and an unreadable file an empty text, so neither upsets the
 * Promise.all of getYdotoolStatus.
 */
async function readRules(folder: string): Promise<string> {
  const files = await readdir(folder).catch(() => []);
  const rules = files.filter((name) => name.endsWith('.rules'));
  const texts = rules.map((name) => readFile(join(folder, name), 'utf8').catch(() => ''));
  return (await Promise.all(texts)).join('\n');
}
