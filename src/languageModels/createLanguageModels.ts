/*
 * Builds the services for language models and hands the caller their channels, the handlers that
 * answer them, and a way to stop the server. Requests about models and about builds of llama.cpp
 * work on the same objects, so what one does to the server the other sees. The user's data folder
 * is read once and given to all who keep files there.
 */
import type { EnvironmentManager } from '../base/environmentManager.ts';
import type { Shell } from '../shell/contract.ts';
import { enterpriseChannels } from './common/enterpriseChannels.ts';
import { llamaBuildChannels } from './common/llamaBuildChannels.ts';
import { localModelChannels } from './common/localModelChannels.ts';
import { enterpriseRequests } from './enterprise/enterpriseRequests.ts';
import { localModelRequests } from './localModelRequests.ts';
import { LocalReasoningService } from './localReasoningService.ts';
import { ModelManager } from './modelManager.ts';
import { llamaBuildRequests } from './server/llamaBuildRequests.ts';
import { LlamaCppInstaller } from './server/llamaCppInstaller.ts';
import { thisMachine } from './server/llamaPrograms.ts';
import { LlamaServerManager } from './server/llamaServerManager.ts';
import { LlamaVulkanManager } from './server/llamaVulkanManager.ts';

/** Language models on this machine and at companies, and what they are asked. */
export function createLanguageModels(shell: Shell, settings: EnvironmentManager, machine = thisMachine) {
  const userData = shell.app.getFolder('userData');
  // One server for both: `ModelManager` gets it here and `llamaBuildRequests` below, so a second
  // instance would split their view of what is running.
  const server = new LlamaServerManager(userData, machine);
  // Also what the `llama` sidecar goes through to stop the server.
  const models = new ModelManager(server);
  const vulkan = new LlamaVulkanManager(userData);
  const installer = new LlamaCppInstaller(userData);
  return {
    channels: { ...enterpriseChannels, ...localModelChannels, ...llamaBuildChannels },
    requests: {
      ...enterpriseRequests(settings),
      ...localModelRequests(models, new LocalReasoningService(models), settings),
      ...llamaBuildRequests({ models, server, vulkan, installer, settings }),
    },
    sidecars: { llama: () => models.stopServer() },
  };
}
