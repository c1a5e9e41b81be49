const write =
  (level: 'debug' | 'info' | 'warn' | 'error') =>
  async (message: string, context?: Record<string, unknown>, scope?: string): Promise<void> => {
    // Errors don't cross to the main process; their messages do.
    const meta =
      context &&
      Object.fromEntries(
        Object.entries(context).map(([name, value]) => [
          name,
          value instanceof Error ? value.message : value,
        ]),
      );
    try {
      await globalThis.bridge?.log({ level, message, meta, scope });
    } catch {
      console[level](message, meta);
    }
  };

/** A page's way into the application's log. Nobody has to wait for it, and it never fails. */
export const logger = {
  debug: write('debug'),
  info: write('info'),
  warn: write('warn'),
  error: write('error'),
};
