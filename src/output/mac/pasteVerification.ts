/*
 * Asks a verifier about a pasted text on a schedule and sums up what it said. Intervals and limits
 * are first brought into a usable range; then each look passes through verifyMacOSPaste, which
 * turns a thrown error into a failed answer, and is recorded with its times. The result is the
 * answer that found the text, or else the reason of the last look, together with the figures of
 * the whole run.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../../base/debugLogger.ts';
import type {
  PasteVerification,
  PasteVerificationAttempt,
  PasteVerificationSummary,
} from '../common/outputChannels.ts';

const MACOS_PASTE_VERIFICATION_INTERVAL_MS = 100;
const MACOS_PASTE_VERIFICATION_TIMEOUT_MS = 500;
const MACOS_PASTE_VERIFICATION_QUERY_TIMEOUT_MS = 80;

/** How a field is read after a paste. */
export interface VerificationOptions {
  /** Default 3. */
  attempts?: number;
  /** Between two attempts; default 250. */
  delayMs?: number;
  queryTimeoutMs?: number;
}

/** Looks whether the text stands where it was pasted. */
export type PasteVerifier = (question: { text: string } & VerificationOptions) => Promise<PasteVerification>;

export interface PollingOptions {
  intervalMs?: number;
  timeoutMs?: number;
  queryTimeoutMs?: number;
}

const realClock = {
  now: () => performance.now(),
  wait: (ms: number): Promise<unknown> => pause(ms),
};

/**
 * Looks again and again until the text has arrived or the time is over. The looks keep to a fixed grid, however long
 * each takes, and none lasts longer than the whole.
 */
export async function verifyMacOSPasteWithPolling(
  text: string,
  verifyPaste: PasteVerifier,
  options: PollingOptions = {},
  clock = realClock,
): Promise<PasteVerificationSummary> {
  // With 0 the loop's due time would never grow.
  const interval = Math.max(1, options.intervalMs ?? MACOS_PASTE_VERIFICATION_INTERVAL_MS);
  // The window is at least one interval long: an interval of 50 and a timeout of 10 give 50.
  const timeout = Math.max(interval, options.timeoutMs ?? MACOS_PASTE_VERIFICATION_TIMEOUT_MS);
  const queryLimit = Math.max(1, options.queryTimeoutMs ?? MACOS_PASTE_VERIFICATION_QUERY_TIMEOUT_MS);
  const start = clock.now();
  const elapsed = () => Math.round(clock.now() - start);
  const attempts: PasteVerificationAttempt[] = [];
  // Spread last into the results, so its count of looks and its retryable: false replace those of
  // a single answer. Called only on returning, when the elapsed time is final.
  const summarize = () => ({
    retryable: false,
    attempts: attempts.length,
    verificationAttempts: attempts,
    verificationElapsedMs: elapsed(),
    verificationIntervalMs: interval,
    verificationTimeoutMs: timeout,
  });

  // After a slow look, due lags behind the clock and the next one follows without a wait: looks of
  // 120 ms begin at 0, 120, 240, 360 and 480.
  for (let due = 0; due < timeout; due += interval) {
    if (elapsed() < due) await clock.wait(start + due - clock.now());
    const began = elapsed();
    // A slow look can outlast the window although due is still inside it.
    if (began >= timeout) break;
    const queryTimeoutMs = Math.min(queryLimit, timeout - began);
    // One question is one reading; the repeating belongs to this loop.
    const answer = await verifyMacOSPaste(text, verifyPaste, { attempts: 1, delayMs: 0, queryTimeoutMs });
    const times = { elapsedMs: elapsed(), durationMs: elapsed() - began, queryTimeoutMs };
    attempts.push({ ...answer, attempt: attempts.length + 1, ...times });
    // Any other answer goes on to the next look, even one that says it is not retryable.
    if (answer.inserted) return { ...answer, ...summarize() };
  }
  const last = attempts.at(-1);
  return {
    inserted: false,
    reason: last?.reason ?? 'verification-timeout',
    lastReason: last?.reason ?? null,
    length: last?.length ?? 0,
    ...summarize(),
  };
}

async function verifyMacOSPaste(
  text: string,
  verifyPaste: PasteVerifier,
  options: VerificationOptions,
): Promise<PasteVerification> {
  try {
    // The await is needed: without it a rejected promise would pass by this catch.
    return await verifyPaste({ text, ...options });
  } catch (error) {
    debugLogger.warn('The paste could not be verified', { error }, 'clipboard');
    return { inserted: false, retryable: false, reason: 'verification-error' };
  }
}
