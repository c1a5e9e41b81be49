/*
 * Checks where a recording goes and what comes back as text or as an error. The engine inside the
 * application is a stubbed bridge call; the remote one is a real HTTP server on the loopback
 * address. A test sets the shared `answer` before it calls `ask`, and the server leaves the raw
 * request body in `received` to be looked at afterwards. `ask` reads the server's port, so it
 * works only once `beforeAll` has the server listening.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { stubBridge } from '../../../test/bridge.ts';
import { DEFAULT_API_BASE } from '../../settings/common/settings.ts';
import { getTranscriptionEndpoint, transcribe } from './transcribe.ts';

/**
 * Nothing here parses the audio, so four bytes will do. Only their number matters, for the time
 * limit.
 */
const wav = new TextEncoder().encode('RIFF');
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const settings = {
  corvenaBaseUrl: 'vorlen-local://corvena/v1',
  remoteTranscriptionUrl: '',
  preferredLanguage: 'ru-RU',
};

// A remote address wins once trimmed, and its last slash isn't doubled. One that already names an
// audio path stays as it is. Without a remote address the default base stands for the built-in
// engine.
test.each([
  ['', 'vorlen-local://corvena/v1', 'vorlen-local://corvena/v1/audio/transcriptions'],
  [' http://localhost:9000/v1/ ', 'https://other', 'http://localhost:9000/v1/audio/transcriptions'],
  ['https://example.com/audio/translations', '', 'https://example.com/audio/translations'],
  ['', DEFAULT_API_BASE, 'vorlen-local://corvena/v1/audio/transcriptions'],
])('remote %j and own %j: recordings go to %s', (remoteTranscriptionUrl, corvenaBaseUrl, expected) => {
  expect(getTranscriptionEndpoint({ remoteTranscriptionUrl, corvenaBaseUrl })).toBe(expected);
});

// A blank own address is passed on untrimmed and has to end in an error, not in a quiet fallback
// to the built-in engine.
test.each([
  [
    'http://example.com/v1',
    'Insecure Corvena transcription endpoint: http://example.com/v1/audio/transcriptions',
  ],
  [' ', 'Corvena transcription endpoint is not configured'],
])('to %j no recording goes', (corvenaBaseUrl, reason) => {
  expect(() => getTranscriptionEndpoint({ remoteTranscriptionUrl: '', corvenaBaseUrl })).toThrow(reason);
});

test('the engine inside the application gets the bytes over the bridge', async () => {
  const transcribeLocalCorvena = vi.fn(async () => ({ success: true, text: 'да' }));
  stubBridge({ transcribeLocalCorvena });
  // An earlier version stored the address of the engine's own port.
  const remoteTranscriptionUrl = 'http://127.0.0.1:8765/v1';
  expect(await transcribe(wav, { ...settings, remoteTranscriptionUrl })).toBe('да');
  expect(transcribeLocalCorvena).toHaveBeenCalledWith({
    audio: wav,
    model: 'corvena-v3-e2e-rnnt',
    language: 'ru',
    fileName: 'audio.wav',
    contentType: 'audio/wav',
  });
  // The mock's type comes from its successful reply, hence the cast. The reply's own error text
  // has to become the message of what is thrown.
  transcribeLocalCorvena.mockResolvedValue({ success: false, error: 'the model is missing' } as never);
  await expect(transcribe(wav, settings)).rejects.toThrow('the model is missing');
});

let server: Server;
/**
 * A pair is sent as status and body, 'never' leaves the request open, and undefined cuts the
 * connection without a reply.
 */
let answer: [status: number, body: string] | 'never' | undefined;
let received = '';
beforeAll(async () => {
  server = createServer(async (request, response) => {
    // Latin-1 makes one character of each byte, so the multipart body can be matched as text
    // without loss.
    received = (await Array.fromAsync(request.setEncoding('latin1'))).join('');
    if (answer === 'never') return;
    if (answer) response.writeHead(answer[0]).end(answer[1]);
    else request.socket.destroy();
  });
  // Port 0 lets the system pick a free one.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});
afterAll(() => server.close());

const ask = (recording = wav) => {
  const { port } = server.address() as AddressInfo;
  return transcribe(recording, { ...settings, remoteTranscriptionUrl: `http://127.0.0.1:${port}/v1` });
};

test('a remote endpoint gets a form and answers the text', async () => {
  answer = [200, '{"text": "привет"}'];
  expect(await ask()).toBe('привет');
  expect(received).toMatch(/name="file"; filename="audio.wav"\r\nContent-Type: audio\/wav\r\n\r\nRIFF\r\n/);
  expect(received).toMatch(/name="model"\r\n\r\ncorvena-v3-e2e-rnnt\r\n/);
  expect(received).toMatch(/name="language"\r\n\r\nru\r\n/);
  // A reply without a text counts as an empty text, unlike one whose text is a number or whose
  // whole body is null.
  answer = [200, '{}'];
  expect(await ask()).toBe('');
});

// `code: undefined` in the 404 row checks that no code is set. The body 'null' is valid JSON, so
// it passes the parser and is turned down only afterwards.
test.each([
  [[401, 'no'], { message: 'API Error: 401 no', code: 'INVALID_KEY' }],
  [
    [429, 'slow down'],
    { code: 'LIMIT_REACHED', messageKey: 'hooks.audioRecording.errorDescriptions.dailyLimitReached' },
  ],
  [[503, ''], { code: 'SERVER_ERROR' }],
  [[404, ''], { message: 'API Error: 404 ', code: undefined }],
  [[200, '<html>'], { message: expect.stringMatching(/^Failed to parse API response: /) }],
  [[200, 'null'], { message: expect.stringMatching(/^Failed to parse API response: /) }],
  [[200, '{"text": 7}'], { message: expect.stringMatching(/^Failed to parse API response: /) }],
  [undefined, { message: expect.any(String) }],
  // A redirect could take the recording over an open line.
  [[307, ''], { message: 'fetch failed' }],
] as const)('a remote endpoint that answers %j', async (given, expected) => {
  answer = given as typeof answer;
  await expect(ask()).rejects.toMatchObject(expected);
});

test('a remote endpoint that never answers is given up, later for a longer recording', async () => {
  answer = 'never';
  const limits: number[] = [];
  const { timeout } = AbortSignal;
  // The limit asked for is noted, and the real one is a thousandth of it, so the two requests give
  // up after 30 and 150 ms.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
    limits.push(ms);
    return timeout(Math.round(ms / 1000));
  });
  await expect(ask()).rejects.toThrow('timeout');
  await expect(ask(new Uint8Array(32 * 60_000))).rejects.toThrow('timeout');
  // Four bytes round to 0 ms of speech, which leaves the 30,000 ms. At 32 bytes per ms the second
  // recording lasts 60,000 ms: 30,000 + 2 × 60,000 = 150,000.
  expect(limits).toEqual([30_000, 150_000]);
});
