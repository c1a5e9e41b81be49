import type { Shell } from '../contract.ts';
import { GtkApp } from './gtkApp.ts';
import { GtkChannels } from './gtkChannels.ts';
import { GtkScreen } from './gtkScreen.ts';
import { GtkWindows } from './gtkWindows.ts';
import { HostConnection } from './hostConnection.ts';

export interface GtkShellOptions {
  /** The folder of the built pages; its `index.html` is the application's page. */
  pages: string;
}

/** The Linux desktop: each member of the shell is a client of the host that `app.start` starts. */
export function createGtkShell({ pages }: GtkShellOptions): Shell {
  const host = new HostConnection();
  const screen = new GtkScreen(host);
  const channels = new GtkChannels();
  const app = new GtkApp(host, pages);
  const windows = new GtkWindows({
    host,
    screen,
    channels,
    isDeveloper: !app.isPackaged,
    focused: (window) => app.emit('window-focused', window),
    allClosed: () => app.emit('all-windows-closed'),
  });
  host.on('started', () => windows.reopen());
  return {
    app,
    windows,
    channels,
    screen,
  } as unknown as Shell;
}
