/** The four numbers of an IPv4 address; a name that only begins like one has none. */
function ipv4(host: string): [number, number] | undefined {
  const numbers = host.split('.');
  if (numbers.length !== 4 || !numbers.every((number) => /^\d{1,3}$/.test(number) && Number(number) <= 255))
    return;
  return [Number(numbers[0]), Number(numbers[1])];
}

const bare = (host: string) => host.replace(/^\[(.*)\]$/, '$1').toLowerCase();

const isLocalName = (host: string) => ['localhost', '::1', '0.0.0.0'].includes(host);

/** Whether a host, as an address names it, is this machine. */
export function isLoopbackHost(value: string): boolean {
  const host = bare(value);
  return isLocalName(host) || ipv4(host)?.[0] === 127;
}

/** Whether a host lies on this machine or in its own network. */
export function isPrivateHost(value: string): boolean {
  const host = bare(value);
  if (isLocalName(host) || host.endsWith('.local')) return true;
  if (host.includes(':')) return /^(fe80|fc|fd)/.test(host);
  const [first, second] = ipv4(host) ?? [-1, -1];
  return (
    first === 127 ||
    first === 10 ||
    (first === 192 && second === 168) ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 100 && second >= 64 && second <= 127) ||
    (first === 169 && second === 254)
  );
}

/** Whether recorded audio may be posted there: over TLS, or without leaving the own network. */
export function isSecureEndpoint(address: string): boolean {
  const url = URL.parse(address);
  return url !== null && (url.protocol === 'https:' || isPrivateHost(url.hostname));
}
