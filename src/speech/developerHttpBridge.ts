/*
 * Serves the speech engine over HTTP. A request first gets its CORS headers; OPTIONS is answered
 * at once, and others must name this machine as host before they are routed. A transcription
 * gathers the body, takes the file out of the form and hands it to the engine. Refusals are thrown
 * with their status and become JSON in one place, and all requests of a server draw on one memory
 * budget.
 */
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { isLoopbackHost } from '../base/common/hostPolicy.ts';
import { debugLogger } from '../base/debugLogger.ts';
import type { CorvenaSidecarStatus } from './common/corvenaSidecarStatus.ts';

/** What the bridge needs of the speech engine. */
export interface Engine {
  getStatus(): CorvenaSidecarStatus;
  recognise(audio: Uint8Array): Promise<{ text: string }>;
}

export const MAX_REQUEST_BYTES = 512 * 1024 * 1024;
const LOOPBACK_CORS_ORIGIN_PATTERN = /^http:\/\/(localhost|127\.0\.0\.1):\d+$/;
const TRANSCRIPTION_TARGET = /\/audio\/(transcriptions|translations)\/?$/;

class RequestError extends Error {
  readonly status: number;
  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/** Lets pages of this machine read the answers. Others are served too, but their browser keeps the answer. */
export function applyLoopbackCors(request: IncomingMessage, response: ServerResponse): boolean {
  const { origin } = request.headers;
  if (!origin || !LOOPBACK_CORS_ORIGIN_PATTERN.test(origin)) return false;
  response.setHeader('Access-Control-Allow-Origin', origin);
  response.setHeader('Access-Control-Allow-Methods', 'GET, POST, OPTIONS');
  response.setHeader('Access-Control-Allow-Headers', 'Content-Type, Authorization');
  // The answer depends on the asking origin, so a cache mustn't hand it to a page of another one.
  response.setHeader('Vary', 'Origin');
  return true;
}

/** The parts of a multipart body. The file is a view into it. */
export function parseMultipart(
  body: Buffer,
  boundary: string,
): { fields: Map<string, string>; file: Buffer | undefined } {
  const delimiter = `--${boundary}`;
  const fields = new Map<string, string>();
  let file: Buffer | undefined;

  // Searches the bytes, not a decoded string, because the sound is binary and the positions must
  // fit the buffer.
  let found = body.indexOf(delimiter);
  while (found !== -1) {
    const start = found + Buffer.byteLength(delimiter);
    // Two dashes after the delimiter close the form; whatever follows is ignored.
    if (body.toString('latin1', start, start + 2) === '--') break;
    found = body.indexOf(delimiter, start);
    // A part with no delimiter after it is incomplete and is left out.
    if (found === -1) break;

    const part = body.subarray(start, found);
    const headersEnd = part.indexOf('\r\n\r\n');
    if (headersEnd === -1) continue;
    const headers = part.toString('utf8', 0, headersEnd);
    // Skips the 4 bytes of the blank line and drops the line break before the next delimiter. In
    // '\r\nh\r\n\r\nsound\r\n' the headers end at 3, so the content is bytes 7 to 12, 'sound'.
    const content = part.subarray(headersEnd + 4, -2);
    // The word boundary keeps this from matching inside `filename=`.
    const name = /\bname="([^"]*)"/i.exec(headers)?.[1];
    if (!file && /filename="/i.test(headers)) file = content;
    else if (name) fields.set(name, content.toString());
  }
  return { fields, file };
}

/** What all requests together may still hold. */
interface Memory {
  freeBytes: number;
}

async function transcribe(request: IncomingMessage, engine: Engine, memory: Memory) {
  const { healthStatus, healthDetail } = engine.getStatus();
  // Checked before the body is read, so nothing is gathered for a model that can't answer yet.
  if (healthStatus !== 'ok') {
    throw new RequestError(503, `model not ready (${healthStatus}: ${healthDetail ?? ''})`);
  }
  const chunks: Buffer[] = [];
  try {
    for await (const chunk of request) {
      // Recorded before the limit is tested, so that `finally` gives back exactly what was taken,
      // this chunk included.
      chunks.push(chunk);
      memory.freeBytes -= chunk.length;
      if (memory.freeBytes < 0) {
        // Stops the upload at once. The client sees a closed connection, not the error thrown
        // next.
        request.socket.destroy();
        throw new Error('request too large');
      }
    }
    // The await keeps the bytes counted until the engine is done, not merely until they have
    // arrived.
    const { text } = await engine.recognise(findFile(Buffer.concat(chunks), request.headers['content-type']));
    return { text };
  } finally {
    // Also runs when the client breaks off, since reading the request then throws.
    for (const { length } of chunks) memory.freeBytes += length;
  }
}

function findFile(body: Buffer, contentType = ''): Buffer {
  // Takes 'a b' from `boundary="a b"` and 'ab' from `boundary=ab; charset=x`. An empty one counts
  // as missing.
  const [, quoted, plain] = /boundary=(?:"([^"]*)"|([^;]*))/i.exec(contentType) ?? [];
  const boundary = quoted ?? plain;
  if (!boundary) throw new RequestError(400, 'missing multipart boundary');
  const { file } = parseMultipart(body, boundary);
  if (!file?.length) throw new RequestError(400, 'missing audio file field');
  return file;
}

/**
 * May throw at once or return a promise that rejects; the caller awaits it inside its `try`, so
 * both end in the same catch.
 */
function answer(request: IncomingMessage, engine: Engine, memory: Memory): object | Promise<object> {
  const { method, url = '' } = request;
  if (method === 'GET' && url.startsWith('/health')) {
    const { healthStatus: status, healthDetail, modelName: model } = engine.getStatus();
    // Spreading null adds nothing, so `detail` appears only when there is one.
    return { status, ...(healthDetail && { detail: healthDetail }), model };
  }
  if (method === 'POST' && TRANSCRIPTION_TARGET.test(url)) return transcribe(request, engine, memory);
  throw new RequestError(404, 'not found');
}

/** A web page may give its own name the address of this machine, and would then be allowed to read the answers. */
const isForThisMachine = ({ headers }: IncomingMessage): boolean =>
  isLoopbackHost(URL.parse(`http://${headers.host}`)?.hostname ?? '');

/** The speech engine over loop-back HTTP, for developers' tools: the routes of a remote endpoint, and `/health`. */
export async function createHttpBridge(engine: Engine, maxBytes = MAX_REQUEST_BYTES): Promise<Server> {
  const { createServer } = await import('node:http'); // nearly nobody needs it, and it is heavy
  const memory = { freeBytes: maxBytes };
  return createServer(async (request, response) => {
    // Comes before any answer, so that allowed pages can read the refusals too.
    const isAllowed = applyLoopbackCors(request, response);
    if (request.method === 'OPTIONS') {
      response.writeHead(isAllowed ? 204 : 403).end();
      return;
    }
    const send = (status: number, body: object) =>
      response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body));
    try {
      if (!isForThisMachine(request)) throw new RequestError(403, 'only for this machine');
      send(200, await answer(request, engine, memory));
    } catch (error) {
      const { message } = error as Error;
      const status = error instanceof RequestError ? error.status : 500;
      // Only unexpected failures are logged; a RequestError is just told to the client.
      if (status === 500) debugLogger.error('Corvena local ASR request failed', { error: message });
      send(status, { error: { message } });
    }
  });
}
