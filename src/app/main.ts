import { join } from 'node:path';
import { debugLogger } from '../base/debugLogger.ts';
import { appFolder } from '../base/folders.ts';
import { createGtkShell } from '../shell/gtk/gtkShell.ts';
import { ignoreClosedOutput, installErrorTraps } from './errorTraps.ts';
import { prepareProcess } from './prepareProcess.ts';
import { quitOnSignals } from './quitOnSignals.ts';

// A second start comes only as far as the lock, so nothing above it loads more than that needs.
ignoreClosedOutput();
const shell = createGtkShell({ pages: join(appFolder, 'dist/pages') });
prepareProcess(shell);
debugLogger.attach(shell.app);
if (!(await shell.app.takeInstanceLock())) process.exit(0);
quitOnSignals(shell.app);

// The desktop takes most of a second to connect; everything else is loaded meanwhile.
const connected = shell.app.start();
connected.catch(() => {}); // boot looks at it when all is loaded
const { boot } = await import('./boot.ts');
installErrorTraps(); // not before: an application that can't be loaded must end
await boot(shell, connected);
