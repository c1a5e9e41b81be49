import type { MessageBus } from 'dbus-native';
import { debugLogger } from '../../base/debugLogger.ts';
import { openSessionBus } from '../../base/sessionBus.ts';
import type { NativeWindow } from './nativeWindow.ts';

const ACCESSIBLE = 'org.a11y.atspi.Accessible';
const ROOT = '/org/a11y/atspi/accessible/root';
/** A program that hangs doesn't hold us up for longer. */
const LIMIT_MS = 1000;
/** The state's place in the first of two numbers. */
const ACTIVE = 1 << 1;

/** A thing on the accessibility bus: whose it is, and its path there. */
type Place = [owner: string, path: string];

/**
 * The windows of programs that tell of them for people who can't see them. All that are made with GTK do; some others
 * only when somebody listens.
 */
export class AccessibleWindows {
  readonly #env: NodeJS.ProcessEnv;
  #bus: Promise<MessageBus | undefined> | undefined;

  constructor(env: NodeJS.ProcessEnv) {
    this.#env = env;
  }

  async focused(): Promise<NativeWindow | undefined> {
    try {
      this.#bus ??= connect(this.#env);
      const bus = await this.#bus;
      if (!bus) return undefined;
      const programs = await ask<Place[]>(bus, ['org.a11y.atspi.Registry', ROOT], 'GetChildren');
      return await Promise.any(programs.map((program) => findActive(bus, program)));
    } catch (error) {
      if (error instanceof AggregateError) return undefined; // none of them has it
      debugLogger.debug('The accessibility bus tells nothing', { error }, 'clipboard');
      this.#bus = undefined;
      return undefined;
    }
  }
}

async function connect(env: NodeJS.ProcessEnv): Promise<MessageBus | undefined> {
  const session = await openSessionBus(env);
  if (!session) return undefined;
  const address = { destination: 'org.a11y.Bus', path: '/org/a11y/bus', interface: 'org.a11y.Bus' };
  try {
    const DBUS_SESSION_BUS_ADDRESS = await session.invoke<string>({ ...address, member: 'GetAddress' });
    return await openSessionBus({ DBUS_SESSION_BUS_ADDRESS });
  } finally {
    session.connection.end();
  }
}

/** Fails when none of the program's windows has the focus. */
async function findActive(bus: MessageBus, program: Place): Promise<NativeWindow> {
  const windows = await ask<Place[]>(bus, program, 'GetChildren');
  const states = await Promise.all(windows.map((window) => ask<number[]>(bus, window, 'GetState')));
  const active = windows[states.findIndex(([state = 0]) => state & ACTIVE)];
  const name = active && (await readName(bus, program));
  // GNOME itself may take the screen for its window, which then always has it.
  if (!name || name === 'gnome-shell') throw new Error('Another one has it');
  return { id: active.join(), name };
}

const ask = <Answer>(bus: MessageBus, [destination, path]: Place, member: string) =>
  bus.invoke<Answer>({ destination, path, interface: ACCESSIBLE, member }, { timeout: LIMIT_MS });

const readName = (bus: MessageBus, [destination, path]: Place) =>
  bus.invoke<string>({
    destination,
    path,
    interface: 'org.freedesktop.DBus.Properties',
    member: 'Get',
    signature: 'ss',
    body: [ACCESSIBLE, 'Name'],
  });
