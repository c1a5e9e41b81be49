import { setUp, start } from './setup.mjs';

// Between the figures only what went wrong.
process.env.LOG_LEVEL ??= 'error';

await setUp({ virtualDesktop: true });
process.exitCode = await start('node', ['scripts/runBenches.ts', ...process.argv.slice(2)]);
