// @vitest-environment happy-dom
import { cleanup, render } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { AppLoadingFallback } from './AppLoadingFallback.tsx';
import {
  createApiRetryStrategy,
  createFileRetryStrategy,
  type RetryOptions,
  withRetry,
} from './withRetry.ts';

// The clock is faked too, so the waits can be measured exactly.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  cleanup();
});

it.each(['apple', 'material', 'other'])(
  'the body gets its class %s back when the last view is gone',
  (before) => {
    document.body.className = before;
    const first = render(<AppLoadingFallback />);
    const second = render(<AppLoadingFallback embedded />);
    expect(document.body.classList).toContain('apple');
    first.unmount();
    expect(document.body.classList).toContain('apple');
    // Matters for the `material` row: its class is not given back while the second view still
    // stands.
    expect(document.body.classList).not.toContain('material');
    second.unmount();
    expect(document.body.className).toBe(before);
  },
);

// Each row lists the waits between attempts; an empty list means a single attempt. They double up
// to a limit: after 9000 would come 18000, which is cut to 10000.
it.each<[name: string, failure: object, options: RetryOptions, waits: number[]]>([
  ['by default', {}, {}, [1000, 2000, 4000]],
  ['never longer than the limit', {}, { maxRetries: 2, initialDelay: 9000 }, [9000, 10_000]],
  ['not at all', {}, { maxRetries: 0 }, []],
  ['for a busy file', { code: 'EBUSY' }, createFileRetryStrategy(), [500, 1000]],
  ['for a forbidden file', { code: 'EACCES' }, createFileRetryStrategy(), []],
  ['without a network', new TypeError('failed'), createApiRetryStrategy(), [1000, 2000, 4000]],
  ['for a server in trouble', { response: {}, status: 503 }, createApiRetryStrategy(), [1000, 2000, 4000]],
  ['for a refused request', { response: { status: 404 } }, createApiRetryStrategy(), []],
])('retries %s', async (_, failure, options, waits) => {
  const times: number[] = [];
  const operation = async () => {
    times.push(Date.now());
    // The same object is thrown each time, so `toBe` shows that it comes out unwrapped.
    throw failure;
  };
  // Attached before the timers run, so that the rejection has a handler when it comes.
  const result = expect(withRetry(operation, options)).rejects.toBe(failure);
  await vi.runAllTimersAsync();
  await result;
  // Starts at 0, 1000, 3000 and 7000 give waits of 1000, 2000 and 4000; after the slice,
  // `times[index]` is the start before.
  expect(times.slice(1).map((time, index) => time - (times[index] ?? 0))).toEqual(waits);
});
