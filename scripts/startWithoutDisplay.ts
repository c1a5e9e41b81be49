/*
 * Runs the application on a virtual desktop and saves that desktop's screen to a picture once a
 * second until the application exits. The application's exit code becomes that of this process.
 */
import { once } from 'node:events';
import { join } from 'node:path';
import { startDesktop } from '../test/desktop/desktop.ts';

const picture = join(import.meta.dirname, '../dist/screen.png');

await using desktop = await startDesktop();
console.log('This machine has no display, so the application runs on a virtual one. Ctrl+C ends it.');
console.log(`Its screen is in ${picture}, fresh every second.`);

// Settings like CORVENA_HTTP_BRIDGE reach it as they do on a real display.
const env = { ...process.env, ...desktop.env };
const application = desktop.start('node', ['src/app/main.ts', ...process.argv.slice(2)], { env });
process.on('SIGINT', () => {}); // reaches the application by itself
for (const signal of ['SIGTERM', 'SIGHUP'] as const) process.on(signal, () => application.kill(signal));
const pictures = setInterval(() => desktop.screenshot(picture), 1000);
const [code] = await once(application, 'exit');
clearInterval(pictures);
// The code is null when a signal ended the application, and that counts as 1.
process.exitCode = code ?? 1;
