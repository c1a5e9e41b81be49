import type { TFunction } from 'i18next';

type Reason =
  'extractionFailed' | 'tlsError' | 'timeout' | 'notFound' | 'corrupted' | 'rateLimited' | 'server';

/** The first row that knows the words or the code of a failure explains it. */
const reasons: [words: RegExp, reason: Reason | 'itself', code?: string][] = [
  [/installation failed/, 'extractionFailed', 'EXTRACTION_FAILED'],
  [/certificate|issuer/, 'tlsError', 'TLS_ERROR'],
  [/timeout|stalled/, 'timeout', 'ETIMEDOUT'],
  [/ENOTFOUND/, 'notFound', 'ENOTFOUND'],
  [/disk space/, 'itself'], // it says how much is missing
  [/corrupted|incomplete|too small/, 'corrupted'],
  [/HTTP 429|rate limit/, 'rateLimited'],
  [/HTTP [45]/, 'server'],
];

export function getDownloadErrorMessage(t: TFunction, error: string, code?: string): string {
  const [, reason = 'generic'] =
    reasons.find(([words, , known]) => (known && known === code) || words.test(error)) ?? [];
  return reason === 'itself' ? error : t(`hooks.modelDownload.errors.${reason}`, { error });
}

/** The person wanted it so, and needs no word about it. */
export const wasCancelled = (error: string, code?: string): boolean =>
  code === 'DOWNLOAD_CANCELLED' || /(cancelled|interrupted) by user|DOWNLOAD_CANCELLED/.test(error);
