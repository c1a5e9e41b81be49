/*
 * Turns a recording into text through the engine in this process or a remote server. For a remote
 * one the address is completed and checked, the audio is packed into a multipart form, and the
 * form is posted, following redirects with the same check on each. The reply must be JSON whatever
 * its status, and only then does the status decide between a text and an error. Failures are
 * thrown, so the caller has to catch them.
 */
import { text } from 'node:stream/consumers';
import { answerTo } from '../base/httpGet.ts';
import { webClient } from '../base/webClient.ts';
import {
  assertSecureEndpoint,
  CORVENA_TRANSCRIPTION_MODEL,
  isBuiltInCorvenaEndpoint,
  resolveCorvenaTranscriptionUrl,
} from './common/corvenaEndpoints.ts';
import type { Transcription } from './common/speechChannels.ts';
import type { CorvenaLocalAsrManager } from './corvenaLocalAsrManager.ts';

interface TranscriptionOptions {
  /** Names the built-in engine or a remote endpoint. */
  baseUrl?: string;
  model?: string;
  fileName?: string;
  contentType?: string;
  language?: string;
}

/** A name may hold what would end the header that it is written in. */
const escapeFileName = (name: string) => name.replace(/["\r\n]/g, encodeURIComponent);

/** A multipart body with the file first and then every field that has a value. */
export function buildMultipartBody(
  file: Uint8Array,
  fileName: string,
  contentType: string,
  fields: Record<string, string | undefined>,
): { body: Buffer; boundary: string } {
  const boundary = `----Vorlen${Date.now()}`;
  const disposition = 'Content-Disposition: form-data; name=';
  const fileHeader = `${disposition}"file"; filename="${escapeFileName(fileName)}"\r\nContent-Type: ${contentType}`;
  const texts = Object.entries(fields)
    .filter(([, value]) => value)
    .map(([name, value]) => `--${boundary}\r\n${disposition}"${name}"\r\n\r\n${value}\r\n`);
  // Joined as bytes, because passing the audio through a string would damage it.
  const body = Buffer.concat([
    Buffer.from(`--${boundary}\r\n${fileHeader}\r\n\r\n`),
    file,
    Buffer.from(`\r\n${texts.join('')}--${boundary}--\r\n`),
  ]);
  return { body, boundary };
}

/** Unlike `fetch` this waits as long as a long recording takes. */
export async function postMultipart(
  address: string | URL,
  body: Buffer,
  boundary: string,
  redirectsLeft = 20,
): Promise<{ statusCode: number; data: unknown }> {
  const url = new URL(address);
  const headers = { 'Content-Type': `multipart/form-data; boundary=${boundary}` };
  const { request: open } = await webClient(url);
  const request = open(url, { method: 'POST', headers });
  request.end(body);
  const response = await answerTo(request);

  const { statusCode = 0 } = response;
  const { location } = response.headers;
  // For these four codes the same body is posted again, also for 301 and 302, where `fetch` would
  // change to a GET without a body. When no redirects are left, the answer is read like any other
  // reply.
  if (location && [301, 302, 307, 308].includes(statusCode) && redirectsLeft > 0) {
    // The unread body has to be drained, or the connection would stay occupied.
    response.resume();
    const target = new URL(location, url);
    // Must come before the next post: a permitted address could otherwise pass the recording on to
    // an insecure one.
    assertSecureEndpoint(target.href);
    return postMultipart(target, body, boundary, redirectsLeft - 1);
  }
  const reply = await text(response);
  try {
    return { statusCode, data: JSON.parse(reply) };
  } catch {
    // Thrown before the status is looked at, so an error page from a proxy is reported by its
    // first 200 characters and not by its code.
    throw new Error(`Invalid JSON response: ${reply.slice(0, 200)}`);
  }
}

function explainRefusal(statusCode: number, error: unknown): string {
  if (statusCode === 401) return 'Corvena rejected the request.';
  if (statusCode === 429) return 'Rate limit exceeded. Please try again later.';
  // Servers send either an object with a message or a bare string. The message is tried first; `{
  // message: 'out of memory' }` gives its text, 'broken' gives itself, and anything else leaves
  // just the status code.
  const texts = [(error as { message?: unknown } | null | undefined)?.message, error];
  const found = texts.find((candidate) => typeof candidate === 'string' && candidate !== '');
  return (found as string | undefined) ?? `API error: ${statusCode}`;
}

/** The text of a recording, from the built-in engine or the remote endpoint that `baseUrl` names. */
export async function transcribeBufferWithCorvena(
  audio: Uint8Array,
  options: TranscriptionOptions,
  engine: Pick<CorvenaLocalAsrManager, 'transcribeAudioBuffer'> | undefined,
): Promise<Transcription> {
  const { baseUrl, language } = options;
  // These defaults replace undefined only. An empty model stays empty and is then left out of the
  // form.
  const { model = CORVENA_TRANSCRIPTION_MODEL, fileName = 'audio.wav', contentType = 'audio/wav' } = options;
  const answer = (text: unknown): Transcription => ({
    success: true,
    text: typeof text === 'string' ? text : '',
    source: 'corvena',
    model,
  });

  // Comes before any URL handling, since the built-in address names no server to post to.
  if (isBuiltInCorvenaEndpoint(baseUrl)) {
    if (!engine) throw new Error('Built-in Corvena engine is unavailable');
    return answer((await engine.transcribeAudioBuffer(audio)).text);
  }
  const address = new URL(resolveCorvenaTranscriptionUrl(baseUrl));
  assertSecureEndpoint(address.href, baseUrl);
  const { body, boundary } = buildMultipartBody(audio, fileName, contentType, { model, language });
  const { statusCode, data } = await postMultipart(address, body, boundary);
  const reply = data as { text?: unknown; error?: unknown } | null;
  // Anything but 200 is an error, other successful codes included. The reply may be JSON `null`,
  // hence the optional access.
  if (statusCode !== 200) throw new Error(explainRefusal(statusCode, reply?.error));
  return answer(reply?.text);
}
