import { becomeNode, setUp, start } from './setup.mjs';

const hasDisplay = Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
const program = hasDisplay ? 'src/app/main.ts' : 'scripts/demonstrate.ts';
const command = [program, ...process.argv.slice(2)];

// The log is for finding faults: `npm start -- --log-level=debug` shows it.
process.env.LOG_LEVEL ??= 'error';

setUp({ virtualDesktop: !hasDisplay });
if (hasDisplay) becomeNode(command); // it runs all day, and so would this process beside it
process.exitCode = await start('node', command);
