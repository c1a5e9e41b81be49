/*
 * Runs the checks and then vitest, even if the checks fail; either failure makes the exit code 1.
 */
import { setUp, start } from './setup.mjs';

await setUp({ virtualDesktop: true, tests: true });

const failed = [];
if ((await start('node', ['scripts/check.mjs'])) !== 0) failed.push('npm run check');
if ((await start('vitest', ['run', ...process.argv.slice(2)])) !== 0) failed.push('vitest');

if (failed.length > 0) {
  console.error(`Failed: ${failed.join(', ')}`);
  process.exitCode = 1;
}
