/*
 * Tests the polling with a clock that moves only when it is told to, so the times are exact and
 * nothing really waits. look runs the polling with a made-up verifier and returns when each look
 * began and which limit it got, next to the summary.
 */
import { expect, test } from 'vitest';
import { type PollingOptions, verifyMacOSPasteWithPolling } from './pasteVerification.ts';

/** Looks that take so long each; the last of so many finds the text. */
async function look({
  takesMs,
  succeedsAt,
  ...options
}: PollingOptions & Record<string, number | undefined>) {
  // Not 0, so that a clock reading mistaken for elapsed time would show.
  let now = 5000;
  const looks: [at: number, limit: number | undefined][] = [];
  const clock = {
    now: () => now,
    async wait(ms: number) {
      now += ms;
    },
  };
  const summary = await verifyMacOSPasteWithPolling(
    'text',
    async ({ queryTimeoutMs }) => {
      looks.push([now - 5000, queryTimeoutMs]);
      now += takesMs ?? 0;
      const inserted = looks.length === succeedsAt;
      return { inserted, retryable: !inserted, reason: inserted ? 'verified' : 'unchanged' };
    },
    options,
    clock,
  );
  return { looks, summary };
}

/**
 * The defaults: a step of 100 ms in a window of 500 ms gives five looks, as the one due at 500 is
 * already outside.
 */
const every100 = [0, 100, 200, 300, 400].map((at) => [at, 80]);

// With looks of 120 ms the fifth begins at 480 and gets the 20 ms that are left. In the last row
// the window of 10 ms is raised to the step of 50.
test.each([
  ['looks keep to their grid', { takesMs: 30 }, every100],
  ['one that finds the text is the last', { succeedsAt: 3 }, every100.slice(0, 3)],
  [
    'slow ones follow each other, the last with the time that is left',
    { takesMs: 120 },
    [0, 120, 240, 360, 480].map((at) => [at, Math.min(80, 500 - at)]),
  ],
  ['none begins after the end', { takesMs: 600 }, [[0, 80]]],
  ['there is one even in a window shorter than a step', { intervalMs: 50, timeoutMs: 10 }, [[0, 50]]],
])('%s', async (_, options, expected) => {
  const { looks, summary } = await look(options);
  expect(looks).toEqual(expected);
  const inserted = 'succeedsAt' in options;
  expect(summary).toMatchObject({
    inserted,
    retryable: false,
    reason: inserted ? 'verified' : 'unchanged',
    attempts: looks.length,
  });
});
