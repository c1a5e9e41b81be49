import type { ParseKeys } from 'i18next';
import { debugLogger } from './debugLogger.ts';

const KEYS = 'streaming.errors.cloudUnreachable';

/** By the code of an error, or by its name. */
const TEXTS = new Map<string, ParseKeys>([
  ['ENOTFOUND', `${KEYS}.dnsBlocked`],
  ['ECONNREFUSED', `${KEYS}.refused`],
  ['ECONNRESET', `${KEYS}.refused`],
  ['UND_ERR_SOCKET', `${KEYS}.refused`],
  ['ETIMEDOUT', `${KEYS}.timeout`],
  ['UND_ERR_CONNECT_TIMEOUT', `${KEYS}.timeout`],
  ['CERT_HAS_EXPIRED', `${KEYS}.tls`],
  ['UNABLE_TO_VERIFY_LEAF_SIGNATURE', `${KEYS}.tls`],
  ['DEPTH_ZERO_SELF_SIGNED_CERT', `${KEYS}.tls`],
  // Requests that were given up: after their time limit, or aborted.
  ['TimeoutError', `${KEYS}.timeout`],
  ['AbortError', `${KEYS}.timeout`],
]);

type NetworkErrorClass =
  { isNetworkError: false } | { isNetworkError: true; code: string; messageKey: ParseKeys };

type Failure = { code?: unknown; name?: unknown; cause?: { code?: unknown } } | null | undefined;

/** Tells an unreachable service from other failures, with the key of the text that explains it. */
export function classifyNetworkError(error: unknown): NetworkErrorClass {
  const failure = error as Failure;
  for (const sign of [failure?.code || failure?.cause?.code, failure?.name]) {
    const code = String(sign);
    const messageKey = TEXTS.get(code);
    if (messageKey) return { isNetworkError: true, code, messageKey };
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
