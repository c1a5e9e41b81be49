/*
 * Goes through tables of Linux desktops and checks which way of pasting is reported for each, what
 * is to be installed and whether somebody has to give permission. The sessions are worked out from
 * the given environment, while platform and tools are set by hand, so the machine that runs the
 * tests doesn't matter.
 */
import { expect, test } from 'vitest';
import { getLinuxSessionInfo } from './linuxSession.ts';
import { PasteTools } from './pasteTools.ts';
import { checkPasteTools } from './pasteToolsReport.ts';

const wayland = { XDG_SESSION_TYPE: 'wayland' };
const sway = { ...wayland, SWAYSOCK: '/run/sway' };
const gnome = { ...wayland, XDG_CURRENT_DESKTOP: 'GNOME', DISPLAY: ':0' };

// The fourth row has Wayland without an X server: the helper has neither that nor uinput, so no
// method is left. With DISPLAY set it works by xtest, but for X11 windows only, hence the advice
// about the group.
test.each<[env: NodeJS.ProcessEnv, has: string[], method: string | null, tools: string[], install?: string]>([
  [{}, ['helper'], 'xtest', []],
  [{}, [], null, [], 'xdotool'],
  [{}, ['xdotool', 'wtype'], 'xdotool', ['xdotool']],
  [wayland, ['helper'], null, [], 'xdotool'],
  [sway, ['helper'], null, [], 'wtype'],
  [sway, ['helper', 'uinput'], 'uinput', []],
  [{ ...wayland, DISPLAY: ':0' }, ['helper'], 'xtest', [], 'usermod -aG input $USER'],
  [gnome, ['xdotool', 'ydotool'], 'xdotool', ['xdotool', 'ydotool']],
  [gnome, ['helper'], 'xtest', []],
])('under %o, with %j, texts are pasted by %j', async (env, has, method, usable, recommendedInstall) => {
  const tools = {
    commandExists: (name: string) => has.includes(name),
    canAccessUinput: () => has.includes('uinput'),
    resolveLinuxFastPasteBinary: () => (has.includes('helper') ? '/bin/linux-fast-paste' : null),
    isYdotoolDaemonRunning: async () => true,
  } as unknown as PasteTools;
  const report = await checkPasteTools({ tools, session: getLinuxSessionInfo(env), platform: 'linux' });
  expect(report).toMatchObject({ available: method !== null, method, tools: usable });
  // Checked by itself, so that rows without advice also prove that none is given.
  expect(report.recommendedInstall).toBe(recommendedInstall);
});

test.each<[env: NodeJS.ProcessEnv, hasUinput: boolean, isAsked: boolean]>([
  [gnome, false, true],
  [gnome, true, false],
  [{ ...wayland, XDG_CURRENT_DESKTOP: 'KDE', KDE_SESSION_VERSION: '5' }, false, false],
  [{ ...wayland, XDG_CURRENT_DESKTOP: 'KDE', KDE_SESSION_VERSION: '6' }, false, true],
  [sway, false, false],
  [{}, false, false],
])(
  'under %o somebody has to allow it (with rights on the devices: %s): %s',
  async (env, hasUinput, isAsked) => {
    // The own property hides the class's method, so the rights on the real device aren't asked.
    const tools = Object.assign(new PasteTools(env, () => undefined), { canAccessUinput: () => hasUinput });
    const report = await checkPasteTools({ tools, session: getLinuxSessionInfo(env), platform: 'linux' });
    expect(report.requiresPermission).toBe(isAsked);
  },
);
