/*
 * Starts the whole application and lets the parent process run scripts in its first visible
 * window. It waits until that window's page has loaded, then answers each IPC message with the
 * same `id` and either a `value` or an `error`, so that overlapping scripts can be told apart.
 */
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { boot } from '../../src/app/boot.ts';
import { installErrorTraps } from '../../src/app/errorTraps.ts';
import { prepareProcess } from '../../src/app/prepareProcess.ts';
import { quitOnSignals } from '../../src/app/quitOnSignals.ts';
import { appFolder } from '../../src/base/folders.ts';
import { createGtkShell } from '../../src/shell/gtk/gtkShell.ts';

// The whole application, whose control panel does what a test asks of it: no window of its own records meetings.
const shell = createGtkShell({ pages: join(appFolder, 'dist/pages') });
prepareProcess(shell);
await shell.app.takeInstanceLock();
quitOnSignals(shell.app);
installErrorTraps();
await boot(shell, shell.app.start());

const findPanel = () => shell.windows.all().find((window) => window.isVisible())?.page;
let panel = findPanel();
for (; !panel || panel.isLoading; panel = findPanel()) await pause(20);

process.on('message', async ({ id, script }: { id: number; script: string }) => {
  const answer = await panel.run(script).then(
    (value) => ({ value }),
    (error) => ({ error: String(error) }),
  );
  process.send?.({ id, ...answer });
});
// Sent after the listener is attached, so nobody who waits for it asks too early.
process.send?.('ready');
