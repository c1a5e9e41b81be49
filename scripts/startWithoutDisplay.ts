import { once } from 'node:events';
import { startDesktop } from '../test/desktop/desktop.ts';

await using desktop = await startDesktop();
console.log('This machine has no display, so the application runs on a virtual one. Ctrl+C ends it.');
const application = desktop.start('node', ['src/app/main.ts', ...process.argv.slice(2)]);
process.on('SIGINT', () => {}); // reaches the application by itself
for (const signal of ['SIGTERM', 'SIGHUP'] as const) process.on(signal, () => application.kill(signal));
const [code] = await once(application, 'exit');
process.exitCode = code ?? 1;
