/*
 * Starts the bridge on a loop-back port for each test and talks to it through fetch, plain HTTP
 * requests and raw sockets. The engine answers with the very bytes it was given, so a reply shows
 * exactly what the parser cut out of the form. Each server lets its requests hold 1000 bytes
 * together, little enough for two small uploads to exceed.
 */
import { once } from 'node:events';
import { get, type Server } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CorvenaSidecarStatus } from './common/corvenaSidecarStatus.ts';
import { createHttpBridge, parseMultipart } from './developerHttpBridge.ts';

const status = (healthStatus: string, healthDetail: string | null) =>
  ({ healthStatus, healthDetail, modelName: 'a-model' }) as CorvenaSidecarStatus;
const engine = {
  getStatus: vi.fn(() => status('ok', null)),
  recognise: vi.fn(async (audio: Uint8Array) => ({ text: `heard ${Buffer.from(audio)}` })),
};

let server: Server;
let port: number;

beforeEach(async () => {
  server = await createHttpBridge(engine, 1000);
  // Port 0 lets the system choose a free one, which is known only after 'listening'.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  port = (server.address() as AddressInfo).port;
});

afterEach(() => {
  vi.clearAllMocks();
  // `close` by itself leaves active connections open, such as an upload that never ends.
  server.closeAllConnections();
  server.close();
});

function form(parts: Record<string, string | Blob>): FormData {
  const data = new FormData();
  // A Blob is sent with a filename and a string without one, which is how the parser tells the
  // file from the fields.
  for (const [name, value] of Object.entries(parts)) data.set(name, value);
  return data;
}

/**
 * The sound holds a blank line, dashes and a line break at its end, so the parser must stop at the
 * first blank line and strip just one line break.
 */
const recording = form({ model: 'any', file: new Blob(['\r\n\r\nsound--\r\n']) });
const ask = (target: string, init?: RequestInit) => fetch(`http://127.0.0.1:${port}${target}`, init);
const answerOf = async (response: Response) => [response.status, await response.json()];

// The transcription route is matched at the end of the whole target, so a query spoils it, while
// the health route is matched at the start and accepts one.
test.each([
  ['/v1/audio/transcriptions', 'POST', 200, { text: 'heard \r\n\r\nsound--\r\n' }],
  ['/anything/audio/translations/', 'POST', 200, { text: 'heard \r\n\r\nsound--\r\n' }],
  ['/v1/audio/transcriptions?lang=ru', 'POST', 404, { error: { message: 'not found' } }],
  ['/health?x=1', 'GET', 200, { status: 'ok', model: 'a-model' }],
  ['/v1/health', 'GET', 404, { error: { message: 'not found' } }],
])('%s', async (target, method, code, body) => {
  const response = await ask(target, { method, body: method === 'POST' ? recording : null });
  expect(await answerOf(response)).toEqual([code, body]);
});

test('says what is wrong with a request, and goes on', async () => {
  const transcribe = async (body: BodyInit) =>
    answerOf(await ask('/audio/transcriptions', { method: 'POST', body }));
  const refusal = (code: number, message: string) => [code, { error: { message } }];

  expect(await transcribe('no form')).toEqual(refusal(400, 'missing multipart boundary'));
  expect(await transcribe(form({ file: 'a text' }))).toEqual(refusal(400, 'missing audio file field'));
  expect(await transcribe(form({ file: new Blob([]) }))).toEqual(refusal(400, 'missing audio file field'));
  // Holds for one call only, so the last request of this test reaches the working engine again.
  engine.recognise.mockRejectedValueOnce(new Error('ONNX worker crashed'));
  expect(await transcribe(recording)).toEqual(refusal(500, 'ONNX worker crashed'));
  engine.getStatus.mockReturnValueOnce(status('loading', 'loading model'));
  expect(await transcribe(recording)).toEqual(refusal(503, 'model not ready (loading: loading model)'));
  engine.getStatus.mockReturnValueOnce(status('loading', 'loading model'));
  const health = { status: 'loading', detail: 'loading model', model: 'a-model' };
  expect(await answerOf(await ask('/health'))).toEqual([200, health]);
  expect(await transcribe(recording)).toEqual([200, { text: 'heard \r\n\r\nsound--\r\n' }]);
});

/** Begins an upload and sends this much of it. */
async function upload(bytes: number) {
  const socket = connect(port, '127.0.0.1').on('error', () => {});
  // The promised length is far more than is ever sent, which keeps the request open and its bytes
  // counted.
  const headers = 'Host: localhost\r\nContent-Length: 9999999\r\nExpect: 100-continue\r\n\r\n';
  socket.write(`POST /audio/transcriptions HTTP/1.1\r\n${headers}`);
  // The server's "100 Continue" shows that it has taken up the request before the body follows.
  await once(socket, 'data');
  socket.write('x'.repeat(bytes));
  return socket;
}

test('drops a connection when all together send too much', async () => {
  // Each upload fits by itself, but 1000 - 600 - 600 = -200, so the one whose bytes are counted
  // last is dropped.
  const sockets = [await upload(600), await upload(600)];
  await Promise.race(sockets.map((socket) => once(socket, 'close')));
  for (const socket of sockets) socket.destroy();
  // The bytes are given back only when the server notices the closed sockets, hence the repeated
  // attempts.
  await vi.waitFor(async () =>
    expect((await ask('/audio/transcriptions', { method: 'POST', body: recording })).status).toBe(200),
  );
});

// The port doesn't matter, but the whole name does: the last one merely begins like a loop-back
// address.
test.each([
  ['localhost:1', 200],
  ['127.0.0.1', 200],
  ['[::1]:1', 200],
  ['page.example', 403],
  ['127.0.0.1.page.example', 403],
])('asked as %s, answers %i', async (host, code) => {
  const request = get({ host: '127.0.0.1', port, path: '/health', headers: { host } });
  const [response] = await once(request, 'response');
  // Discards the body, so that the response can end.
  response.resume();
  expect(response.statusCode).toBe(code);
});

test.each([
  ['http://localhost:5173', 204],
  ['http://127.0.0.1:80', 204],
  ['https://localhost:5173', 403],
  ['http://localhost:5173.evil.example', 403],
  [undefined, 403],
])('lets pages of this machine read the answers: %s', async (origin, code) => {
  const headers = origin ? { origin } : undefined;
  const preflight = await ask('/audio/transcriptions', { method: 'OPTIONS', headers });
  expect(preflight.status).toBe(code);
  const { status: served, headers: answered } = await ask('/health', { headers });
  // A refused origin is served all the same; only the header is absent.
  expect(served).toBe(200);
  expect(answered.get('access-control-allow-origin')).toBe(code === 204 ? origin : null);
});

test('reads the fields beside the file', () => {
  const part = (headers: string, content: string) => `--b\r\n${headers}\r\n\r\n${content}\r\n`;
  // The filename stands before the name and in capitals, the Russian text has more bytes than
  // characters, and a delimiter follows the closing one. None of this may mislead the parser.
  const body = Buffer.from(
    part('content-disposition: form-data; FILENAME="a.wav"; name="file"', 'sound') +
      part('Content-Disposition: form-data; name="language"', 'русский') +
      '--b--\r\nafterwards --b\r\n',
  );
  const { fields, file } = parseMultipart(body, 'b');
  expect(file?.toString()).toBe('sound');
  expect([...fields]).toEqual([['language', 'русский']]);
});
