import { event, type PageSide, request } from '../../bridge/channels.ts';
import type { Failure, Outcome } from '../../bridge/outcome.ts';

export interface LlamaVulkanStatus {
  /** There is such a build for this machine. */
  supported: boolean;
  downloaded: boolean;
  downloading: boolean;
}

export interface LlamaVulkanDownloadProgress {
  downloaded: number;
  /** 0 while nobody knows it. */
  total: number;
  percentage: number;
}

export interface VulkanGpuResult {
  available: boolean;
  deviceName?: string;
  /** Why there is none. */
  reason?: string;
  /** Why nobody knows. */
  error?: string;
}

export const llamaBuildChannels = {
  getLlamaVulkanStatus: request<() => LlamaVulkanStatus>('get-llama-vulkan-status'),
  /** Answers when the build is installed; meanwhile `onLlamaVulkanDownloadProgress` tells how far it is. */
  downloadLlamaVulkanBinary: request<() => { success: true } | { success: false; cancelled: true } | Failure>(
    'download-llama-vulkan-binary',
  ),
  onLlamaVulkanDownloadProgress: event<LlamaVulkanDownloadProgress>('llama-vulkan-download-progress'),
  /** Succeeds where a download was running. */
  cancelLlamaVulkanDownload: request<() => { success: boolean }>('cancel-llama-vulkan-download'),
  deleteLlamaVulkanBinary: request<() => { success: true; deletedCount?: number } | Failure>(
    'delete-llama-vulkan-binary',
  ),
  detectVulkanGpu: request<() => VulkanGpuResult>('detect-vulkan-gpu'),

  /** Looks for a llama.cpp that somebody installed by hand. */
  llamaCppCheck: request<() => { isInstalled: boolean; version: string | null }>('llama-cpp-check'),
  /** Only tells how to do it. */
  llamaCppInstall: request<() => Failure>('llama-cpp-install'),
  llamaCppUninstall: request<() => Outcome>('llama-cpp-uninstall'),
};

declare global {
  interface Bridge extends PageSide<typeof llamaBuildChannels> {}
}
