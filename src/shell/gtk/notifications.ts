/*
 * Shows notifications through the host and runs the callback of the one that is clicked. The
 * number the host answers with ties both together: it finds the callback, and goes back as the one
 * to replace when the same subject comes up again.
 */
import type { NotificationOptions, Shell } from '../contract.ts';
import type { HostConnection } from './hostConnection.ts';

export function createNotifications(host: HostConnection): Shell['notify'] {
  const shown = new Map<number, (() => void) | undefined>();
  const latest = new Map<string, number>();
  host.on('notifications.clicked', ({ notification }) => shown.get(notification)?.());
  host.on('notifications.closed', ({ notification }) => shown.delete(notification));

  return async ({ title, body, about = '', onClick }: NotificationOptions) => {
    const clickable = onClick !== undefined;
    const notification = await host
      .call<number | undefined>('notifications.show', { title, body, clickable, replaces: latest.get(about) })
      .catch(() => undefined); // the host ended, and with it what it was told
    // Both maps stay as they were, and the caller learns that nothing was shown.
    if (notification === undefined) return false;
    shown.set(notification, onClick);
    if (about) latest.set(about, notification);
    return true;
  };
}
