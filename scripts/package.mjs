import { setUp, start } from './setup.mjs';

setUp({ virtualDesktop: false });
process.exitCode = await start('node', ['scripts/makePackage.ts', ...process.argv.slice(2)]);
