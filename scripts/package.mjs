/*
 * Completes the set-up, then builds the package with the caller's options.
 */
import { setUp, start } from './setup.mjs';

await setUp({ virtualDesktop: false });
process.exitCode = await start('node', ['scripts/makePackage.ts', ...process.argv.slice(2)]);
