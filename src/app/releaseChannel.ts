const CHANNELS = ['development', 'staging', 'production'] as const;
type ReleaseChannel = (typeof CHANNELS)[number];

/** Which of the installations beside each other this is. What is started from its source folder is development. */
export function resolveReleaseChannel(env: NodeJS.ProcessEnv, isPackaged: boolean): ReleaseChannel {
  const named = (env.HALVORA_CHANNEL ?? '').trim().toLowerCase();
  return (
    CHANNELS.find((channel) => channel === named) ??
    (env.VORLEN_ENV === 'development' || !isPackaged ? 'development' : 'production')
  );
}
