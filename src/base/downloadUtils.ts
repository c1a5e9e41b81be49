import { copyFile, open, readdir, rename, rm, stat, statfs } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { debugLogger } from './debugLogger.ts';
import { httpGet } from './httpGet.ts';
import { webFetch } from './webClient.ts';

const USER_AGENT = 'Vorlen/1.0';
const PROGRESS_THROTTLE_MS = 100;
const DEFAULT_MAX_RETRIES = 3;
const MAX_BACKOFF_MS = 30_000;
export const STALL_TIMEOUT_MS = 30_000;
const STALE_TMP_AGE_MS = 24 * 60 * 60 * 1000;

/** After these the line may be better next time. No HTTP status is among them. */
const RETRYABLE_CODES = new Set([
  'ECONNRESET',
  'ETIMEDOUT',
  'EPIPE',
  'EAI_AGAIN',
  'ECONNREFUSED',
  'ENOTFOUND',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'ERR_STREAM_PREMATURE_CLOSE',
  'ERR_DOWNLOAD_INCOMPLETE',
]);

const TLS_ERROR_CODES = new Set([
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'SELF_SIGNED_CERT_IN_CHAIN',
  'CERT_HAS_EXPIRED',
  'ERR_TLS_CERT_ALTNAME_INVALID',
  'CERT_UNTRUSTED',
]);

/** The page of a hotel's network, say, in place of the file. */
const WEB_PAGE = 'ERR_WEB_PAGE';

/** What a failed download carries beside its message. */
export interface DownloadError extends Error {
  code?: string;
  isAbort?: true;
  isHttpError?: true;
  statusCode?: number;
  isTlsError?: true;
}

export interface DownloadOptions {
  /** Called at most every 100 ms, and at the end. The total is 0 while nobody knows it. */
  onProgress?: (downloadedBytes: number, totalBytes: number) => void;
  maxRetries?: number;
  signal?: AbortSignal;
  /** Counts where the server names no length. */
  expectedSize?: number;
}

type Marks = Pick<DownloadError, 'code' | 'isAbort' | 'isHttpError' | 'statusCode' | 'isTlsError'>;
const failure = (message: string, marks: Marks): DownloadError => Object.assign(new Error(message), marks);
const httpFailure = (message: string, statusCode = 0) => failure(message, { isHttpError: true, statusCode });

/** One signal may serve several downloads in turn. */
export function createDownloadSignal(): { signal: AbortSignal; abort: () => void } {
  const controller = new AbortController();
  return { signal: controller.signal, abort: () => controller.abort() };
}

/**
 * Fetches a file over a line that may stall and break. The destination exists only once the download is
 * complete; until then the data lies in `<destination>.tmp`, where the next attempt goes on, or the next call.
 */
export async function downloadFile(
  url: string,
  destPath: string,
  options: DownloadOptions = {},
): Promise<string> {
  const { maxRetries = DEFAULT_MAX_RETRIES, signal } = options;
  const temporary = `${destPath}.tmp`;
  let startOffset = await sizeOf(temporary);
  debugLogger.info('Download starting', { url, destPath });
  if (startOffset) debugLogger.info('Resuming download', { startOffset });

  for (let attempt = 0; ; attempt++) {
    if (signal?.aborted) throw failure('Download cancelled', { isAbort: true });
    if (attempt > 0) {
      const delay = Math.min(1000 * 2 ** (attempt - 1), MAX_BACKOFF_MS);
      await new Promise((resolve) => {
        setTimeout(resolve, delay);
        signal?.addEventListener('abort', resolve, { once: true });
      });
      startOffset = await sizeOf(temporary);
      debugLogger.info('Retrying download', { attempt, delay, startOffset });
    }
    try {
      await downloadAttempt(url, temporary, startOffset, options);
      await moveFile(temporary, destPath);
      debugLogger.info('Download complete', { destPath });
      return destPath;
    } catch (reason) {
      const error = explain(reason as DownloadError, signal);
      const details = { error: error.message, code: error.code };
      if (error.isAbort || attempt >= maxRetries || !RETRYABLE_CODES.has(error.code ?? '')) {
        if (!error.isAbort) debugLogger.error('Download failed', { url, ...details });
        // The next download of the same file may go on with what has arrived.
        if (!isNetworkFailure(error)) await rm(temporary, { force: true });
        throw error;
      }
      debugLogger.warn('Download attempt failed', { attempt: attempt + 1, ...details });
    }
  }
}

