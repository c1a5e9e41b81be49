/*
 * Tests the meeting card and the transcription preview against a fake shell with fake timers, so
 * delays of many seconds pass at once. Each test opens a window, plays the part of its page by
 * calling the request handlers itself, and then checks which windows are left and what was sent to
 * them. The helpers read the shell and windows that are made anew before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeShell, type FakeShell, type FakeWindow } from '../shell/fake.ts';
import { FakePage } from '../shell/fakeWindows.ts';
import { WindowManager } from '../windows/windowManager.ts';
import type { MeetingPrompt } from './common/meetingNotificationChannels.ts';
import { MeetingNotification } from './meetingNotification.ts';
import { TranscriptionPreview } from './transcriptionPreview.ts';

let shell: FakeShell;
let windows: WindowManager;
beforeEach(() => {
  vi.useFakeTimers();
  shell = createFakeShell();
  windows = new WindowManager(shell, 'linux', {});
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * The async form also lets pending promises settle, so `wait(0)` is enough for a fake page to
 * finish loading.
 */
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);
/**
 * The newest window; it is looked up on each call because a new card brings a new window.
 */
const last = () => shell.windows.all().at(-1) as FakeWindow;
const sent = () => shell.callsTo('page.send');

const offer = (detectionId: string): MeetingPrompt => ({
  detectionId,
  source: 'audio',
  key: 'sustained-audio',
  title: 'Meeting Detected',
  body: '',
  event: null,
});

function openNotification() {
  const notification = new MeetingNotification(shell, windows, 'linux');
  // Stands in for the detection engine, to count how often nobody answered.
  const onTimeout = vi.fn();
  notification.onTimeout = onTimeout;
  const sender = () => ({ window: last(), address: '' });
  return { notification, onTimeout, requests: notification.requests, sender };
}

test('a card whose page is ready before it has loaded is shown once, and closed when nobody answers', async () => {
  const { notification, onTimeout, requests, sender } = openNotification();
  const showing = notification.showMeetingNotification(offer('a'));
  expect(requests.getMeetingNotificationData(sender())).toEqual(offer('a'));
  // Ready is reported while the load is still pending, so the page's state has to survive the end
  // of the load.
  requests.meetingNotificationReady(sender());
  await showing;
  await wait(29_000);
  // The 3-second fallback has passed by now. One show and no sent data prove that it did nothing.
  expect([shell.callsTo('window.showWithoutFocus').length, sent()]).toEqual([1, []]);
  // Completes the 30 seconds since the load: the timeout is reported once and the window is gone.
  await wait(1000);
  expect([onTimeout.mock.calls.length, shell.windows.all()]).toEqual([1, []]);
  expect(requests.getMeetingNotificationData(sender())).toBeNull();
});

test('a card whose page says nothing is told what to show', async () => {
  await openNotification().notification.showMeetingNotification(offer('a'));
  expect(last().isVisible()).toBe(false);
  // Exactly the time after which a silent page is shown anyway, with its data sent first.
  await wait(3000);
  expect([last().isVisible(), sent()]).toEqual([true, [['meeting-notification-data', offer('a')]]]);
});

test('the next card takes the place of the last, whose time ends with it', async () => {
  const { notification, onTimeout } = openNotification();
  const first = notification.showMeetingNotification(offer('a'));
  // Lets the first card load, so that its timers really run before it is replaced.
  await wait(0);
  await wait(20_000);
  await notification.showMeetingNotification(offer('b'));
  await first;
  // The first card's 30 seconds would end 10 seconds into the second one's life. After 15 seconds
  // the second is still open and no timeout was reported, so the old timers went with the old
  // card.
  await wait(15_000);
  expect([shell.windows.all().length, onTimeout.mock.calls.length]).toEqual([1, 0]);
});

