import type { MessageBus, MethodDescriptor } from 'dbus-native';
import { debugLogger } from '../../base/debugLogger.ts';
import { openSessionBus } from '../../base/sessionBus.ts';

export const BUS_NAME = 'com.halvora.App';
const PATH = '/com/halvora/App';
/** Nothing comes in, nothing goes out. */
const NO_VALUES: MethodDescriptor = ['', '', [], []];

export type ShortcutMethod = 'Toggle' | 'ToggleAgent' | 'ToggleMeeting' | 'Cancel';

/** What calls a method, after the `dbus-send` and its options. */
export const shortcutCall = (method: ShortcutMethod) => `--dest=${BUS_NAME} ${PATH} ${BUS_NAME}.${method}`;

/** What a desktop that holds the hotkey itself must run at each press. */
export const shortcutCommand = (method: ShortcutMethod) =>
  `dbus-send --session --type=method_call ${shortcutCall(method)}`;

/**
 * Listens on the user's session bus for those commands. Undefined where that can't be had; a name that another
 * start of ours still holds is no hindrance, it comes to us next.
 */
export async function offerShortcuts(
  callbacks: Partial<Record<ShortcutMethod, () => void>>,
  env: NodeJS.ProcessEnv,
): Promise<MessageBus | undefined> {
  const bus = await openSessionBus(env);
  if (!bus) return undefined;
  try {
    await bus.requestName(BUS_NAME, 0);
    const methods = Object.fromEntries(Object.keys(callbacks).map((method) => [method, NO_VALUES]));
    bus.exportInterface(callbacks, PATH, { name: BUS_NAME, methods });
    return bus;
  } catch (error) {
    debugLogger.debug('No shortcuts over the session bus', { error }, 'hotkey');
    bus.connection.end();
    return undefined;
  }
}
