import { join } from 'node:path';
import { appFolder } from '../base/folders.ts';
import { createGtkShell } from '../shell/gtk/gtkShell.ts';

// The gallery of screens alone, beside an application that may be running: its page finds no bridge to anything.
const shell = createGtkShell({ pages: join(appFolder, 'dist/pages') });
shell.app.name = 'Vorlen UI';
await shell.app.start();
const window = shell.windows.create({ width: 1320, height: 900, title: shell.app.name, show: false });
window.once('ready-to-show', () => window.show());
window.once('closed', () => shell.app.exit(0));
const zoom = (['zoom-in', 'zoom-out', 'reset-zoom', 'reload', 'toggle-developer-tools'] as const).map(
  (item) => ({ kind: 'standard', item }) as const,
);
window.setMenu([{ kind: 'submenu', label: 'View', items: zoom }]);
await window.page.load({ showcase: 'true' });
