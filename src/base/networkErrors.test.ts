/*
 * Checks which errors count as network errors, and what of an address reaches the log.
 */
import { expect, test, vi } from 'vitest';
import { debugLogger } from './debugLogger.ts';
import { classifyAndLog, classifyNetworkError } from './networkErrors.ts';

const key = (end: string) => `streaming.errors.cloudUnreachable.${end}`;

// The code goes before the name, as in the first row. The number 20 is no known code, so the name
// decides there. `constructor` must not be found as an inherited member of the table, and a
// message is not looked at.
test.each<[error: unknown, code: string | undefined, messageKey?: string]>([
  [Object.assign(new Error(), { code: 'ENOTFOUND', name: 'TimeoutError' }), 'ENOTFOUND', key('dnsBlocked')],
  [new TypeError('fetch failed', { cause: { code: 'ECONNRESET' } }), 'ECONNRESET', key('refused')],
  [Object.assign(new Error(), { code: 20, name: 'AbortError' }), 'AbortError', key('timeout')],
  [{ code: 'CERT_HAS_EXPIRED' }, 'CERT_HAS_EXPIRED', key('tls')],
  [new Error('constructor'), undefined],
  [{ code: 'constructor' }, undefined],
  [undefined, undefined],
])('%o is %s', (error, code, messageKey) => {
  const expected = code ? { isNetworkError: true, code, messageKey } : { isNetworkError: false };
  expect(classifyNetworkError(error)).toEqual(expected);
});

test('the log names host and path, and no key from the query', () => {
  const warn = vi.spyOn(debugLogger, 'warn').mockReturnValue();
  classifyAndLog(new Error('other'), 'https://a.example');
  expect(warn).not.toHaveBeenCalled();
  classifyAndLog({ code: 'ETIMEDOUT' }, 'https://a.example:8443/v1/chat?key=secret');
  classifyAndLog({ code: 'ETIMEDOUT' }, 'nonsense');
  // `toEqual` takes `undefined` fields as absent, so the address that can't be parsed leaves just
  // the code.
  expect(warn.mock.calls.map(([, context]) => context)).toEqual([
    { code: 'ETIMEDOUT', host: 'a.example:8443', urlPath: '/v1/chat' },
    { code: 'ETIMEDOUT' },
  ]);
});
