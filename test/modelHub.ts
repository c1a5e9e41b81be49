import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

/** A hub of language models on this machine: every path has the same file. */
export async function startModelHub(file: Uint8Array) {
  const hub = {
    address: '',
    /** Where the file's part begins that each request asked for. */
    asked: [] as number[],
    /** The next answer breaks off there. */
    breakAt: undefined as number | undefined,
    /** Answers go no further than this, and their line stays open. */
    holdAt: undefined as number | undefined,
    status: 200,
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
  const server = createServer((request, response) => {
    const start = Number(/\d+/.exec(request.headers.range ?? '0'));
    hub.asked.push(start);
    if (hub.status !== 200) return response.writeHead(hub.status).end();
    response.writeHead(start ? 206 : 200, {
      'content-length': file.length - start,
      ...(start && { 'content-range': `bytes ${start}-${file.length - 1}/${file.length}` }),
    });
    const { breakAt, holdAt } = hub;
    hub.breakAt = undefined;
    if (breakAt) response.write(file.subarray(start, breakAt), () => response.destroy());
    else if (holdAt) response.write(file.subarray(start, holdAt));
    else response.end(file.subarray(start));
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  hub.address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return hub;
}
