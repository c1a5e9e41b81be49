import { BlockList, isIP } from 'node:net';

/** It also knows them in the form that IPv6 gives to an IPv4 address. */
const privateAddresses = new BlockList();
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16], // among them where clouds hand out a machine's credentials
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
] as const) {
  privateAddresses.addSubnet(network, prefix, 'ipv4');
}
for (const [network, prefix] of [
  ['::', 127], // any address, and this machine
  ['fe80::', 16],
  ['fc00::', 7],
] as const) {
  privateAddresses.addSubnet(network, prefix, 'ipv6');
}

function isPrivate(host: string): boolean {
  const version = isIP(host);
  if (version) return privateAddresses.check(host, version === 6 ? 'ipv6' : 'ipv4');
  return /^(localhost|metadata)$|\.(internal|localhost|local)$/.test(host);
}

/** Fails where texts would leave over an open line, or reach this machine, its network or a cloud's inside. */
export function validateEnterpriseEndpoint(address: string | undefined): void {
  if (!address) return;
  const { protocol, hostname } = new URL(address);
  if (protocol !== 'https:') throw new Error('Endpoint must use HTTPS.');
  const host = hostname.replace(/^\[|\]$|\.+$/g, '');
  if (isPrivate(host)) throw new Error('Private/metadata endpoints are not allowed.');
}
