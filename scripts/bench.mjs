import { setUp, start } from './setup.mjs';

setUp({ virtualDesktop: true });
process.exitCode = await start('node', ['scripts/runBenches.ts', ...process.argv.slice(2)]);
