/*
 * Tries the guard with addresses that must pass and hosts that must be refused, the latter all
 * over HTTPS so that only the host can be the reason.
 */
import { expect, test } from 'vitest';
import { validateEnterpriseEndpoint } from './endpointGuard.ts';

test.each<[address: string | undefined, verdict: string]>([
  ['https://acme.openai.azure.com', 'fine'],
  ['https://172.32.0.1', 'fine'],
  ['https://[2001:db8::1]/', 'fine'],
  ['https://10.example.com', 'fine'],
  ['https://internal.example.com', 'fine'],
  ['', 'fine'],
  [undefined, 'fine'],
  ['http://acme.openai.azure.com', 'HTTPS'],
  ['acme', 'Invalid URL'],
  ...[
    ...['LOCALHOST', 'localhost.', 'metadata', 'metadata.google.internal', 'x.internal.', 'a.localhost'],
    ...['printer.local', '0.0.0.0', '10.0.0.5', '127.0.0.1', '127.1', '2130706433', '127.0.0.1.'],
    ...['169.254.169.254', '172.16.0.1', '172.31.255.255', '192.168.1.1'],
    ...['[::]', '[::1]', '[fe80::1]', '[fc00::1]', '[fd12:3456::1]', '[::ffff:10.0.0.1]'],
  ].map((host) => [`https://${host}/openai`, 'not allowed'] as [string, string]),
])('an endpoint at %j is %s', (address, verdict) => {
  const judge = () => validateEnterpriseEndpoint(address);
  if (verdict === 'fine') expect(judge).not.toThrow();
  else expect(judge).toThrow(verdict);
});
