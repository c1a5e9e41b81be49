/*
 * Runs Biome and the type checks of three TypeScript projects side by side once the packages are
 * installed, and names those that failed.
 */
import { setUpPackages, start } from './setup.mjs';

setUpPackages();

const checks = [
  ['biome', 'check'],
  ...['main', 'pages', 'tests'].map((part) => ['tsc', '-p', `tsconfig.${part}.json`]),
];
const results = await Promise.all(checks.map(([command, ...args]) => start(command, args)));
const failed = checks.filter((_, i) => results[i] !== 0).map((check) => check.join(' '));
if (failed.length > 0) {
  console.error(`Failed: ${failed.join(', ')}`);
  process.exitCode = 1;
}
