import { type ChildProcess, spawn } from 'node:child_process';
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import dbus, { type Message, type MessageBus } from 'dbus-native';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { firstLine } from '../../../test/desktop/programs.ts';
import { temporaryFolder } from '../../../test/temporaryFolder.ts';
import { PortalKeyboard } from './portalKeyboard.ts';

const PORTAL = 'org.freedesktop.portal';
const OBJECT = '/org/freedesktop/portal/desktop';
/** How a person answers. */
const [ALLOWED, REFUSED] = [0, 1];
/**
 * The kernel's codes, modifier first: `PortalSession.press` takes the first as the one to hold
 * down around the others.
 */
const CTRL_V = [29, 47];

let folder: string;
let daemon: ChildProcess;
let env: NodeJS.ProcessEnv;
let portal: MessageBus;
/** What the person answers; a promise lets them take their time. */
let answer: () => number | Promise<number>;
/** Comes with a permission. */
let token: string | undefined;
/** The tokens with which the portal was asked. */
let asked: (string | undefined)[];
let keys: [code: number, isDown: number][];
/** Whether the portal knows the session: it forgets it when the screen is locked. */
let isLent: boolean;

beforeEach(async () => {
  folder = temporaryFolder();
  [answer, token, asked, keys, isLent] = [() => ALLOWED, undefined, [], [], false];
  daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address']);
  const DBUS_SESSION_BUS_ADDRESS = await firstLine(daemon);
  // The token file lands below XDG_CACHE_HOME, so the tests neither read nor overwrite the one of
  // whoever runs them.
  env = { XDG_CACHE_HOME: folder, DBUS_SESSION_BUS_ADDRESS };
  await openPortal();
});
afterEach(() => {
  portal.connection.end();
  daemon.kill();
});

async function openPortal() {
  const bus = dbus.sessionBus({ busAddress: env.DBUS_SESSION_BUS_ADDRESS });
  portal = bus;
  type Options = Record<string, string | undefined>;
  /** The answer comes later, at a place that the caller knows beforehand. */
  const answerLater = (
    { handle_token }: Options,
    { sender = '' }: Message,
    results: () => Promise<[number, Options]>,
  ) => {
    // Must equal the path that `PortalSession` works out before it calls: sender `:1.7` with the
    // token `question1` gives `/request/1_7/question1`. With any other path the caller would wait
    // for a signal that it never matches.
    const request = `${OBJECT}/request/${sender.slice(1).replaceAll('.', '_')}/${handle_token}`;
    // Not awaited, so the call returns its path while the person is still thinking. If `results`
    // never settles, no signal is sent.
    void results().then(([outcome, values]) => {
      // A value that is undefined has no form on the bus, so the option is left out, as
      // `restore_token` is when no permission is remembered.
      const variants = Object.entries(values).flatMap(([name, value]) =>
        value ? [[name, ['s', value]]] : [],
      );
      bus.sendSignal(request, `${PORTAL}.Request`, 'Response', 'ua{sv}', [outcome, variants]);
    });
    return request;
  };
  const remoteDesktop = {
    CreateSession: (options: Options, call: Message) =>
      answerLater(options, call, async () => [0, { session_handle: `${OBJECT}/session/1` }]),
    SelectDevices(_session: string, options: Options, call: Message) {
      // Noted even when there is no token, so the length of `asked` counts the sessions that got
      // this far.
      asked.push(options.restore_token);
      return answerLater(options, call, async () => [0, {}]);
    },
    Start: (_session: string, _parent: string, options: Options, call: Message) =>
      answerLater(options, call, async () => {
        const outcome = await answer();
        isLent = outcome === ALLOWED;
        return [outcome, { restore_token: token }];
      }),
    NotifyKeyboardKeycode(_session: string, _options: Options, code: number, isDown: number) {
      // Reaches the caller as a failed call. `PortalSession.press` then answers false at its first
      // key, and nothing is added to `keys`.
      if (!isLent) throw new Error('Invalid session');
      keys.push([code, isDown]);
    },
  };
  bus.exportInterface(remoteDesktop, OBJECT, {
    name: `${PORTAL}.RemoteDesktop`,
    methods: {
      CreateSession: ['a{sv}', 'o', [], []],
      SelectDevices: ['oa{sv}', 'o', [], []],
      Start: ['osa{sv}', 'o', [], []],
      NotifyKeyboardKeycode: ['oa{sv}iu', '', [], []],
    },
  });
  // Comes last: whoever finds the name on the bus finds the methods too.
  await bus.requestName(`${PORTAL}.Desktop`, 0);
}

