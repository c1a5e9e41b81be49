/*
 * Keeps a callback for each shortcut under the host's name for it, and has the host process hold
 * the keys. Presses come back as events and are looked up in that map. When the host starts, it is
 * asked again for all that the map still holds.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import type { ShellShortcuts } from '../contract.ts';
import { hostAccelerator } from './accelerator.ts';
import type { HostConnection } from './hostConnection.ts';

export function createShortcuts(host: HostConnection): ShellShortcuts {
  const held = new Map<string, () => void>();
  const hold = async (accelerator: string) => {
    const pressed = held.get(accelerator);
    const isOurs = await host.call<boolean>('shortcuts.hold', { accelerator });
    // A refusal removes only the callback it was asked for: if the same name was registered anew
    // during the call, that entry stays.
    if (!isOurs && held.get(accelerator) === pressed) held.delete(accelerator);
    return isOurs;
  };

  host.on('shortcuts.pressed', ({ accelerator }) => held.get(accelerator)?.());
  host.on('started', () => {
    for (const accelerator of held.keys()) {
      hold(accelerator).then(
        (isOurs) => isOurs || debugLogger.warn('Another program took a shortcut', { accelerator }, 'shell'),
        () => {}, // the host ended again, and will be told again
      );
    }
  });

  const release = (accelerator: string) => {
    if (held.delete(accelerator)) host.tell('shortcuts.release', { accelerator });
  };
  return {
    async register(accelerator, pressed) {
      const name = hostAccelerator(accelerator);
      if (!name) return false;
      // Entered before the host answers, so that a press right after its consent finds the
      // callback.
      held.set(name, pressed);
      return hold(name);
    },
    unregister: (accelerator) => release(hostAccelerator(accelerator) ?? ''),
    unregisterAll: () => [...held.keys()].forEach(release),
    isRegistered: (accelerator) => held.has(hostAccelerator(accelerator) ?? ''),
  };
}
