import type { EnvironmentManager } from '../base/environmentManager.ts';
import type { Shell } from '../shell/contract.ts';

/** Language models on this machine and at companies, and what they are asked. */
export function createLanguageModels(_shell: Shell, _settings: EnvironmentManager) {
  return { channels: {}, requests: {} };
}