/** As callers do: on a busy machine an answer may come so late as if a person had given it. */
async function press(keyboard: PortalKeyboard) {
  let result = await keyboard.press(CTRL_V);
  while (result === 'allowed') result = await keyboard.press(CTRL_V);
  return result;
}

test('one question is enough for a run, until the screen is locked', async () => {
  const keyboard = new PortalKeyboard(env);
  expect(await press(keyboard)).toBe('portal');
  expect(keys).toEqual([
    [29, 1],
    [47, 1],
    [47, 0],
    [29, 0],
  ]);
  await press(keyboard);
  expect(asked).toHaveLength(1);
  // The next first key fails, so the keyboard drops its session and borrows another, which is the
  // second question. Three presses of four events each make the 12; the failed try adds none.
  isLent = false;
  expect(await press(keyboard)).toBe('portal');
  expect([asked.length, keys.length]).toEqual([2, 12]);
});

test('a permission that the desktop remembers spares the question for good, and is nobody else’s', async () => {
  token = 'first';
  await press(new PortalKeyboard(env));
  const file = join(folder, 'halvora/portal-paste-token');
  // The mask cuts the file type from the mode and leaves the permissions: only the owner may read
  // or write.
  expect([readFileSync(file, 'utf8'), statSync(file).mode & 0o777]).toEqual(['first', 0o600]);
  token = 'second';
  // A new keyboard has no session in memory, so it can know `first` only from the file. The portal
  // answers with `second`, which takes its place there.
  await press(new PortalKeyboard(env));
  expect([asked, readFileSync(file, 'utf8')]).toEqual([[undefined, 'first'], 'second']);
});

test('a late yes presses nothing by itself, and the person is told what the question is about', async () => {
  const person = Promise.withResolvers<number>();
  answer = () => person.promise;
  const onQuestion = vi.fn();
  const keyboard = new PortalKeyboard(env, onQuestion);
  const presses = [keyboard.press(CTRL_V), keyboard.press(CTRL_V)];
  // The question is reported after 1000 ms, which is more than the 500 ms after which a press
  // counts as answered by a person. Both presses share one session, so both get `allowed`.
  await vi.waitUntil(() => onQuestion.mock.calls.length, 10_000);
  person.resolve(ALLOWED);
  expect(await Promise.all(presses)).toEqual(['allowed', 'allowed']);
  expect([asked.length, keys]).toEqual([1, []]);
  expect(await press(keyboard)).toBe('portal');
});

test('who refuses is asked again only after a restart', async () => {
  answer = () => REFUSED;
  const keyboard = new PortalKeyboard(env);
  // The second press ends at `#isRefused` and never reaches the portal. That mark lives only in
  // memory, hence the restart.
  for (const _ of ['asked', 'not asked']) expect(await keyboard.press(CTRL_V)).toBeUndefined();
  expect([asked.length, keyboard.isRefused]).toEqual([1, true]);
});

test.each([
  ['the portal', true, () => portal.releaseName(`${PORTAL}.Desktop`)],
  ['us', false, (keyboard: PortalKeyboard) => keyboard.stopAsking()],
])('a question goes away with %s, and comes again: %s', async (_, isAskedAgain, end) => {
  const isAsked = Promise.withResolvers<void>();
  answer = () => {
    isAsked.resolve();
    return new Promise(() => {});
  };
  const keyboard = new PortalKeyboard(env);
  const result = keyboard.press(CTRL_V);
  // The question must be open before it is ended, or the test would only show a session that fails
  // to start.
  await isAsked.promise;
  await end(keyboard);
  expect(await result).toBeUndefined();
  // A vanished portal gives the answer `none`, which leaves the way open to ask again;
  // `stopAsking` sets the refusal itself.
  expect(keyboard.isRefused).toBe(!isAskedAgain);
});
