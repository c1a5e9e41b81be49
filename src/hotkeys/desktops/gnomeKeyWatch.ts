import type { Message } from 'dbus-native';
import { debugLogger } from '../../base/debugLogger.ts';
import { openSessionBus } from '../../base/sessionBus.ts';

export const SHELL = 'org.gnome.Shell';
const DAEMON = 'org.freedesktop.DBus';

export interface ShortcutWatch {
  /** Whether the shell will tell of it. */
  knows(shortcut: string): boolean;
  close(): void;
}

/**
 * Calls back whenever GNOME's shell sees a shortcut, such as `<Alt>r`: as it is pressed, and each time that the keyboard
 * repeats it. The times are milliseconds.
 *
 * The shell tells it to the program that runs the commands of shortcuts. Those come late, on a busy machine by seconds,
 * so we listen to the shell ourselves.
 */
export async function watchShortcuts(
  env: NodeJS.ProcessEnv,
  onSeen: (shortcut: string, at: number) => void,
): Promise<ShortcutWatch | undefined> {
  const bus = await openSessionBus(env);
  if (!bus) return undefined;
  // That program asks for shortcuts by name, and is answered with a number for each, by which the shell then calls it.
  const questions = new Map<string, string[]>();
  const names = new Map<number, string>();
  bus.connection.on('message', ({ member, sender, serial, destination, replySerial, body }: Message) => {
    if (member === 'GrabAccelerators') {
      const [wanted] = body as [[name: string][]];
      questions.set(
        `${sender} ${serial}`,
        wanted.map(([name]) => name),
      );
    } else if (member === 'AcceleratorActivated') {
      const [number, { timestamp }] = body as [number, { timestamp: number }];
      const name = names.get(number);
      if (name) onSeen(name, timestamp);
    } else {
      const question = `${destination} ${replySerial}`;
      const [numbers] = (body ?? []) as [number[]?];
      for (const [i, name] of questions.get(question)?.entries() ?? []) names.set(numbers?.[i] ?? 0, name);
      questions.delete(question);
    }
  });
  bus.connection.on('close', () => names.clear());
  const rules = [
    `interface='${SHELL}',member='AcceleratorActivated'`,
    `interface='${SHELL}',member='GrabAccelerators'`,
    `type='method_return',sender='${SHELL}'`,
  ];
  try {
    await bus.invoke({
      destination: DAEMON,
      path: '/org/freedesktop/DBus',
      interface: `${DAEMON}.Monitoring`,
      member: 'BecomeMonitor',
      signature: 'asu',
      body: [rules, 0],
    });
  } catch (error) {
    debugLogger.debug("GNOME's shortcuts can't be watched", { error }, 'hotkey');
    bus.connection.end();
    return undefined;
  }
  return {
    knows: (shortcut) => [...names.values()].includes(shortcut),
    close: () => bus.connection.end(),
  };
}
