import { debugLogger } from './debugLogger.ts';

const KEYS = 'streaming.errors.cloudUnreachable';

const CODE_TO_KEY: Record<string, string> = {
  ENOTFOUND: `${KEYS}.dnsBlocked`,
  ECONNREFUSED: `${KEYS}.refused`,
  ECONNRESET: `${KEYS}.refused`,
  UND_ERR_SOCKET: `${KEYS}.refused`,
  ETIMEDOUT: `${KEYS}.timeout`,
  UND_ERR_CONNECT_TIMEOUT: `${KEYS}.timeout`,
  CERT_HAS_EXPIRED: `${KEYS}.tls`,
  UNABLE_TO_VERIFY_LEAF_SIGNATURE: `${KEYS}.tls`,
  DEPTH_ZERO_SELF_SIGNED_CERT: `${KEYS}.tls`,
};

/** Requests that were given up: after their time limit, or aborted. */
const NAME_TO_KEY: Record<string, string> = {
  TimeoutError: `${KEYS}.timeout`,
  AbortError: `${KEYS}.timeout`,
};

export type NetworkErrorClass =
  { isNetworkError: false } | { isNetworkError: true; code: string; messageKey: string };

type Failure = { code?: unknown; name?: unknown; cause?: { code?: unknown } } | null | undefined;

/** Tells an unreachable service from other failures, with the key of the text that explains it. */
export function classifyNetworkError(error: unknown): NetworkErrorClass {
  const failure = error as Failure;
  const code = String(failure?.code || failure?.cause?.code);
  if (Object.hasOwn(CODE_TO_KEY, code))
    return { isNetworkError: true, code, messageKey: CODE_TO_KEY[code] ?? '' };
  const name = String(failure?.name);
  if (Object.hasOwn(NAME_TO_KEY, name)) {
    return { isNetworkError: true, code: name, messageKey: NAME_TO_KEY[name] ?? '' };
  }
  return { isNetworkError: false };
}

/** The log gets the address without its query, which may hold a key. */
export function classifyAndLog(error: unknown, address: string): NetworkErrorClass {
  const result = classifyNetworkError(error);
  if (result.isNetworkError) {
    const url = URL.parse(address);
    debugLogger.warn(
      'Network error',
      { code: result.code, host: url?.host, urlPath: url?.pathname },
      'network',
    );
  }
  return result;
}
