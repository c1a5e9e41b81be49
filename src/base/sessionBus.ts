import type { MessageBus } from 'dbus-native';
import { debugLogger } from './debugLogger.ts';

/** For whoever answers over it. */
const TIME_LIMIT_MS = 5000;

/** The bus over which the programs of this desktop talk; undefined where there is none. */
export async function openSessionBus(env: NodeJS.ProcessEnv): Promise<MessageBus | undefined> {
  try {
    const { default: dbus } = await import('dbus-native');
    const bus = dbus.sessionBus({ busAddress: env.DBUS_SESSION_BUS_ADDRESS, timeout: TIME_LIMIT_MS });
    bus.connection.on('error', (error) => debugLogger.debug('Session bus failed', { error }, 'process'));
    return bus;
  } catch (error) {
    debugLogger.debug('No session bus', { error }, 'process');
    return undefined;
  }
}
