import { type PageSide, request } from '../../bridge/channels.ts';

export type EventProperties = Record<string, unknown>;

export interface CaptureOptions {
  /** An event of one such key is counted once per installation. */
  onceKey?: string;
  /** When it happened, if not just now. */
  timestamp?: string;
}

export type TelemetryAnswer = { queued: true; event_id: string } | { queued: false; reason: string };

export const telemetryChannels = {
  trackTelemetryEvent: request<
    (name: string, properties?: EventProperties, options?: CaptureOptions) => TelemetryAnswer
  >('telemetry-capture', 3),
};

declare global {
  interface Bridge extends PageSide<typeof telemetryChannels> {}
}
