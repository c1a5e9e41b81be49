import type { Shell } from '../contract.ts';
import { HostConnection } from './hostConnection.ts';

export interface GtkShellOptions {
  /** The folder of the built pages; its `index.html` is the application's page. */
  pages: string;
}

/** The Linux desktop: each member of the shell is a client of the host that `app.start` starts. */
export function createGtkShell(_options: GtkShellOptions): Shell {
  const host = new HostConnection();
  return {
    // One line for each service: clipboard: new GtkClipboard(host), …
    host,
  } as unknown as Shell;
}