async function downloadAttempt(
  url: string,
  temporary: string,
  startOffset: number,
  options: DownloadOptions,
): Promise<void> {
  const { signal, expectedSize = 0, onProgress } = options;
  signal?.throwIfAborted();
  const response = await httpGet(
    url,
    { 'user-agent': USER_AGENT, ...(startOffset && { range: `bytes=${startOffset}-` }) },
    signal,
  );
  const body = readAnswer(response, startOffset);
  if (!body) {
    response.destroy();
    // The server sends another part than we asked for: only the whole file will do.
    if (response.statusCode === 206 && startOffset) return downloadAttempt(url, temporary, 0, options);
    throw httpFailure(`HTTP ${response.statusCode}`, response.statusCode);
  }

  if (response.headers['content-type']?.startsWith('text/html')) {
    response.destroy();
    throw failure('The network answers with a web page of its own: it may want you to log in', {
      code: WEB_PAGE,
    });
  }

  const total = body.total || expectedSize;
  let received = body.offset;
  let reportedAt = Number.NEGATIVE_INFINITY;
  const stall = setTimeout(() => {
    response.destroy(failure('Download stalled — no data received for 30s', { code: 'ETIMEDOUT' }));
  }, STALL_TIMEOUT_MS);

  const file = await open(temporary, body.offset ? 'a' : 'w');
  try {
    for await (const chunk of response) {
      stall.refresh();
      await file.appendFile(chunk);
      received += chunk.length;
      const now = performance.now();
      if (now - reportedAt >= PROGRESS_THROTTLE_MS || (total && received >= total)) {
        reportedAt = now;
        onProgress?.(received, total);
      }
    }
    await file.sync(); // or a power cut after the renaming leaves an empty file that counts as complete
  } finally {
    clearTimeout(stall);
    await file.close();
  }
  if (received < total) {
    throw failure(`Download incomplete: received ${received} of ${total} bytes`, {
      code: 'ERR_DOWNLOAD_INCOMPLETE',
    });
  }
}

/** Where the answer's body belongs in the file and how long the file will be, or nothing if it is of no use. */
function readAnswer(response: IncomingMessage, asked: number): { offset: number; total: number } | undefined {
  const length = Number(response.headers['content-length']) || 0;
  if (response.statusCode === 200) return { offset: 0, total: length };
  if (response.statusCode !== 206) return undefined;
  const range = response.headersDistinct['content-range']?.[0];
  if (range !== undefined && Number(/^bytes (\d+)-/.exec(range)?.[1]) !== asked) return undefined;
  return { offset: asked, total: Number(/\/(\d+)$/.exec(range ?? '')?.[1]) || asked + length };
}

/** Whether a download failed on its way, and may succeed at another time or over another line. */
export const isNetworkFailure = ({ code = '', statusCode = 0, isTlsError }: DownloadError): boolean =>
  RETRYABLE_CODES.has(code) || code === WEB_PAGE || statusCode >= 500 || isTlsError === true;

function explain(error: DownloadError, signal?: AbortSignal): DownloadError {
  if (signal?.aborted) return failure('Download cancelled', { isAbort: true });
  const isTlsError =
    TLS_ERROR_CODES.has(error.code ?? '') || error.message.includes('unable to get local issuer certificate');
  return isTlsError
    ? failure(`Certificate error: ${error.message}`, { code: 'TLS_ERROR', isTlsError })
    : error;
}

async function sizeOf(path: string): Promise<number> {
  return (await stat(path).catch(() => undefined))?.size ?? 0;
}

async function moveFile(from: string, to: string): Promise<void> {
  try {
    await rename(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    await copyFile(from, to);
    await rm(from).catch(() => {});
  }
}

export async function fetchJson(
  url: string,
  options: { headers?: Record<string, string> } = {},
): Promise<unknown> {
  const headers = new Headers(options.headers);
  if (!headers.has('user-agent')) headers.set('user-agent', USER_AGENT);
  const response = await webFetch(url, { headers });
  if (!response.ok) {
    await response.body?.cancel();
    throw httpFailure(`HTTP ${response.status} fetching ${url}`, response.status);
  }
  return response.json();
}

const megabytes = (bytes: number) => `${Math.round(bytes / 1_000_000)}MB`;

/** Deletes a file that is too small to be what was downloaded, and fails; else gives its size. */
export async function validateFileSize(
  path: string,
  expectedBytes: number,
  tolerancePercent = 10,
): Promise<number> {
  const { size } = await stat(path);
  const least = expectedBytes * (1 - tolerancePercent / 100);
  if (size >= least) return size;
  await rm(path, { force: true });
  throw failure(
    `Download appears corrupted: file is ${megabytes(size)}, expected at least ${megabytes(least)}`,
    {
      code: 'ERR_FILE_TOO_SMALL',
    },
  );
}

/** Removes what broken downloads and extractions left behind more than a day ago. Never fails. */
export async function cleanupStaleDownloads(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    if (!name.endsWith('.tmp') && !name.startsWith('temp-extract-')) continue;
    const path = join(folder, name);
    try {
      if (Date.now() - (await stat(path)).mtimeMs <= STALE_TMP_AGE_MS) continue;
      await rm(path, { recursive: true });
      debugLogger.info('Cleaned up stale download artifact', { path });
    } catch {
      // Somebody else's, or gone.
    }
  }
}

/** A folder that doesn't exist yet, or a file system that doesn't tell, counts as unlimited. */
export async function checkDiskSpace(
  folder: string,
  requiredBytes: number,
): Promise<{ ok: boolean; availableBytes: number }> {
  const volume = await statfs(folder).catch(() => undefined);
  const availableBytes = volume ? volume.bavail * volume.bsize : Number.POSITIVE_INFINITY;
  return { ok: availableBytes >= requiredBytes, availableBytes };
}

/** What people read when `checkDiskSpace` found too little. */
export const describeLackOfSpace = (requiredBytes: number, availableBytes: number): string =>
  `Not enough disk space. Need ~${megabytes(requiredBytes)}, only ${megabytes(availableBytes)} available.`;
