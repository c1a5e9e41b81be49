/*
 * Holds the address rules to tables of examples, many of them one detail away from the opposite
 * answer. The first two tables cover what may be opened outside and what counts as the
 * application's own page. The last two cover which hosts are private or this machine, and where
 * recordings may be sent.
 */
import { expect, test } from 'vitest';
import { isLoopbackHost, isPrivateHost, isSecureEndpoint } from './common/hostPolicy.ts';
import { isAllowedAppNavigation, isAllowedIpcSenderUrl, isSafeExternalUrl } from './urlPolicy.ts';

/**
 * The start has 18 characters, so 4096 takes 4078 times `x` and lands exactly on the limit; 4097
 * is one too long.
 */
const padded = (length: number) => 'https://a.example/'.padEnd(length, 'x');

// A row without a third value expects the same answer in development. The three that have one are
// plain http to this machine.
test.each<[address: unknown, allowed: boolean, inDevelopment?: boolean]>([
  ['  https://example.org ', true],
  ['mailto:a@example.org', true],
  ['http://localhost:3000', false, true],
  ['http://127.8.0.1', false, true],
  ['http://[::1]/', false, true],
  ['http://127.evil.example', false],
  ['http://example.org', false],
  ['file:///etc/passwd', false],
  ['javascript:alert(1)', false],
  ['vorlen://app/index.html', false],
  [padded(4096), true],
  [padded(4097), false],
  ['', false],
  [undefined, false],
  [{ href: 'https://example.org' }, false],
])('the system may open %s: %s', (address, allowed, inDevelopment = allowed) => {
  expect(isSafeExternalUrl(address)).toBe(allowed);
  expect(isSafeExternalUrl(address, { allowLocalHttp: true })).toBe(inDevelopment);
});

// Query and fragment are cut before the comparison; a port, a user name, another letter case or a
// trailing slash remains and makes the address differ.
test.each<[address: unknown, allowed: boolean]>([
  ['vorlen://app/index.html', true],
  ['vorlen://app/index.html?panel=true#top', true],
  ['vorlen://app/other.html', false],
  ['vorlen://app/Index.html', false],
  ['vorlen://app/index.html/', false],
  ['vorlen://app', false],
  ['vorlen://app.evil.example/index.html', false],
  ['vorlen://app:80/index.html', false],
  ['vorlen://user@app/index.html', false],
  ['vorlen:/app/index.html', false],
  ['https://app/index.html', false],
  ['file:///app/index.html', false],
  ['about:blank', false],
  ['', false],
  [null, false],
])('%s is the page of the application: %s', (address, allowed) => {
  expect(isAllowedIpcSenderUrl(address)).toBe(allowed);
  // The two functions agree on these rows; they part on `devtools:` addresses, which navigation
  // also accepts.
  expect(isAllowedAppNavigation(address)).toBe(allowed);
});

// Neighbours mark the edges of the ranges: 172.16 is private and 172.32 is not, 100.64 is and
// 100.63 is not. Names that merely begin like an address, such as `10.0.0.1.evil.example`, count
// as public. IPv6 hosts stand in brackets, as `URL.hostname` gives them.
test.each<[host: string, isPrivate: boolean, isLoopback: boolean]>([
  ['LOCALHOST', true, true],
  ['[::1]', true, true],
  ['0.0.0.0', true, true],
  ['127.1.2.3', true, true],
  ['10.0.0.1', true, false],
  ['192.168.1.1', true, false],
  ['192.169.1.1', false, false],
  ['172.16.0.1', true, false],
  ['172.32.0.1', false, false],
  ['100.64.0.1', true, false],
  ['100.63.0.1', false, false],
  ['169.254.1.1', true, false],
  ['[fe80::1]', true, false],
  ['[fd00::1]', true, false],
  ['[2001:db8::1]', false, false],
  ['fd.example', false, false],
  ['studio.local', true, false],
  ['127.evil.example', false, false],
  ['10.0.0.1.evil.example', false, false],
  ['10.0.0.256', false, false],
])('host %s: private %s, this machine %s', (host, isPrivate, isLoopback) => {
  expect(isPrivateHost(host)).toBe(isPrivate);
  expect(isLoopbackHost(host)).toBe(isLoopback);
});

test.each<[address: string, secure: boolean]>([
  ['https://speech.example/v1', true],
  ['http://192.168.0.5:8080/v1', true],
  ['http://speech.example/v1', false],
  ['http://10.evil.example/v1', false],
  ['http://10.0.0.1@speech.example/v1', false],
  ['speech.example', false],
])('recordings may go to %s: %s', (address, secure) => {
  expect(isSecureEndpoint(address)).toBe(secure);
});
