import { setUp, start } from './setup.mjs';

const hasDisplay = Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
const program = hasDisplay ? 'src/app/main.ts' : 'scripts/demonstrate.ts';

// The log is for finding faults: `npm start -- --log-level=debug` shows it.
process.env.LOG_LEVEL ??= 'error';

setUp({ virtualDesktop: !hasDisplay });
process.exitCode = await start('node', [program, ...process.argv.slice(2)]);
