/*
 * Checks what a user is told about ydotool, on a make-believe machine whose programs are small
 * shell scripts in a temporary folder. The table sends each machine through ensureYdotool and
 * compares the issues named in the message box; an empty list is expected where no message is due.
 * The last test asks getYdotoolStatus directly, because a missing group shows there without
 * leading to a message.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import type { MessageBox } from '../shell/contract.ts';
import { createFakeShell } from '../shell/fake.ts';
import { PasteTools } from './pasteTools.ts';
import { ensureYdotool, getYdotoolStatus } from './ydotoolSetup.ts';

/**
 * Each value becomes the body of a shell script. This systemctl answers active whatever it is
 * asked, so the first is-active probe already finds a running daemon.
 */
const WORKING = { ydotool: '', ydotoold: '', groups: 'echo users input', systemctl: 'echo active' };
/** It can be started, under its second name. */
const STOPPED = {
  ...WORKING,
  systemctl:
    'case "$2 $3" in "start ydotool") : > "$HOME/on";; is-active*) [ -e "$HOME/on" ] && echo active;; esac',
};

/** A session with these programs, and a service of the daemon. */
function machine(programs: Record<string, string>, hasUinput: boolean, session: NodeJS.ProcessEnv = {}) {
  const folder = temporaryFolder();
  for (const [name, script] of Object.entries(programs))
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  const services = join(folder, '.config/systemd/user');
  mkdirSync(services, { recursive: true });
  writeFileSync(join(services, 'ydotoold.service'), '');
  // PATH holds nothing but the folder, so a program that a case leaves out is missing even where
  // the host has it. The session comes last so that a case can replace the type, as the x11 one
  // does.
  const env = { HOME: folder, PATH: folder, XDG_SESSION_TYPE: 'wayland', ...session };
  // Fixed here so that the result doesn't hang on the host's own /dev/uinput.
  const tools = Object.assign(new PasteTools(env), { canAccessUinput: () => hasUinput });
  return { env, tools, platform: 'linux' as const };
}

test.each<
  [
    string,
    programs: Record<string, string>,
    hasUinput: boolean,
    issues: string[],
    session?: NodeJS.ProcessEnv,
  ]
>([
  ['all is there', WORKING, true, []],
  ['only the group is missing', { ...WORKING, groups: 'echo users' }, true, []],
  ['the daemon is only stopped', STOPPED, false, []],
  [
    'nothing is there',
    {},
    false,
    [
      'ydotool is not installed',
      'ydotoold (daemon) is not installed',
      '/dev/uinput is not accessible',
      "Your user is not in the 'input' group",
    ],
  ],
  [
    'the daemon fails',
    { ...WORKING, systemctl: 'exit 1' },
    false,
    ['/dev/uinput is not accessible', 'ydotoold service exists but is not running'],
  ],
  ['our own helper may press keys', {}, true, []],
  ['GNOME lends a keyboard', {}, false, [], { XDG_CURRENT_DESKTOP: 'GNOME' }],
  ['wtype presses the key', { wtype: '' }, false, [], { SWAYSOCK: '/run/sway' }],
  ['this is no Wayland session', {}, false, [], { XDG_SESSION_TYPE: 'x11' }],
])('when %s', async (_, programs, hasUinput, issues, session) => {
  const shell = createFakeShell();
  await ensureYdotool(shell.dialogs, machine(programs, hasUinput, session));
  const [box] = shell.callsTo('dialogs.showMessage') as [[MessageBox]?];
  const detail = box?.[0].detail ?? '';
  // An issue runs from the dash at the start of a line to the first full stop; the command lines
  // are indented and don't match.
  expect(Array.from(detail.matchAll(/^- ([^.]*)/gm), ([, issue]) => issue)).toEqual(issues);
});

test('without the group not all is good', async () => {
  expect(await getYdotoolStatus(machine(WORKING, true))).toMatchObject({ hasService: true, allGood: true });
  const status = await getYdotoolStatus(machine({ ...WORKING, groups: 'echo users' }, true));
  expect(status).toMatchObject({ daemonRunning: true, hasGroup: false, allGood: false });
});
