import { EventEmitter } from 'node:events';
import type { PowerEvents } from '../contract.ts';
import type { HostConnection } from './hostConnection.ts';

export function createPower(host: HostConnection): EventEmitter<PowerEvents> {
  const power = new EventEmitter<PowerEvents>();
  let isLocked: boolean | undefined; // unknown until the desktop says so

  host.on('started', () => host.tell('power.watch'));
  host.on('power.sleep', ({ asleep }) => asleep || power.emit('resumed'));
  host.on('power.lock', ({ locked }) => {
    // Several services may tell of the same lock.
    const wasLocked = isLocked !== false;
    isLocked = locked;
    if (wasLocked && !locked) power.emit('unlocked');
  });
  return power;
}
