import { DEFAULT_API_BASE } from '../../settings/common/settings.ts';

/** What people copy out of an interface's description, in the order in which it is taken off. */
const endpoints = [
  'chat/completions',
  'responses',
  'models',
  'audio/transcriptions',
  'audio/translations',
].map((path) => new RegExp(`(/v1)/${path}$|/+${path}$`, 'i'));

/** The base of an interface, also where the address of one of its endpoints was given. */
export const normalizeBaseUrl = (value: string | null | undefined): string =>
  endpoints
    .reduce((address, end) => address.replace(end, (_, v1) => (v1 ? '/v1' : '')), (value ?? '').trim())
    .replace(/\/+$/, '');

export function buildApiUrl(base: string | null | undefined, path: string): string {
  const address = normalizeBaseUrl(base) || DEFAULT_API_BASE;
  return path === '' || path.startsWith('/') ? address + path : `${address}/${path}`;
}

export function ensureV1Suffix(base: string): string {
  const address = normalizeBaseUrl(base) || base;
  return address === '' || address.endsWith('/v1') ? address : `${address}/v1`;
}

/** Where the providers' interfaces are, while nobody has chosen another address. */
export const API_ENDPOINTS = {
  OPENAI_BASE: DEFAULT_API_BASE,
  OPENAI: buildApiUrl(DEFAULT_API_BASE, 'responses'),
  OPENAI_MODELS: buildApiUrl(DEFAULT_API_BASE, 'models'),
  ANTHROPIC: 'https://api.anthropic.com/v1/messages',
  GEMINI: 'https://generativelanguage.googleapis.com/v1beta',
  GROQ_BASE: 'https://api.groq.com/openai/v1',
  MISTRAL_BASE: 'https://api.mistral.ai/v1',
  TRANSCRIPTION_BASE: DEFAULT_API_BASE,
  TRANSCRIPTION: buildApiUrl(DEFAULT_API_BASE, 'audio/transcriptions'),
} as const;

export const API_VERSIONS = { ANTHROPIC: '2023-06-01', GEMINI: 'v1beta' } as const;
