/*
 * Answers the pages' requests about the Vulkan build of the server and about a llama.cpp installed
 * by hand. Downloading and deleting follow one pattern: stop the server if it runs the Vulkan
 * build, change the files, then update the startup settings and forget the known program paths.
 * The order matters, as settings and paths may change only once the files have. Errors thrown on
 * the way become refusals, so the page gets an answer. The other requests pass straight through.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import type { EnvironmentManager } from '../../base/environmentManager.ts';
import type { Handlers } from '../../bridge/channels.ts';
import { refuse } from '../../bridge/outcome.ts';
import { sendEvent } from '../../bridge/sendEvent.ts';
import type { Sender } from '../../shell/contract.ts';
import { llamaBuildChannels } from '../common/llamaBuildChannels.ts';
import type { ModelManager } from '../modelManager.ts';
import type { LlamaCppInstaller } from './llamaCppInstaller.ts';
import type { LlamaServerManager } from './llamaServerManager.ts';
import type { LlamaVulkanManager } from './llamaVulkanManager.ts';
import { detectVulkanGpu } from './vulkanDetection.ts';

interface Collaborators {
  models: Pick<ModelManager, 'stopServer'>;
  server: Pick<LlamaServerManager, 'activeBackend' | 'cachedServerBinaryPaths'>;
  vulkan: LlamaVulkanManager;
  installer: LlamaCppInstaller;
  settings: EnvironmentManager;
}

/** What pages ask about the builds of the server that don't ship with the application. */
export function llamaBuildRequests({
  models,
  server,
  vulkan,
  installer,
  settings,
}: Collaborators): Handlers<typeof llamaBuildChannels, Sender> {
  /** Windows keeps the files of a running program. */
  const releaseFiles = async () => {
    // A server on another backend doesn't use these files and can go on answering during the
    // download.
    if (server.activeBackend === 'vulkan') await models.stopServer();
  };

  return {
    getLlamaVulkanStatus: () => vulkan.getStatus(),

    async downloadLlamaVulkanBinary(sender) {
      try {
        await releaseFiles();
        const outcome = await vulkan.download((downloaded, total) => {
          // An unknown total of 0 gives 0 percent; 50 of 200 bytes give 25.
          const percentage = Math.round(total && (downloaded / total) * 100);
          const progress = { downloaded, total, percentage };
          sendEvent(sender.window, llamaBuildChannels.onLlamaVulkanDownloadProgress, progress);
        });
        if (outcome.success) {
          // Sets the first and removes the second, so an earlier choice of backend doesn't linger
          // beside the new build.
          settings.syncStartupEnv({ LLAMA_VULKAN_ENABLED: 'true' }, ['LLAMA_GPU_BACKEND']);
          // Makes the next start look for the programs again; the remembered paths are from before
          // the installation.
          server.cachedServerBinaryPaths = undefined;
          await models.stopServer(); // the next question starts the new build
        }
        return outcome;
      } catch (reason) {
        const { message: error, stack } = reason as Error;
        debugLogger.error('Vulkan binary download failed', { error, stack });
        return refuse(error);
      }
    },

    cancelLlamaVulkanDownload: () => ({ success: vulkan.cancelDownload() }),

    async deleteLlamaVulkanBinary() {
      try {
        await releaseFiles();
        const outcome = await vulkan.deleteBinary();
        // Reached only if deleteBinary didn't throw, so a deletion that fails that way leaves the
        // settings alone.
        settings.syncStartupEnv({}, ['LLAMA_VULKAN_ENABLED', 'LLAMA_GPU_BACKEND']);
        server.cachedServerBinaryPaths = undefined;
        return outcome;
      } catch (error) {
        return refuse((error as Error).message);
      }
    },

    detectVulkanGpu: () => detectVulkanGpu(),

    llamaCppCheck: () => installer.check(),
    llamaCppInstall: () => installer.install(),
    llamaCppUninstall: () => installer.uninstall(),
  };
}
