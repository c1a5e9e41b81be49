import { isSecureEndpoint } from '../../base/common/hostPolicy.ts';

export const CORVENA_TRANSCRIPTION_MODEL = 'corvena-v3-e2e-rnnt';

/** The address that means the engine inside this application. */
export const BUILT_IN_CORVENA_API_BASE = 'vorlen-local://corvena/v1';

/** Earlier versions stored the address of the engine's own HTTP port. */
const LEGACY_BUILT_IN = /^http:\/\/127\.0\.0\.1:(876[5-9]|877[0-5])\/v1(\/audio\/transcriptions)?$/i;
const TRANSCRIPTION_PATH = /\/audio\/(transcriptions|translations)$/i;

const withoutTrailingSlashes = (address: unknown) =>
  String(address ?? '')
    .trim()
    .replace(/\/+$/, '');

export function isBuiltInCorvenaEndpoint(value: unknown): boolean {
  const address = withoutTrailingSlashes(value);
  return (
    address === BUILT_IN_CORVENA_API_BASE ||
    address === `${BUILT_IN_CORVENA_API_BASE}/audio/transcriptions` ||
    LEGACY_BUILT_IN.test(address)
  );
}

/** Where to post a recording, given the base address that the user configured or the full one. */
export function resolveCorvenaTranscriptionUrl(baseUrl: unknown): string {
  const address = withoutTrailingSlashes(baseUrl);
  if (!address) throw new Error('Corvena transcription endpoint is not configured');
  return TRANSCRIPTION_PATH.test(address) ? address : `${address}/audio/transcriptions`;
}

/** Recordings are private: neither a configured address nor a redirect may take them over an open line. */
export function assertSecureEndpoint(address: string, configured: unknown = address): void {
  if (!isSecureEndpoint(address)) throw new Error(`Insecure Corvena transcription endpoint: ${configured}`);
}
