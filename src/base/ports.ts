import { once } from 'node:events';
import { createServer } from 'node:net';

/** A machine without IPv6 has no such address to take. */
const MISSING_FAMILY = ['EAFNOSUPPORT', 'EADDRNOTAVAIL'];

async function canListen(port: number, host: string): Promise<boolean> {
  const server = createServer();
  try {
    server.listen(port, host);
    await once(server, 'listening');
  } catch (error) {
    return MISSING_FAMILY.includes((error as NodeJS.ErrnoException).code ?? '');
  }
  server.close();
  await once(server, 'close');
  return true;
}

/** Another program may hold a port on one address only, so all are tried. */
export async function isPortAvailable(port: number): Promise<boolean> {
  for (const host of ['0.0.0.0', '::', '127.0.0.1']) {
    if (!(await canListen(port, host))) return false;
  }
  return true;
}

export async function findAvailablePort(first: number, last: number): Promise<number> {
  for (let port = first; port <= last; port++) {
    if (await isPortAvailable(port)) return port;
  }
  throw new Error(`No available ports in range ${first}-${last}`);
}
