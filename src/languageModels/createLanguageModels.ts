import type { EnvironmentManager } from '../base/environmentManager.ts';
import type { Shell } from '../shell/contract.ts';
import { enterpriseChannels } from './common/enterpriseChannels.ts';
import { localModelChannels } from './common/localModelChannels.ts';
import { enterpriseRequests } from './enterprise/enterpriseRequests.ts';
import { localModelRequests } from './localModelRequests.ts';
import { LocalReasoningService } from './localReasoningService.ts';
import { ModelManager } from './modelManager.ts';
import { LlamaServerManager } from './server/llamaServerManager.ts';

/** Language models on this machine and at companies, and what they are asked. */
export function createLanguageModels(shell: Shell, settings: EnvironmentManager) {
  const models = new ModelManager(new LlamaServerManager(shell.app.getFolder('userData')));
  return {
    channels: { ...enterpriseChannels, ...localModelChannels },
    requests: {
      ...enterpriseRequests(settings),
      ...localModelRequests(models, new LocalReasoningService(models), settings),
    },
    sidecars: { llama: () => models.stopServer() },
  };
}
