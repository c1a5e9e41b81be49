import type { ShellWindow } from '../shell/contract.ts';
import type { EventRow } from './channels.ts';

/** A signal has no payload, every other event has one. */
// biome-ignore lint/suspicious/noConfusingVoidType: how a signal's row says so
export type Payload<P> = [P] extends [void] ? [] : [payload: P];

/** Tells every window, when it is its turn. */
export type Announce = <P>(row: EventRow<P>, ...payload: Payload<P>) => Promise<void>;

/** Tells one window; one that is gone hears nothing. */
export function sendEvent<P>(
  window: ShellWindow | null | undefined,
  row: EventRow<P>,
  ...payload: Payload<P>
): void {
  if (window && !window.isDestroyed()) window.page.send(row.channel, ...payload);
}
