import type { ParseKeys } from 'i18next';
import { logger } from '../../base/ui/logger.ts';
import { DEFAULT_API_BASE, type SettingValues } from '../../settings/common/settings.ts';
import {
  assertSecureEndpoint,
  BUILT_IN_CORVENA_API_BASE,
  CORVENA_TRANSCRIPTION_MODEL,
  isBuiltInCorvenaEndpoint,
  resolveCorvenaTranscriptionUrl,
} from '../../speech/common/corvenaEndpoints.ts';
import { WAV_BYTES_PER_MS } from './wavWriter.ts';

const FILE_NAME = 'audio.wav';
const CONTENT_TYPE = 'audio/wav';

/** Twice as long as was spoken and half a minute more, for a slow server on a slow line. */
const getLongestWaitMs = (wav: Uint8Array) => 30_000 + 2 * Math.round(wav.length / WAV_BYTES_PER_MS);

export type TranscriptionSettings = Pick<
  SettingValues,
  'corvenaBaseUrl' | 'remoteTranscriptionUrl' | 'preferredLanguage'
>;

export class TranscriptionError extends Error {
  code?: 'INVALID_KEY' | 'LIMIT_REACHED' | 'SERVER_ERROR';
  /** The translation to show in place of the message. */
  messageKey?: ParseKeys;
}

type Addresses = Pick<TranscriptionSettings, 'corvenaBaseUrl' | 'remoteTranscriptionUrl'>;

/** Until somebody chooses, as before the engine has first told its address, no recording leaves the machine. */
const getBaseAddress = ({ corvenaBaseUrl, remoteTranscriptionUrl }: Addresses): string =>
  remoteTranscriptionUrl.trim() ||
  (corvenaBaseUrl === DEFAULT_API_BASE ? BUILT_IN_CORVENA_API_BASE : corvenaBaseUrl);

export const usesBuiltInEngine = (settings: Addresses): boolean =>
  isBuiltInCorvenaEndpoint(getBaseAddress(settings));

/** Where recordings go: to an address, or to the engine inside this application. */
export function getTranscriptionEndpoint(settings: Addresses): string {
  const endpoint = resolveCorvenaTranscriptionUrl(getBaseAddress(settings));
  if (!isBuiltInCorvenaEndpoint(endpoint)) assertSecureEndpoint(endpoint);
  return endpoint;
}

/** The part of a language tag before the region. */
export const getBaseLanguageCode = (language: string): string | undefined =>
  language === 'auto' ? undefined : language.split('-', 1)[0] || undefined;

/** What the configured engine makes of a recording: its own text, which may be empty. */
export async function transcribe(
  wav: Uint8Array<ArrayBuffer>,
  settings: TranscriptionSettings,
): Promise<string> {
  const endpoint = getTranscriptionEndpoint(settings);
  const language = getBaseLanguageCode(settings.preferredLanguage);
  const request = { host: new URL(endpoint).host, language, size: wav.length };
  void logger.debug('Transcription request starting', request, 'transcription');
  return isBuiltInCorvenaEndpoint(endpoint)
    ? await askBuiltInEngine(wav, language)
    : await askEndpoint(endpoint, wav, language);
}

async function askBuiltInEngine(audio: Uint8Array, language: string | undefined): Promise<string> {
  const reply = await globalThis.bridge.transcribeLocalCorvena({
    audio,
    model: CORVENA_TRANSCRIPTION_MODEL,
    language,
    fileName: FILE_NAME,
    contentType: CONTENT_TYPE,
  });
  if (reply.success) return reply.text;
  const error = new TranscriptionError(reply.error || 'Local Corvena transcription failed');
  if (/not ready \((starting|loading)/.test(error.message))
    error.messageKey = 'controlPanel.engine.preparing';
  throw error;
}

async function askEndpoint(
  endpoint: string,
  wav: Uint8Array<ArrayBuffer>,
  language: string | undefined,
): Promise<string> {
  const body = new FormData();
  body.append('file', new Blob([wav], { type: CONTENT_TYPE }), FILE_NAME);
  body.append('model', CORVENA_TRANSCRIPTION_MODEL);
  if (language) body.append('language', language);

  const signal = AbortSignal.timeout(getLongestWaitMs(wav));
  // A page isn't told where a redirect leads; it could be over an open line.
  const response = await fetch(endpoint, { method: 'POST', body, signal, redirect: 'error' });
  const reply = await response.text();
  if (!response.ok) throw refusal(response.status, reply);
  return readText(reply);
}

function refusal(status: number, reply: string): TranscriptionError {
  const error = new TranscriptionError(`API Error: ${status} ${reply}`);
  if (status === 401) error.code = 'INVALID_KEY';
  if (status >= 500) error.code = 'SERVER_ERROR';
  if (status === 429) {
    error.code = 'LIMIT_REACHED';
    error.messageKey = 'hooks.audioRecording.errorDescriptions.dailyLimitReached';
  }
  return error;
}

function readText(reply: string): string {
  let parsed: { text?: unknown } | null;
  try {
    parsed = JSON.parse(reply);
  } catch (error) {
    throw new TranscriptionError(`Failed to parse API response: ${(error as Error).message}`);
  }
  const text = parsed?.text ?? '';
  if (parsed === null || typeof text !== 'string') {
    throw new TranscriptionError('Failed to parse API response: no text in it');
  }
  return text;
}
