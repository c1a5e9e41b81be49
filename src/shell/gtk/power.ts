import { EventEmitter } from 'node:events';
import type { PowerEvents, ShellPower } from '../contract.ts';
import type { HostConnection } from './hostConnection.ts';

export function createPower(host: HostConnection): ShellPower {
  const power = new EventEmitter<PowerEvents>();
  let isLocked: boolean | undefined; // unknown until the desktop says so

  host.on('started', () => host.tell('power.watch'));
  host.on('power.sleep', ({ asleep }) => asleep || power.emit('resumed'));
  host.on('power.lock', ({ locked }) => {
    // Several services may tell of the same lock.
    if (locked === isLocked) return;
    isLocked = locked;
    power.emit(locked ? 'locked' : 'unlocked');
  });
  return Object.assign(power, {
    async isLocked() {
      const told = isLocked === true;
      try {
        return await host.call<boolean>('power.isLocked', { told });
      } catch {
        return told; // the host has just ended
      }
    },
  });
}
