/*
 * Tells by which method this computer can paste, whether that needs a permission and what would
 * help if it can't. macOS and Windows have a method in any case, and a helper only changes which.
 * Linux depends on the session, the helper and the installed tools together. Called without
 * arguments it makes new PasteTools, so answers remembered by others aren't used.
 */
import { resolveBinaryPath } from '../base/processUtils.ts';
import type { PasteToolsResult } from './common/outputChannels.ts';
import { getLinuxSessionInfo, type LinuxSessionInfo } from './linuxSession.ts';
import { PasteTools } from './pasteTools.ts';

interface World {
  tools: PasteTools;
  session: LinuxSessionInfo;
  platform: NodeJS.Platform;
  findHelper: typeof resolveBinaryPath;
}

/** Whether texts can be pasted by themselves on this machine, and what to install where they can't. */
export async function checkPasteTools({
  tools = new PasteTools(),
  session = getLinuxSessionInfo(),
  platform = process.platform,
  findHelper = resolveBinaryPath,
}: Partial<World> = {}): Promise<PasteToolsResult> {
  if (platform === 'darwin') {
    const method = findHelper('macos-fast-paste') ? 'cgevent' : 'applescript';
    return { platform, available: true, method, requiresPermission: true, tools: [] };
  }
  if (platform === 'win32') {
    const terminalAware = findHelper('windows-fast-paste.exe') !== undefined;
    const method = terminalAware ? 'sendinput' : 'powershell';
    return { platform, available: true, method, requiresPermission: false, terminalAware, tools: [] };
  }

  const { isWayland, isWlroots, isGnome, isKde, xwaylandAvailable } = session;
  const hasX11 = !isWayland || xwaylandAvailable;
  // The order is the preference, since the first one is the method where the helper doesn't work.
  // The daemon is looked for only if ydotool exists.
  const usable = [
    isWlroots && tools.commandExists('wtype') && 'wtype',
    hasX11 && tools.commandExists('xdotool') && 'xdotool',
    tools.commandExists('ydotool') && (await tools.isYdotoolDaemonRunning()) && 'ydotool',
  ].filter((tool) => tool !== false);
  const hasNativeBinary = tools.resolveLinuxFastPasteBinary() !== null;
  const hasUinput = tools.canAccessUinput();
  // The helper needs an X server or the right to write to uinput; being installed isn't enough.
  const helperWorks = hasNativeBinary && (hasX11 || hasUinput);
  const available = helperWorks || usable.length > 0;
  const ownMethod = isWayland && hasUinput ? 'uinput' : 'xtest';
  const hasPortal = isGnome || isKde;
  // Pasting may work here, but not into native Wayland windows.
  const onlyX11Applications = isWayland && !hasPortal && !hasUinput && usable.length === 0;
  // Plasma 6 needs the permission even with uinput, GNOME only without it.
  return {
    platform: 'linux',
    available,
    method: helperWorks ? ownMethod : (usable[0] ?? null),
    requiresPermission: session.isPlasma6 || (isGnome && !hasUinput),
    tools: usable,
    isWayland,
    xwaylandAvailable,
    hasNativeBinary,
    hasUinput,
    ...(!available && { recommendedInstall: isWlroots ? 'wtype' : 'xdotool' }),
    ...(available && onlyX11Applications && { recommendedInstall: 'usermod -aG input $USER' }),
  };
}
