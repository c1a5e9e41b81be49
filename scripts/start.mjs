import { becomeNode, setUp, start } from './setup.mjs';

const hasDisplay = Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
const application = process.argv.includes('--showcase') ? 'src/app/showcase.ts' : 'src/app/main.ts';
const command = [hasDisplay ? application : 'scripts/demonstrate.ts', ...process.argv.slice(2)];

// The log is for finding faults: `npm start -- --log-level=debug` shows it.
process.env.LOG_LEVEL ??= 'error';

await setUp({ virtualDesktop: !hasDisplay });
if (hasDisplay) becomeNode(command); // it runs all day, and so would this process beside it
process.exitCode = await start('node', command);
