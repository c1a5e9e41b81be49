// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubBridge } from '../../../../test/bridge.ts';
import { i18n } from '../../../settings/ui/i18n.ts';
import { getDownloadErrorMessage } from './downloadErrors.ts';
import { useModelDownload } from './useModelDownload.ts';

/**
 * Titles of the toasts shown in the current test. The mock factory is hoisted above this line,
 * which works because the array is touched only when a toast is shown, not when the factory runs.
 */
const toasts: string[] = [];
vi.mock('../../../settings/ui/useToast.ts', () => ({
  useToast: () => ({ toast: ({ title }: { title: string }) => toasts.push(title) }),
}));

beforeEach(async () => {
  // Emptied in place, since the mock holds on to this one array.
  toasts.length = 0;
  await i18n.changeLanguage('en');
});
afterEach(() => {
  cleanup();
  // Only the first test fakes the clock. Resetting it here also covers the case where that test
  // stops at a failed expectation.
  vi.useRealTimers();
});

/** A view with the hook, and a main process that answers each download when it is told to. */
function open(answers: Record<string, unknown> = {}) {
  // One entry for each call of modelDownload, in order of the calls: index 0 is the first download
  // that a test starts.
  const downloads: PromiseWithResolvers<unknown>[] = [];
  const modelDownload = () => {
    const download = Promise.withResolvers<unknown>();
    downloads.push(download);
    return download.promise;
  };
  const { listeners } = stubBridge({ modelDownload, modelCancelDownload: { success: true }, ...answers });
  const onDownloadComplete = vi.fn();
  const { result } = renderHook(() => useModelDownload({ onDownloadComplete }));
  // Plays a progress event into the listener that the hook registered. With a total of 100,
  // percentage and bytes are the same number.
  const hear = (modelId: string, progress: number) =>
    act(() =>
      (listeners.onModelDownloadProgress as (event: object, payload: object) => void)(
        {},
        { modelId, progress, downloadedSize: progress, totalSize: 100 },
      ),
    );
  return {
    hook: () => result.current,
    // The promise of downloadModel is dropped on purpose. It settles only after the download is
    // answered, so awaiting it here would hang the test.
    start: (modelId: string, onSelect?: () => void) =>
      act(async () => void result.current.downloadModel(modelId, onSelect)),
    answer: (index: number, answer: unknown) => act(async () => downloads[index]?.resolve(answer)),
    fail: (index: number, error: Error) => act(async () => downloads[index]?.reject(error)),
    hear,
    onDownloadComplete,
  };
}

const cancelled = { success: false, error: 'Download cancelled by user', code: 'DOWNLOAD_CANCELLED' };

test('a download is followed to its end, at a rate that a screen can show', async () => {
  vi.useFakeTimers();
  const { hook, start, answer, hear, onDownloadComplete } = open();
  const onSelect = vi.fn();
  await start('small', onSelect);
  expect(hook()).toMatchObject({ isDownloading: true, downloadingModel: 'small' });
  const percentage = () => hook().downloadProgress.percentage;
  // A new download has shownAt 0, so its first report passes at once.
  hear('small', 10);
  expect(percentage()).toBe(10);
  // The faked clock has not moved: 0 ms since the last report is less than 100, so 11 is dropped.
  hear('small', 11);
  expect(percentage()).toBe(10);
  vi.advanceTimersByTime(100);
  // A report for another model is turned away before shownAt is touched. Otherwise the 12 that
  // follows would come 0 ms later and be dropped.
  hear('other', 90);
  hear('small', 12);
  expect(percentage()).toBe(12);
  // No time has passed since 12, but 100 is exempt from the limit.
  hear('small', 100);
  expect(percentage()).toBe(100);
  await answer(0, { success: true, path: '/small' });
  expect(hook()).toMatchObject({ isDownloading: false, downloadProgress: { percentage: 0 } });
  expect(onSelect).toHaveBeenCalledExactlyOnceWith('small');
  expect(onDownloadComplete).toHaveBeenCalledOnce();
});

test('the late answer of a cancelled download leaves the next one alone', async () => {
  const { hook, start, answer, hear, onDownloadComplete } = open();
  await start('small');
  await act(() => hook().cancelDownload());
  expect(hook().isDownloading).toBe(false);
  await start('large');
  // By now "large" is the current download, so the end of "small" must not reset the state.
  await answer(0, cancelled);
  hear('large', 40);
  expect(hook()).toMatchObject({ downloadingModel: 'large', downloadProgress: { percentage: 40 } });
  await act(() => hook().cancelDownload());
  await answer(1, cancelled);
  expect(hook()).toMatchObject({ isDownloading: false, downloadError: null, alertDialog: { open: false } });
  expect(toasts).toEqual(['Download Cancelled', 'Download Cancelled']);
  // Two downloads with two refreshes each: one when the cancelling is done, one when the late
  // answer arrives.
  expect(onDownloadComplete).toHaveBeenCalledTimes(4);
});

test('a second download waits for the person to decide', async () => {
  const { hook, start } = open();
  await start('small');
  await start('large');
  expect(hook().downloadingModel).toBe('small');
  expect(toasts).toEqual(['Download in Progress']);
});

test('a failure is told once, and stays until the next attempt', async () => {
  const { hook, start, answer, fail } = open();
  const description = 'Download timed out. Check your internet connection and try again.';
  await start('small');
  // The code is the same as in the ENOTFOUND row below, yet the text differs: here the message
  // decides.
  await answer(0, { success: false, error: 'Network error: download stalled', code: 'NETWORK_ERROR' });
  expect(hook()).toMatchObject({
    isDownloading: false,
    downloadError: description,
    alertDialog: { open: true, title: 'Download Failed', description },
  });
  await start('small');
  expect(hook().downloadError).toBeNull();
  // Index 1, because the second attempt made a second call. A rejection carries no code, only its
  // message.
  await fail(1, new Error('gone'));
  expect(hook()).toMatchObject({ isDownloading: false, downloadError: 'Download failed: gone' });
});

test.each([
  ['Not enough disk space. Need ~9MB, only 1MB available.', undefined, 'Need ~9MB'],
  ['x', 'TLS_ERROR', 'Certificate error'],
  ['getaddrinfo ENOTFOUND hub', 'NETWORK_ERROR', 'Could not reach'],
  ['Downloaded file appears to be corrupted or incomplete', undefined, 'incomplete or corrupted'],
  ['HTTP 429', undefined, 'rate limiting'],
  ['HTTP 503', undefined, 'Server error (HTTP 503)'],
  ['Download failed with status 404', undefined, 'Download failed: Download failed with status 404'],
])('"%s" (%s) reads "%s"', (error, code, text) => {
  expect(getDownloadErrorMessage(i18n.t, error, code)).toContain(text);
});
