/**
 * Repeats a failing asynchronous operation with growing pauses. `withRetry` does the work; the two
 * strategies only make options for it, and what they leave out falls back to `RETRY_CONFIG`.
 */
export const RETRY_CONFIG = { MAX_RETRIES: 3, INITIAL_DELAY: 1000, MAX_DELAY: 10_000, BACKOFF_MULTIPLIER: 2 };

export interface RetryOptions {
  maxRetries?: number;
  /** Milliseconds, like `maxDelay`. */
  initialDelay?: number;
  maxDelay?: number;
  backoffMultiplier?: number;
  shouldRetry?: (failure: unknown) => boolean;
}

/** Runs an operation until it succeeds, waiting longer each time; the last failure is the caller's. */
export async function withRetry<T>(operation: () => Promise<T>, options: RetryOptions = {}): Promise<T> {
  const {
    maxRetries = RETRY_CONFIG.MAX_RETRIES,
    initialDelay = RETRY_CONFIG.INITIAL_DELAY,
    maxDelay = RETRY_CONFIG.MAX_DELAY,
    backoffMultiplier = RETRY_CONFIG.BACKOFF_MULTIPLIER,
    shouldRetry = () => true,
  } = options;
  let delay = initialDelay;
  for (let attempt = 0; ; attempt++) {
    try {
      // Awaited here, or a rejection would slip past the `catch`.
      return await operation();
    } catch (failure) {
      // `maxRetries` does not count the first try, so 3 allows four calls.
      if (attempt >= maxRetries || !shouldRetry(failure)) throw failure;
      await new Promise((resolve) => setTimeout(resolve, delay));
      // By default the waits are 1000, 2000 and 4000 ms; with more retries 8000 would follow, then
      // 10000 from there on. The first wait is not capped.
      delay = Math.min(delay * backoffMultiplier, maxDelay);
    }
  }
}

interface RequestFailure {
  response?: { status?: number };
  status?: number;
}

/** The network's failures and the server's own may pass; a refused request stays refused. */
export const createApiRetryStrategy = () => ({
  shouldRetry(failure: unknown): boolean {
    const { response, status } = (failure ?? {}) as RequestFailure;
    if (!response) return true;
    // A response with no status to be found counts as 0 and is not retried.
    const code = response.status ?? status ?? 0;
    return code >= 500 && code < 600;
  },
});

const passingFileErrors = ['EBUSY', 'ENOENT', 'EPERM', 'EAGAIN'];

export const createFileRetryStrategy = () => ({
  shouldRetry: (failure: unknown) => passingFileErrors.includes((failure as { code?: string })?.code ?? ''),
  maxRetries: 2,
  initialDelay: 500,
});
