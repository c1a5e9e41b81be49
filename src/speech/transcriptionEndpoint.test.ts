/*
 * Sends recordings to a real HTTP server on this machine and looks at what arrives. Before each
 * test a fresh server is started that parses the posted form, stores it in `received` and then
 * calls `answer`, which a test replaces to play a refusal, a redirect or a broken reply. The last
 * test needs no server, because the built-in engine is called directly.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { transcribeBufferWithCorvena } from './transcriptionEndpoint.ts';

interface Received {
  target: string | undefined;
  form: FormData;
}

/**
 * Holds a line break followed by dashes, much like a form's boundary, and a zero byte, so a body
 * handled as text or split carelessly would come out changed.
 */
const SOUND = Buffer.from('RIFF\r\n--\0sound');

let server: Server;
let baseUrl: string;
let received: Received[];
let answer: (response: ServerResponse, request: IncomingMessage) => void;

beforeEach(async () => {
  received = [];
  answer = (response) => response.end(JSON.stringify({ text: 'привет' }));
  server = createServer(async (request, response) => {
    const headers = { 'content-type': request.headers['content-type'] ?? '' };
    // The platform's own form parser reads the body, so the hand-made multipart is judged by an
    // independent implementation.
    const form = await new Response(new Uint8Array(await buffer(request)), { headers }).formData();
    received.push({ target: request.url, form });
    answer(response, request);
  });
  // Port 0 lets the system pick a free one, which is known only after the server is listening.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
});

afterEach(() => server.close());

const transcribe = (options = {}) => transcribeBufferWithCorvena(SOUND, { baseUrl, ...options }, undefined);

test('posts the recording as a form that any server reads', async () => {
  // Unescaped, the quotation mark would end the file name and the line break would start a header
  // of its own. The parser turns the escapes back, so the name is expected to arrive whole.
  const fileName = 'a"; name="model\r\nX-Evil: 1.ogg';
  const result = await transcribe({ fileName, contentType: 'audio/ogg', language: 'ru' });
  expect(result).toEqual({ success: true, text: 'привет', source: 'corvena', model: 'corvena-v3-e2e-rnnt' });

  const [{ target, form } = {} as Received] = received;
  expect(target).toBe('/v1/audio/transcriptions');
  // The model was not given, so its presence shows that the default is sent along.
  expect([...form.keys()]).toEqual(['file', 'model', 'language']);
  const file = form.get('file') as File;
  expect(Buffer.from(await file.arrayBuffer())).toEqual(SOUND);
  expect(file).toMatchObject({ type: 'audio/ogg', name: fileName });
});

test.each([
  [401, { error: 'no' }, 'Corvena rejected the request.'],
  [429, {}, 'Rate limit exceeded. Please try again later.'],
  [500, { error: { message: 'out of memory' } }, 'out of memory'],
  [500, { error: 'broken' }, 'broken'],
  [503, null, 'API error: 503'],
])('explains status %d with %j', async (statusCode, body, message) => {
  answer = (response) => response.writeHead(statusCode).end(JSON.stringify(body));
  await expect(transcribe()).rejects.toThrow(message);
});

test('shows the beginning of a reply that is no JSON', async () => {
  answer = (response) => response.writeHead(502).end(`<html>${'x'.repeat(300)}`);
  // The reply is cut to 200 characters: the 6 of the tag and 194 of the 300 that follow.
  await expect(transcribe()).rejects.toThrow(/^Invalid JSON response: <html>x{194}$/);
});

test('takes a recording only to secure addresses, redirects included', async () => {
  await expect(transcribe({ baseUrl: 'http://speech.example/v1' })).rejects.toThrow(
    'Insecure Corvena transcription endpoint: http://speech.example/v1',
  );
  await expect(transcribe({ baseUrl: '' })).rejects.toThrow(
    'Corvena transcription endpoint is not configured',
  );
  // Both addresses were refused before anything was sent.
  expect(received).toHaveLength(0);

  // The first request does reach the local server; it is the address in its answer that must be
  // refused before the recording is posted again.
  answer = (response) => response.writeHead(307, { location: 'http://speech.example/take' }).end();
  await expect(transcribe()).rejects.toThrow(
    'Insecure Corvena transcription endpoint: http://speech.example/take',
  );

  answer = (response, { url }) =>
    url === '/moved' ? response.end('{"text":"там"}') : response.writeHead(307, { location: '/moved' }).end();
  expect(await transcribe()).toMatchObject({ text: 'там' });
});

test('gives the built-in engine the recording itself', async () => {
  const options = { baseUrl: 'vorlen-local://corvena/v1', model: 'mine' };
  const transcribeAudioBuffer = vi.fn(async () => ({ text: 'да', chunksTotal: 1 }));
  const result = await transcribeBufferWithCorvena(SOUND, options, { transcribeAudioBuffer });
  expect(result).toMatchObject({ text: 'да', model: 'mine' });
  expect(transcribeAudioBuffer).toHaveBeenCalledWith(SOUND);
  // `transcribe` passes no engine, and its spread options replace the local server's address with
  // the built-in one.
  await expect(transcribe(options)).rejects.toThrow('Built-in Corvena engine is unavailable');
});
