import type { EnvironmentManager } from '../base/environmentManager.ts';
import type { Shell } from '../shell/contract.ts';
import { enterpriseChannels } from './common/enterpriseChannels.ts';
import { enterpriseRequests } from './enterprise/enterpriseRequests.ts';

/** Language models on this machine and at companies, and what they are asked. */
export function createLanguageModels(_shell: Shell, settings: EnvironmentManager) {
  return {
    channels: { ...enterpriseChannels },
    requests: { ...enterpriseRequests(settings) },
  };
}
