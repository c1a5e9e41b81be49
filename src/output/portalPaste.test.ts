/*
 * Tests PortalPaste together with the linux-fast-paste helper against a desktop portal that is
 * played here. Before each test a private D-Bus daemon starts, and an object on it answers the
 * helper's calls. A test steers that object through `answers` and `token`, and reads the result
 * from `asked`, `keys` and the token file. These variables are shared and start afresh each time,
 * so a test has to set them before it pastes.
 */
import { spawn } from 'node:child_process';
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import dbus from 'dbus-native';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { firstLine } from '../../test/desktop/programs.ts';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { resolveBinaryPath } from '../base/processUtils.ts';
import { PortalPaste } from './portalPaste.ts';

const PORTAL = 'org.freedesktop.portal';
const OBJECT = '/org/freedesktop/portal/desktop';
const helper = resolveBinaryPath('linux-fast-paste') ?? '';

/** How the person answers the portal's question. */
const [ALLOWED, REFUSED, CLOSED] = [0, 1, 2];

let folder: string;
let closeDesktop: () => void;
let env: NodeJS.ProcessEnv;
/** The person's next answers, and the token that comes with a permission. */
let answers: number[];
let token: string | undefined;
/** The tokens with which the portal was asked. */
let asked: (string | undefined)[];
let keys: [code: number, isDown: number][];

// The environment names the private bus and a temporary cache folder, so that neither the portal
// nor the stored token of the desktop underneath is touched. The address is the daemon's first
// line, and nothing can connect before it is there.
beforeEach(async () => {
  folder = temporaryFolder();
  [answers, token, asked, keys] = [[], undefined, [], []];
  const daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address']);
  const busAddress = await firstLine(daemon);
  env = { ...process.env, XDG_CACHE_HOME: folder, DBUS_SESSION_BUS_ADDRESS: busAddress };
  const bus = dbus.sessionBus({ busAddress });
  closeDesktop = () => {
    bus.connection.end();
    daemon.kill();
  };

  // A portal method returns only the path of a request; the outcome follows as a Response signal
  // from that path. Undefined results are left out, because an 's' variant needs a string, so no
  // restore_token is sent while `token` is undefined.
  const respond = (outcome: number, results: Record<string, string | undefined> = {}) => {
    const values = Object.entries(results).filter(([, value]) => value !== undefined);
    const variants = values.map(([name, value]) => [name, ['s', value]]);
    bus.sendSignal(`${OBJECT}/request/1`, `${PORTAL}.Request`, 'Response', 'ua{sv}', [outcome, variants]);
    return `${OBJECT}/request/1`;
  };
  const portal = {
    CreateSession: () => respond(0, { session_handle: `${OBJECT}/session/1` }),
    SelectDevices(_session: string, options: unknown) {
      asked.push(dbus.toPlain<{ restore_token?: string }>(options).restore_token);
      return respond(0);
    },
    // With no answers left the person allows it, so a test lists only the answers it needs.
    // `token` is read when the call comes in.
    Start: () => respond(answers.shift() ?? ALLOWED, { restore_token: token }),
    NotifyKeyboardKeycode: (_session: string, _options: unknown, code: number, isDown: number) =>
      void keys.push([code, isDown]),
  };
  bus.exportInterface(portal, OBJECT, {
    name: `${PORTAL}.RemoteDesktop`,
    methods: {
      CreateSession: ['a{sv}', 'o', [], []],
      SelectDevices: ['oa{sv}', 'o', [], []],
      Start: ['osa{sv}', 'o', [], []],
      NotifyKeyboardKeycode: ['oa{sv}iu', '', [], []],
    },
  });
  // The name is taken last, so whoever finds it on the bus finds the portal object there, too.
  await bus.requestName(`${PORTAL}.Desktop`, 0);
});
afterEach(() => {
  closeDesktop();
});

/**
 * A key code with 1 for down or 0 for up. The modifier goes down first and up last.
 */
const CTRL_V = [
  [29, 1],
  [47, 1],
  [47, 0],
  [29, 0],
];

test('a permission once given spares the question from then on, and is nobody else’s', async () => {
  const portal = new PortalPaste(env);
  token = 'first';
  expect(await portal.paste(helper, [])).toBe(true);
  expect(keys).toEqual(CTRL_V);
  const file = join(folder, 'halvora/portal-paste-token');
  expect([readFileSync(file, 'utf8'), statSync(file).mode & 0o777]).toEqual(['first', 0o600]);
  token = 'second';
  // A new instance shares only the file with the first one, so the 'first' in `asked` must have
  // been read from there.
  expect(await new PortalPaste(env).paste(helper, ['--shift-insert'])).toBe(true);
  expect(keys.slice(4).map(([code]) => code)).toEqual([42, 110, 110, 42]);
  expect([asked, readFileSync(file, 'utf8')]).toEqual([[undefined, 'first'], 'second']);
});

test('a desktop that keeps no permissions gets each text once', async () => {
  const portal = new PortalPaste(env);
  for (const _ of ['first', 'second']) expect(await portal.paste(helper, [])).toBe(true);
  expect(keys).toEqual([...CTRL_V, ...CTRL_V]);
  expect(asked).toEqual([undefined, undefined]);
});

test('a closed question comes again, three times at most, and a refused one never', async () => {
  const portal = new PortalPaste(env);
  // The first paste uses up three CLOSED, the second takes the fourth and then REFUSED, and the
  // third asks nothing: 3 + 2 + 0 = 5 questions.
  answers = [CLOSED, CLOSED, CLOSED, CLOSED, REFUSED];
  expect(await portal.paste(helper, [])).toBe(false);
  expect(asked).toHaveLength(3);
  for (const _ of ['closed, then refused', 'not asked']) expect(await portal.paste(helper, [])).toBe(false);
  expect([asked.length, keys]).toEqual([5, []]);
});

test('a permission that was taken back, and whose question is closed, is no paste', async () => {
  const portal = new PortalPaste(env);
  token = 'old';
  await portal.paste(helper, []);
  // Only one answer is queued. A further question would be allowed and the paste succeed, so false
  // also shows that none followed.
  answers = [CLOSED];
  expect(await portal.paste(helper, [])).toBe(false);
});