test('a card that does not load leaves nothing behind', async () => {
  const { notification, onTimeout } = openNotification();
  vi.spyOn(FakePage.prototype, 'load').mockRejectedValueOnce(new Error('no memory'));
  await notification.showMeetingNotification(offer('a'));
  // Longer than the 30 seconds of an unanswered card, to show that no timer was started for the
  // failed one.
  await wait(40_000);
  expect([shell.windows.all(), onTimeout.mock.calls.length]).toEqual([[], 0]);
});

async function openPreview() {
  const preview = new TranscriptionPreview(shell, windows);
  const { requests } = preview;
  const sender = () => ({ window: last(), address: '' });
  // Not awaited yet: the promise is held until the page has been reported ready below.
  const shown = preview.showTranscriptionPreview('first', 'Hello');
  preview.appendTranscriptionPreview('first', 'world'); // while the page still loads
  await wait(0);
  requests.transcriptionPreviewReady(sender());
  await shown;
  return { preview, requests, sender };
}

test('the preview says everything in its order, also what came before its page', async () => {
  await openPreview();
  await wait(0);
  expect(sent()).toEqual([
    ['preview-text', 'Hello'],
    ['preview-append', 'world'],
  ]);
});

test('a preview that is shown again right after it was hidden stays', async () => {
  const { preview } = await openPreview();
  preview.hideTranscriptionPreview();
  // Short enough that the hiding is still pending, so showing again has to call it off. The full
  // second afterwards would reveal a hide that still came through.
  await wait(100);
  await preview.showTranscriptionPreview('second', '');
  await wait(1000);
  expect(last().isVisible()).toBe(true);
  preview.hideTranscriptionPreview();
  // Undisturbed, the same hide is done within 200 ms.
  await wait(200);
  expect(last().isVisible()).toBe(false);
});

test('what is late never lands in the preview of the next recording', async () => {
  const { preview, requests, sender } = await openPreview();
  requests.stopDictationPreview({ showCleanup: true }, sender());
  await wait(0);
  await preview.showTranscriptionPreview('second', '');
  // Both calls carry the id of the earlier recording, so neither text may show up in the list
  // below.
  preview.appendTranscriptionPreview('first', 'late');
  preview.completeTranscriptionPreview('first', 'late');
  requests.hideDictationPreview(sender());
  requests.stopDictationPreview({}, sender());
  requests.completeDictationPreview({ text: 'in time' }, sender());
  await wait(0);
  // Skips 'Hello' and 'world', which `openPreview` caused. A stop request without options arrives
  // as `showCleanup: false`.
  expect(sent().slice(2)).toEqual([
    ['preview-hold', { showCleanup: true }],
    ['preview-text', ''],
    ['preview-hold', { showCleanup: false }],
    ['preview-result', { text: 'in time' }],
  ]);
});

test('the preview stands above the dictation panel at any size, and only while it shows something', async () => {
  await windows.createMainWindow();
  const { preview, requests, sender } = await openPreview();
  const panel = windows.mainWindow?.getBounds() ?? { x: 0, y: 0, width: 0 };
  // 1000 by 50 is brought to 640 by 96, so width has an upper and height a lower bound. 420 by
  // 300.4 fits and is merely rounded to 300.
  for (const [width, height, given] of [
    [1000, 50, { width: 640, height: 96 }],
    [420, 300.4, { width: 420, height: 300 }],
  ] as const) {
    const x = panel.x + (panel.width - given.width) / 2;
    // The lower edge stays 8 above the panel whatever the height: a height of 96 puts the top 104
    // above the panel's, one of 300 puts it 308 above.
    const bounds = { x, y: panel.y - given.height - 8, ...given };
    expect(requests.resizeTranscriptionPreviewWindow(width, height, sender())).toEqual({
      success: true,
      bounds,
    });
    expect(last().getBounds()).toEqual(bounds);
  }
  preview.hideTranscriptionPreview();
  // The window still exists after hiding, but without a session its size may no longer be changed.
  expect(requests.resizeTranscriptionPreviewWindow(420, 300, sender())).toEqual({
    success: false,
    error: 'Preview session not active',
  });
});
