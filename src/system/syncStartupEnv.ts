import { debugLogger } from '../base/debugLogger.ts';
import type { EnvironmentManager } from '../base/environmentManager.ts';

/** Sets and clears variables of this process, and keeps them for the next start when that changed anything. */
export function syncStartupEnv(
  environmentManager: EnvironmentManager,
  setVars: Record<string, string>,
  clearVars: string[] = [],
  env = process.env,
): void {
  const changed = Object.entries(setVars).filter(([name, value]) => env[name] !== value);
  const cleared = clearVars.filter((name) => env[name]);
  if (changed.length + cleared.length === 0) return;
  for (const [name, value] of changed) env[name] = value;
  for (const name of cleared) delete env[name];
  debugLogger.debug('Synced startup env vars', { set: Object.keys(setVars), cleared });
  // The variables hold for this run even where the file can't be written.
  environmentManager.saveRuntimeConfigToEnvFile().catch((error) => {
    debugLogger.warn('Settings file could not be written', { error }, 'environment');
  });
}
