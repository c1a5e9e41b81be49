import { isSecureEndpoint } from '../base/common/hostPolicy.ts';

type DisabledReason = 'env-disabled' | 'missing-api-key' | 'missing-host';

export type TelemetryConfig =
  | { enabled: false; disabledReason: DisabledReason }
  | {
      enabled: true;
      apiKey: string;
      host: string;
      /** The makers' own statistics, where they have them. */
      statistics: { address: string; token: string | undefined } | undefined;
    };

/** Where a developer's own statistics module listens. */
const DEVELOPMENT_STATISTICS = 'http://127.0.0.1:9902/events';

/**
 * Makers name their project and its server in the environment, or in the file `.env` beside the application. Nothing is
 * built in, so without them there is nothing to count for.
 */
export function readTelemetryConfig(env: NodeJS.ProcessEnv, isPackaged: boolean): TelemetryConfig {
  const off = (disabledReason: DisabledReason) => ({ enabled: false, disabledReason }) as const;
  const wanted = env.QUASTEL_TELEMETRY_ENABLED?.trim().toLowerCase() ?? '';
  if (['0', 'false', 'no', 'off'].includes(wanted)) return off('env-disabled');

  const apiKey = env.QUASTEL_POSTHOG_API_KEY || env.POSTHOG_API_KEY || env.POSTHOG_PROJECT_TOKEN;
  if (!apiKey) return off('missing-api-key');

  const host = (env.QUASTEL_POSTHOG_HOST || env.POSTHOG_HOST || '').trim().replace(/\/+$/, '');
  if (!/^https:\/\//i.test(host)) return off('missing-host');

  const address = env.QUASTEL_STATS_INGEST_URL || (isPackaged ? '' : DEVELOPMENT_STATISTICS);
  const statistics = isSecureEndpoint(address)
    ? { address, token: env.QUASTEL_STATS_INGEST_TOKEN }
    : undefined;
  return { enabled: true, apiKey, host, statistics };
}
