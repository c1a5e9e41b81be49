/*
 * Asks `vulkaninfo` for a graphics card and reports the first device that isn't a processor; a
 * tool that is missing or fails gives an unavailable result with an `error` instead of a
 * rejection.
 */
import { runTool } from '../../base/runTool.ts';
import type { VulkanGpuResult } from '../common/llamaBuildChannels.ts';

/** Reads the summary of `vulkaninfo`, which also lists a processor that plays a graphics card. */
export function findGpu(summary: string): VulkanGpuResult {
  // `\s+` spans the line break, so the name must directly follow the type.
  for (const [, type, deviceName] of summary.matchAll(/deviceType\s*=\s*(\S+)\s+deviceName\s*=\s*(.+)/g)) {
    if (type !== 'PHYSICAL_DEVICE_TYPE_CPU') return { available: true, deviceName: deviceName?.trim() };
  }
  return { available: false, reason: 'No graphics card here supports Vulkan' };
}

export async function detectVulkanGpu(): Promise<VulkanGpuResult> {
  try {
    return findGpu(await runTool('vulkaninfo', ['--summary'], { limitMs: 10_000 }));
  } catch (error) {
    return { available: false, error: `vulkaninfo can't tell: ${(error as Error).message}` };
  }
}
