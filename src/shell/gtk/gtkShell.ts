import type { Shell } from '../contract.ts';
import { createClipboard } from './clipboard.ts';
import { createDialogs } from './dialogs.ts';
import { GtkApp } from './gtkApp.ts';
import { GtkChannels } from './gtkChannels.ts';
import { GtkScreen } from './gtkScreen.ts';
import { GtkWindows } from './gtkWindows.ts';
import { HostConnection } from './hostConnection.ts';
import { createNotifications } from './notifications.ts';
import { createOpener } from './opener.ts';
import { createPower } from './power.ts';
import { createSecrets } from './secrets.ts';
import { createShortcuts } from './shortcuts.ts';
import { createTrays } from './tray.ts';

export interface GtkShellOptions {
  /** The folder of the built pages; its `index.html` is the application's page. */
  pages: string;
  /** Names the display, the session bus and the sound server. */
  environment?: NodeJS.ProcessEnv;
  /** How often the host must show that it is alive, in milliseconds. */
  heartbeat?: number;
}

/** What a test needs to end with its desktop; the application ends as a whole. */
export type GtkShell = Shell & { disconnect(): void };

/** The Linux desktop: each member of the shell is a client of the host that `app.start` starts. */
export function createGtkShell({ pages, environment, heartbeat }: GtkShellOptions): GtkShell {
  const host = new HostConnection(environment);
  const screen = new GtkScreen(host);
  const channels = new GtkChannels();
  const app = new GtkApp(host, pages, heartbeat);
  const windows = new GtkWindows({
    host,
    screen,
    channels,
    focused: (window) => app.emit('window-focused', window),
    allClosed: () => app.emit('all-windows-closed'),
  });
  host.on('started', () => windows.reopen());
  return {
    app,
    windows,
    channels,
    screen,
    menus: { setApplicationMenu() {} },
    clipboard: createClipboard(host, environment),
    shortcuts: createShortcuts(host),
    dialogs: createDialogs(host, environment),
    createTray: createTrays(host),
    notify: createNotifications(host),
    power: createPower(host),
    opener: createOpener(host),
    secrets: createSecrets(host),
    disconnect: () => app.disconnect(),
  };
}
