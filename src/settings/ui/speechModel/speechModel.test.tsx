// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { CorvenaSidecarStatus } from '../../../speech/common/corvenaSidecarStatus.ts';
import { CorvenaModelStatusCard } from './CorvenaModelStatusCard.tsx';
import { LocalModelHealthBanner } from './LocalModelHealthBanner.tsx';
import { nextLoadingProgress } from './modelPreparation.ts';

// One test swaps in fake timers; without this they would leak into the tests after it, even when
// that test fails halfway.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/**
 * An available engine in the midst of its download. The changes are spread last, so they win over
 * these defaults.
 */
const status = (changes: Partial<CorvenaSidecarStatus>): CorvenaSidecarStatus => ({
  ...{ available: true, running: false, port: null, apiBaseUrl: null },
  ...{ healthStatus: 'loading', modelStage: 'downloading', ...changes },
});

// The download fills three quarters of the bar: 99 per cent of it gives 74.25, rounded down to 74.
// Loading starts at 75 whatever `modelProgress` says, and complete files count as loading even
// while the stage is still 'checking'.
test.each<[string, CorvenaSidecarStatus | null, string, string]>([
  ['nothing is known yet', null, 'Подготавливаем модель', '0%'],
  ['all but the last byte is there', status({ modelProgress: 99 }), 'Подготавливаем модель', '74%'],
  [
    'it is being loaded',
    status({ modelStage: 'loading', modelProgress: 99 }),
    'Подготавливаем модель',
    '75%',
  ],
  [
    'its files are there',
    status({ modelStage: 'checking', modelCacheComplete: true }),
    'Подготавливаем модель',
    '75%',
  ],
  ['it is ready', status({ healthStatus: 'ok', modelStage: 'ready' }), 'Модель готова', '100%'],
  [
    'it has failed',
    status({ healthStatus: 'error', modelStage: 'error' }),
    'Модель не запустилась',
    'Повторить',
  ],
  ['there is none', status({ available: false, healthStatus: 'unavailable' }), 'Corvena недоступна', '0%'],
])('when %s, the card says %3$j and %4$j', (_case, status, title, value) => {
  render(<CorvenaModelStatusCard status={status} restart={() => {}} />);
  expect(screen.getByRole('heading').textContent).toBe(title);
  expect(screen.getByText(value)).toBeTruthy();
});

// The detail is the same in all four rows, so the first three also prove that the advice for a
// known failure goes before it.
test.each([
  ['network', 'Модель не скачалась', /VPN/],
  ['disk-full', 'Модель не скачалась', /на диске/i],
  ['no-hub', 'Модель не скачалась', /VORLEN_MODEL_HUB/],
  [null, 'Модель не запустилась', /the worker crashed/],
] as const)('a failure of the kind %j is told as %s %s', (modelFailure, title, advice) => {
  // The stage stays at 'downloading' here: a health of 'error' is enough to count as failed.
  const failed = status({ healthStatus: 'error', healthDetail: 'the worker crashed', modelFailure });
  render(<CorvenaModelStatusCard status={failed} restart={() => {}} />);
  expect(screen.getByRole('heading').textContent).toBe(title);
  expect(screen.getByText(advice)).toBeTruthy();
});

test('loading creeps on, never to its end, and begins anew the next time', () => {
  vi.useFakeTimers();
  const card = (stage: 'loading' | 'downloading') => (
    <CorvenaModelStatusCard status={status({ modelStage: stage })} restart={() => {}} />
  );
  const { rerender } = render(card('loading'));
  // One step of 600 ms: 8 per cent of the 24 that are left to 99 is 1.92, rounded up to 2, so 75
  // becomes 77.
  act(() => vi.advanceTimersByTime(600));
  expect(screen.getByText('77%')).toBeTruthy();
  // Five more steps of 2 lead to 87, and twelve of 1 to 99, which makes exactly 17.
  act(() => vi.advanceTimersByTime(600 * 17));
  expect(screen.getByText('99%')).toBeTruthy();
  // The smallest step is 1, so only the upper limit keeps 99 from becoming 100.
  expect(nextLoadingProgress(99)).toBe(99);
  // Leaving the loading phase runs the effect's cleanup, which puts the progress back to 75.
  rerender(card('downloading'));
  rerender(card('loading'));
  expect(screen.getByText('75%')).toBeTruthy();
});

test('the row of a failed model tries again, but not while that is under way', () => {
  const restart = vi.fn();
  const failed = status({ healthStatus: 'error', modelStage: 'error' });
  const { rerender } = render(<CorvenaModelStatusCard status={failed} restart={restart} />);
  // The row has the role of a button only while it can be pressed, which is also what the last
  // check relies on.
  fireEvent.keyDown(screen.getByRole('button'), { key: 'Enter' });
  expect(restart).toHaveBeenCalledOnce();
  rerender(<CorvenaModelStatusCard status={failed} restart={restart} isRestarting />);
  expect(screen.queryByRole('button')).toBeNull();
});

test('a sick engine is told of with its reason, a healthy one not at all', () => {
  const banner = (status: CorvenaSidecarStatus) => (
    <LocalModelHealthBanner status={status} restart={() => {}} isRestarting />
  );
  const { container, rerender } = render(banner(status({ healthStatus: 'ok' })));
  expect(container.textContent).toBe('');
  rerender(banner(status({ healthStatus: 'error', healthDetail: 'out of memory' })));
  expect(screen.getByRole('alert').textContent).toContain('out of memory');
  // The word stands directly in the button beside its icon, so the element found is the button
  // itself and carries the attribute.
  expect(screen.getByText('Retry').hasAttribute('disabled')).toBe(true);
});
