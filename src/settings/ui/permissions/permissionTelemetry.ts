/*
 * Turns grants and paste-tool reports into telemetry events, none of which is awaited. The
 * readiness of pasting goes through forPlatform, so it appears under one system's name and is null
 * under the others'. Events about grants carry a onceKey, because the effects that send them run
 * again with each mount; the paste-tool status has none and is sent with each report.
 */
import type { Platform } from '../../../base/ui/platform.ts';
import { trackTelemetryEvent } from '../../../base/ui/telemetry.ts';
import type { PasteToolsResult } from '../../../output/common/outputChannels.ts';

/**
 * The Record type makes the compiler demand an entry for any platform added later.
 */
const PASTE_REQUIREMENT: Record<Platform, string> = {
  linux: 'linux_paste_tool',
  win32: 'windows_paste_tool',
  darwin: 'paste_tool',
};

/** A value under the name that it has on this system; null under the others'. */
const forPlatform = (platform: Platform, isReady: boolean) => ({
  macos_accessibility_ready: platform === 'darwin' ? isReady : null,
  windows_paste_tool_ready: platform === 'win32' ? isReady : null,
  linux_paste_tool_ready: platform === 'linux' ? isReady : null,
});

export function reportPasteTools({ platform, available }: PasteToolsResult): void {
  // Leaves the macOS property out of this event. A Linux report without a tool sends false for
  // Linux and null for Windows.
  const { macos_accessibility_ready: _, ...ready } = forPlatform(platform, available);
  const requirement = PASTE_REQUIREMENT[platform];
  void trackTelemetryEvent('requirement_status_changed', { requirement, ready: available, ...ready });
}

export function reportMicrophone(): void {
  void trackTelemetryEvent(
    'permission_granted',
    { permission_type: 'microphone', microphone_ready: true },
    { onceKey: 'permission_microphone_granted_sent' },
  );
}

export function reportAccessibility(platform: Platform): void {
  void trackTelemetryEvent(
    'permission_granted',
    {
      permission_type: platform === 'darwin' ? 'macos_accessibility' : 'paste_tooling',
      ...forPlatform(platform, true),
    },
    { onceKey: `permission_${platform}_accessibility_granted_sent` },
  );
}

export function reportAllMet(platform: Platform, accessibility: boolean): void {
  // Each name gets its own key, such as requirements_ready_sent, so one event doesn't use up the
  // other's.
  for (const name of ['all_required_permissions_granted', 'requirements_ready']) {
    const properties = { microphone_ready: true, ...forPlatform(platform, accessibility) };
    void trackTelemetryEvent(name, properties, { onceKey: `${name}_sent` });
  }
}
