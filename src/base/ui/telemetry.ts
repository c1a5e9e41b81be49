/** Tells the usage statistics of something, if the user lets them run. Never fails; nobody has to wait. */
export async function trackTelemetryEvent(
  name: string,
  properties: Record<string, unknown> = {},
  options: { onceKey?: string } = {},
) {
  try {
    return await globalThis.bridge?.trackTelemetryEvent(name, properties, options);
  } catch {
    return { queued: false, reason: 'telemetry-error' };
  }
}
