import { once } from 'node:events';
import type { MessageBus } from 'dbus-native';
import { debugLogger } from '../../base/debugLogger.ts';
import { openSessionBus } from '../../base/sessionBus.ts';

const PORTAL = 'org.freedesktop.portal';
const SERVICE = `${PORTAL}.Desktop`;
const OBJECT = '/org/freedesktop/portal/desktop';
/** Its name and icon stand in the question, where the desktop shows any. */
const DESKTOP_ENTRY = 'halvora';
const [KEYBOARD, UNTIL_REVOKED] = [1, 2];

type Option = [name: string, value: [signature: string, value: unknown]];

interface Answer {
  /** `none`: the portal ended, or the session did, before there was one. */
  kind: 'allowed' | 'refused' | 'none';
  /** Spares the next session the question. */
  token?: string;
}

/** One loan of a keyboard. It ends with this process, whatever ends that: the portal watches who has asked. */
export class PortalSession {
  /** Comes at once, or as late as a person gives it. */
  readonly answer: Promise<Answer>;
  readonly #ended = new AbortController();
  #bus: MessageBus | undefined;
  #handle: unknown;
  #questions = 0;

  constructor(env: NodeJS.ProcessEnv, token: string | undefined) {
    this.answer = this.#start(env, token).catch((error) => {
      debugLogger.debug('The portal lends no keyboard', { error }, 'clipboard');
      this.end();
      return { kind: 'none' };
    });
  }

  /** Presses keys, given by the kernel's codes, and lets go of them. False when the loan was over before the first. */
  async press([modifier, ...others]: number[]): Promise<boolean> {
    const move = (code: number | undefined, isDown: number) =>
      this.#call('NotifyKeyboardKeycode', 'oa{sv}iu', this.#handle, {}, code, isDown);
    try {
      await move(modifier, 1);
    } catch (error) {
      debugLogger.debug('The portal lends the keyboard no longer', { error }, 'clipboard');
      return false;
    }
    for (const code of others) await move(code, 1);
    for (const code of others.toReversed()) await move(code, 0);
    await move(modifier, 0);
    return true;
  }

  /** Gives the keyboard back, or takes the question from the screen. */
  end(): void {
    this.#ended.abort();
    this.#bus?.connection.end();
  }

  async #start(env: NodeJS.ProcessEnv, restoreToken: string | undefined): Promise<Answer> {
    const bus = await openSessionBus(env);
    if (!bus) return { kind: 'none' };
    this.#bus = bus;
    // Older portals don't know it, and newer ones take it only as the first call.
    await this.#invoke('org.freedesktop.host.portal.Registry', 'Register', 'sa{sv}', DESKTOP_ENTRY, {}).catch(
      () => {},
    );
    await this.#followPortal(bus);

    const [, session] = await this.#ask(
      'CreateSession',
      'a{sv}',
      [],
      [['session_handle_token', ['s', 'vorlen']]],
    );
    this.#handle = session.session_handle;
    await this.#ask(
      'SelectDevices',
      'oa{sv}',
      [this.#handle],
      [
        ['types', ['u', KEYBOARD]],
        ['persist_mode', ['u', UNTIL_REVOKED]],
        ...(restoreToken ? [['restore_token', ['s', restoreToken]] satisfies Option] : []),
      ],
    );
    const [outcome, { restore_token: token }] = await this.#ask('Start', 'osa{sv}', [this.#handle, ''], []);
    return { kind: (['allowed', 'refused'] as const)[outcome] ?? 'none', token };
  }

  /** With it went whatever it was asked. */
  async #followPortal(bus: MessageBus): Promise<void> {
    const daemon = 'org.freedesktop.DBus';
    await bus.addMatch(`type='signal',sender='${daemon}',member='NameOwnerChanged',arg0='${SERVICE}'`);
    bus.signals.on(
      bus.mangle('/org/freedesktop/DBus', daemon, 'NameOwnerChanged'),
      ([, , owner]) => owner || this.end(),
    );
    await bus.addMatch(`type='signal',sender='${SERVICE}',interface='${PORTAL}.Request'`);
  }

  /** The answer to such a call comes later, as a signal. */
  async #ask(
    member: string,
    signature: string,
    args: unknown[],
    options: Option[],
  ): Promise<[outcome: number, results: Record<string, string>]> {
    const bus = this.#bus as MessageBus;
    const token = `question${++this.#questions}`;
    const path = `${OBJECT}/request/${bus.name?.slice(1).replaceAll('.', '_')}/${token}`;
    const [[answer]] = await Promise.all([
      once(bus.signals, bus.mangle(path, `${PORTAL}.Request`, 'Response'), { signal: this.#ended.signal }),
      this.#call(member, signature, ...args, [...options, ['handle_token', ['s', token]]]),
    ]);
    return answer;
  }

  #call(member: string, signature: string, ...body: unknown[]): PromiseLike<unknown> {
    return this.#invoke(`${PORTAL}.RemoteDesktop`, member, signature, ...body);
  }

  #invoke(name: string, member: string, signature: string, ...body: unknown[]) {
    const call = { destination: SERVICE, path: OBJECT, interface: name, member, signature, body };
    return (this.#bus as MessageBus).invoke(call, { signal: this.#ended.signal });
  }
}
