import type { Cancellable } from './contract.ts';

/** Asks all listeners; true when nobody objected. */
export function allowed(ask: (request: Cancellable) => void): boolean {
  let isCancelled = false;
  ask({
    cancel: () => {
      isCancelled = true;
    },
  });
  return !isCancelled;
}
