/*
 * Answers HTTP requests on the loopback address by passing them to a list of routes. `start`
 * listens on a plain TCP server and then writes port and token to the file; the HTTP part is
 * loaded at the first connection and is handed each socket. A request goes through `#answer`,
 * which checks it, finds its route and wraps the result, and `send` writes that or the error.
 * `stop` works from what `start` left in `#running`.
 */
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import type { Server as HttpServer, IncomingMessage, ServerResponse } from 'node:http';
import { createServer, type Server, type Socket } from 'node:net';
import { dirname, join } from 'node:path';
import { debugLogger } from '../../base/debugLogger.ts';
import { replaceFile } from '../../base/files.ts';
import { findAvailablePort } from '../../base/ports.ts';
import { Refusal, type Route } from './cliRoutes.ts';

const HOST = '127.0.0.1';
const PORT_RANGE_START = 8200;
const PORT_RANGE_END = 8219;
/**
 * The last one is how an IPv6 socket reports a caller from 127.0.0.1.
 */
const LOOPBACK_ADDRESSES = [HOST, '::1', '::ffff:127.0.0.1'];
/** Letters, as JavaScript counts them. */
const MAX_BODY_LENGTH = 1024 * 1024;

interface Running {
  server: Server;
  sockets: Set<Socket>;
  token: string;
}

/**
 * Lets programs of this person read and write notes and dictations over HTTP. Where it listens, and the token that it
 * wants, stand in a file that only this person can read.
 */
export class CliBridge {
  readonly #routes: Route[];
  readonly #file: string;
  /**
   * Set at the end of `start`, when the file is written. The token is kept so that `stop` can
   * recognise its own file.
   */
  #running?: Running;

  constructor(routes: Route[], home: string) {
    this.#routes = routes;
    this.#file = join(home, '.halvora', 'cli-bridge.json');
  }

  getBridgeFilePath(): string {
    return this.#file;
  }

