// @vitest-environment happy-dom
import { cleanup, render, screen } from '@testing-library/react';
import { act } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { stubBridge } from '../../../../test/bridge.ts';
import { DictationCapsule } from './DictationCapsule.tsx';

/** This page has no WebGL. */
const log = vi.fn(async () => {});
/**
 * Of a logged entry only `meta` matters here: the error's message and how many retries came before
 * it.
 */
const retries = () => log.mock.calls.map(([entry]: unknown[]) => (entry as { meta: object }).meta);
const failure = (retry: number) => ({ message: 'WebGL2 is unavailable.', retry });

beforeEach(() => {
  vi.useFakeTimers();
  log.mockClear();
  stubBridge({ log });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('tries again twice where nothing can be drawn, and says what it does all the same', () => {
  const { rerender } = render(<DictationCapsule phase="listening" />);
  const capsule = screen.getByRole('status', { name: 'Идёт запись' });
  expect(capsule.dataset.rendererFallback).toBe('true');
  expect(capsule.querySelector('canvas')?.dataset.fallback).toBe('true');
  expect(retries()).toEqual([failure(0)]);

  // The first retry waits 750 × 1 ms: after 749 nothing new is reported, and the next millisecond
  // brings it.
  act(() => vi.advanceTimersByTime(749));
  expect(retries()).toHaveLength(1);
  act(() => vi.advanceTimersByTime(1));
  // The second retry waits 750 × 2 ms, counted from the failure before it. Each step has its own
  // `act`, at whose end the new canvas is built and fails, which sets the next timer.
  act(() => vi.advanceTimersByTime(1500));
  act(() => vi.advanceTimersByTime(60_000));
  expect(retries()).toEqual([failure(0), failure(1), failure(2)]);

  rerender(<DictationCapsule phase="transcribing" />);
  expect(screen.getByRole('status', { name: 'Распознаём речь' })).toBe(capsule);

  rerender(<DictationCapsule />);
  expect(screen.queryByRole('status')).toBeNull();
  // A new dictation on a failed canvas starts a new build, with the count back at 0.
  rerender(<DictationCapsule phase="listening" />);
  expect(retries().slice(3)).toEqual([failure(0)]);
});

it('tries nothing any more once it is gone', () => {
  // Unmounting clears the timer that the first failure has set.
  render(<DictationCapsule phase="listening" />).unmount();
  vi.advanceTimersByTime(60_000);
  expect(retries()).toEqual([failure(0)]);
});
