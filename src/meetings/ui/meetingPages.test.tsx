// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubBridge } from '../../../test/bridge.ts';
import MeetingNotificationWindow from './MeetingNotificationWindow.tsx';
import { copyPreviewText, followPreview, usePreview } from './preview.ts';

beforeEach(() => void vi.useFakeTimers());
// The page is unmounted first, while the stubbed bridge and the fake clock are still in place.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

/**
 * The async variant lets promises settle between timers, and act has React apply what they
 * changed.
 */
const wait = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
/**
 * The empty title and body make the card fall back to its own words, which the heading is checked
 * for.
 */
const prompt = { detectionId: 'audio:sustained-audio', title: '', body: '' };

test.each([
  ['asked for', prompt],
  ['sent', null],
])('a card whose data is %s comes once, and gives one answer', async (_, pulled) => {
  const { calls, listeners } = stubBridge({ getMeetingNotificationData: async () => pulled });
  render(<MeetingNotificationWindow />);
  await wait(10);
  // In the first case the reply has already been taken, so 'Late' must not be seen. In the second
  // the reply was null, and this event is the first to bring data.
  listeners.onMeetingNotificationData?.(pulled ? { ...prompt, title: 'Late' } : prompt);
  await wait(1000);
  expect(calls).toEqual([['meetingNotificationReady']]);
  expect(screen.getByRole('heading').textContent).toBe('Meeting Detected');

  calls.length = 0;
  fireEvent.click(screen.getByText('Start Recording'));
  fireEvent.click(screen.getByText('Start Recording'));
  // All three clicks come before the 200 ms are over; the first decides, so 'dismiss' is never
  // sent.
  fireEvent.click(screen.getByLabelText('Dismiss'));
  await wait(1000);
  expect(calls).toEqual([['meetingNotificationRespond', prompt.detectionId, 'start']]);
});

type Say = [event: string, payload?: unknown];
const text = (said: string): Say => ['onPreviewText', said];
const append = (said: string): Say => ['onPreviewAppend', said];
const hold = (showCleanup: boolean): Say => ['onPreviewHold', { showCleanup }];
const result = (said: string): Say => ['onPreviewResult', { text: said }];

// Each row gives the events, the phase and text right after them, and whether the page asks to be
// hidden within four seconds. A blank text to finish with asks at once and leaves the phase alone,
// so the sixth row stays 'listening'. In the eighth, the hold stops the timer of the finished
// text, so nothing is asked.
test.each<[Say[], phase: string, shown: string, hides: boolean]>([
  [[text(' ')], 'listening', '', false],
  [[text(''), append(' one '), append(' '), append('two')], 'live', 'one two', false],
  [[text('one'), hold(true), append('two')], 'cleanup', 'one two', false],
  [[text('one'), hold(true), result(' One. ')], 'final', 'One.', true],
  [[text('one'), hold(false)], 'final', 'one', true],
  [[text(''), hold(false)], 'listening', '', true],
  [[text('one'), result(' ')], 'live', 'one', true],
  [[result('One.'), append('late'), hold(true)], 'final', 'One.', false],
  [[result('One.'), text('two')], 'live', 'two', false],
  [[result('One.'), ['onPreviewHide']], 'hidden', '', false],
])('%j is shown as %s %j; it asks to be hidden: %s', async (said, phase, shown, hides) => {
  const { calls, listeners } = stubBridge();
  const stop = followPreview();
  // The store outlives a case. That does no harm, as each row begins with an event that sets both
  // phase and text.
  for (const [event, payload] of said) listeners[event]?.(payload);
  expect(usePreview.getState()).toMatchObject({ phase, text: shown });
  await wait(4000);
  // The first call is the report that the page is ready, made by followPreview itself.
  expect(calls.slice(1)).toEqual(hides ? [['hideDictationPreview']] : []);
  stop();
});

// Copying at 3000 ms starts the four seconds anew, so hiding is due at 7000 instead of 4000. The
// mark of the copy goes at 4400. At 6900 nothing has been asked yet, and the last 100 ms bring the
// request.
test('a finished text that somebody copies stays as long as a new one', async () => {
  const { calls, listeners } = stubBridge();
  const stop = followPreview();
  listeners.onPreviewResult?.({ text: 'One.' });
  await wait(3000);
  await copyPreviewText();
  expect(usePreview.getState().isCopied).toBe(true);
  await wait(3900);
  expect(usePreview.getState().isCopied).toBe(false);
  expect(calls.slice(1)).toEqual([['writeClipboard', 'One.']]);
  await wait(100);
  expect(calls.at(-1)).toEqual(['hideDictationPreview']);
  stop();
});