  async start(): Promise<void> {
    if (this.#running) return;
    // 64 hex digits, new at each start, so a token read before a restart is refused after it.
    const token = randomBytes(32).toString('hex');
    const sockets = new Set<Socket>();
    let http: Promise<HttpServer> | undefined;
    // With `allowHalfOpen`, a caller that closes its sending side after the request still gets the
    // answer.
    const server = createServer({ allowHalfOpen: true, noDelay: true }, async (socket) => {
      sockets.add(socket);
      // Without an `error` listener, a connection that breaks while HTTP is still loading would
      // throw and could end the process.
      socket.on('close', () => sockets.delete(socket)).on('error', () => {});
      // The promise is kept, not the server, so connections that come while it loads share one
      // server.
      http ??= this.#speakHttp(token); // it takes 17 MB, which most people never need
      // The HTTP server doesn't listen itself; this event is how it gets its connections.
      (await http).emit('connection', socket);
    });
    const port = await listen(server);
    server.on('error', (error) => debugLogger.error('CLI bridge handler error', { error }, 'cli-bridge'));
    // Without the file nobody could learn the port or the token, so a failed write closes the
    // server again. `#running` stays unset, and a later `start` can try anew.
    try {
      mkdirSync(dirname(this.#file), { recursive: true });
      replaceFile(this.#file, JSON.stringify({ version: 1, port, token }), 0o600);
    } catch (error) {
      server.close();
      throw error;
    }
    this.#running = { server, sockets, token };
    debugLogger.info('CLI bridge started', { port }, 'cli-bridge');
  }

  /** Whoever is connected still gets what is on its way, and nothing more. */
  stop(): void {
    if (!this.#running) return;
    const { server, sockets, token } = this.#running;
    this.#running = undefined;
    server.close();
    // `close` only turns new connections away; those kept open between requests would live on.
    for (const socket of sockets) socket.destroySoon();
    try {
      // Another Vorlen, such as one for trying things out, may have written its own since.
      if (readFileSync(this.#file, 'utf8').includes(token)) rmSync(this.#file);
    } catch (error) {
      debugLogger.debug('CLI bridge file removal failed', { error }, 'cli-bridge');
    }
    debugLogger.info('CLI bridge stopped', undefined, 'cli-bridge');
  }

  async #speakHttp(token: string): Promise<HttpServer> {
    // Hides the `createServer` of `node:net` within this method.
    const { createServer } = await import('node:http');
    const expected = digest(`Bearer ${token}`);
    return createServer(async (request, response) => {
      try {
        const { status, body } = await this.#answer(request, expected);
        send(response, status, body);
      } catch (error) {
        // A `Refusal` carries its own status and code and isn't logged. Anything else becomes a
        // 500 with the error's message.
        const refusal = error instanceof Refusal ? error : undefined;
        if (!refusal) debugLogger.error('CLI bridge route error', { error }, 'cli-bridge');
        if (!request.complete) response.setHeader('Connection', 'close'); // the rest isn't read
        const { status = 500, code = 'internal_error' } = refusal ?? {};
        const message = (error as Error).message || 'Internal server error';
        send(response, status, { error: { code, message } });
      }
    });
  }

  /**
   * The order matters: address, token, route, and only then the body. A caller without the token
   * learns nothing about which paths exist, and its body isn't read.
   */
  async #answer(request: IncomingMessage, expected: Buffer): Promise<{ status: number; body?: object }> {
    const { method = '', url = '', headers, socket } = request;
    if (!LOOPBACK_ADDRESSES.includes(socket.remoteAddress ?? '')) throw new Refusal(403, 'Forbidden');
    if (!timingSafeEqual(digest(headers.authorization ?? ''), expected))
      throw new Refusal(401, 'Unauthorized');
    const { pathname, searchParams: query } = new URL(url, `http://${HOST}`);
    const route = this.#routes.find((one) => one.method === method && one.path.test(pathname));
    if (!route) throw new Refusal(404, 'Not found');
    const [, id = ''] = route.path.exec(pathname) ?? [];
    const body = ['GET', 'DELETE'].includes(method) ? {} : await readJsonBody(request);
    const data = route.answer({ id, query, body });
    // The route's own status counts only when there is data; a handler that returns nothing gives
    // 204.
    if (data === undefined) return { status: 204 };
    const page = Array.isArray(data) ? { has_more: false, next_cursor: null } : {};
    return { status: route.status, body: { data, ...page } };
  }
}

/** Answers the port. Another program may take it between the look and the leap: then it looks again. */
async function listen(server: Server): Promise<number> {
  const port = await findAvailablePort(PORT_RANGE_START, PORT_RANGE_END);
  try {
    server.listen(port, HOST);
    // `once` rejects when the server emits `error`, which is how a taken port gets to the `catch`.
    await once(server, 'listening');
    return port;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    return listen(server);
  }
}

/** Of any text the same length, so comparing two takes the same time whatever they are. */
const digest = (text: string): Buffer => createHash('sha256').update(text).digest();

async function readJsonBody(request: IncomingMessage): Promise<object> {
  // Keeps a letter whole when its bytes arrive in two chunks. It has to come before the first
  // read.
  request.setEncoding('utf8');
  let text = '';
  // By default, throwing out of the loop would destroy the request and its connection, and the
  // refusal below could no longer be sent.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    text += chunk;
    // Checked at each chunk, so a body that is too long is given up early and not gathered whole.
    if (text.length > MAX_BODY_LENGTH) throw new Refusal(400, 'Request body too large');
  }
  if (!text) return {};
  try {
    const body: unknown = JSON.parse(text);
    return body !== null && typeof body === 'object' && !Array.isArray(body) ? body : {};
  } catch {
    throw new Refusal(400, 'Invalid JSON payload');
  }
}

function send(response: ServerResponse, status: number, body?: object): void {
  if (!body) return void response.writeHead(status).end();
  // `Content-Length` counts bytes, not letters: `Привет` has 6 letters but takes 12 bytes.
  const json = Buffer.from(JSON.stringify(body));
  const headers = { 'Content-Type': 'application/json; charset=utf-8', 'Content-Length': json.length };
  response.writeHead(status, headers).end(json);
}
