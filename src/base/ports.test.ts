/*
 * Checks the port search against real servers on this machine, with `listen` replaced in one test
 * to imitate a system without IPv6.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer, Server } from 'node:net';
import { expect, test, vi } from 'vitest';
import { findAvailablePort, isPortAvailable } from './ports.ts';

async function listen(host: string) {
  // Port 0 lets the system choose a free one, which is known once the server listens. `using`
  // closes the server at the end of the test.
  const server = createServer().listen(0, host);
  await once(server, 'listening');
  return { port: (server.address() as AddressInfo).port, [Symbol.dispose]: () => server.close() };
}

test('a port that another program holds on any address is taken', async () => {
  using held = await listen('127.0.0.1');
  expect(await isPortAvailable(held.port)).toBe(false);
  await expect(findAvailablePort(held.port, held.port)).rejects.toThrow(
    `No available ports in range ${held.port}-${held.port}`,
  );
  expect(await findAvailablePort(held.port, held.port + 20)).toBeGreaterThan(held.port);
});

test('a machine without IPv6 has free ports all the same', async () => {
  // Kept before the spy takes its place; otherwise the call below would end in the spy again.
  const listenReally = Server.prototype.listen as (...args: unknown[]) => Server;
  vi.spyOn(Server.prototype, 'listen').mockImplementation(function (this: Server, ...args: unknown[]) {
    if (args[1] !== '::') return listenReally.apply(this, args);
    const error = Object.assign(new Error('listen EAFNOSUPPORT'), { code: 'EAFNOSUPPORT' });
    // Emitted later, as a real `listen` reports its errors after it has returned.
    setImmediate(() => this.emit('error', error));
    return this;
  });
  using held = await listen('127.0.0.1');
  expect(await findAvailablePort(held.port, held.port + 20)).toBeGreaterThan(held.port);
  vi.restoreAllMocks();
});
