/*
 * Plays through meeting detection with storage, windows and handlers behind a fake shell, and
 * replaces the microphone, the hotkeys and the clock. A test lets another program record or
 * somebody dictate, answers over the channels, and then looks at what was sent to the window and
 * which notes exist. Time is moved by hand, in amounts that follow the detector's own limits: two
 * seconds until a use counts, a minute of quiet until it may tell again, five minutes after a
 * dismissal.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openStorage } from '../../test/storage.ts';
import { IPCHandlers } from '../bridge/ipcHandlers.ts';
import type { FakeWindow } from '../shell/fake.ts';
import type { CalendarEvent } from '../storage/common/calendar.ts';
import { WindowManager } from '../windows/windowManager.ts';
import { createMeetings } from './createMeetings.ts';
import { AudioActivityDetector } from './detectors/audioActivityDetector.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

const DETECTED = 'audio:sustained-audio';
/**
 * Counts from the faked clock at the moment of the call, so a later call gives a later time.
 */
const inMinutes = (minutes: number) => new Date(Date.now() + minutes * 60_000).toISOString();

/** Begins the detection, with a microphone that a test uses as another program would. */
async function open() {
  const storage = await openStorage();
  const { databaseManager, shell } = storage;
  const windowManager = new WindowManager(shell);
  const ipcHandlers = new IPCHandlers(shell);
  let hear = (_isActive: boolean) => {};
  let setDictating = (_isRecording: boolean) => {};
  const microphone = {
    // Keeps the detector's callback for record, and never ends, because after an ended listener
    // the detector would poll isUsed instead.
    listen: (listener: typeof hear) => {
      hear = listener;
      return new Promise<void>(() => {});
    },
    confirm: async () => true,
    isUsed: async () => false,
  };
  const hotkeys = {
    onRecording(listener: typeof setDictating) {
      setDictating = listener;
    },
  };
  const meetings = createMeetings(
    shell,
    ipcHandlers,
    { windowManager, hotkeys, storage },
    { audioActivityDetector: new AudioActivityDetector(() => microphone, 'linux') },
  );
  ipcHandlers.register(meetings.channels, meetings.requests);
  const window = shell.windows.all()[0] as FakeWindow;
  const ask = (channel: string, ...args: unknown[]) => shell.ask(window, channel, ...args);
  await ask('meeting-detection-set-preferences');
  const told = (channel: string) =>
    shell.calls
      .filter(({ name, args, window: id }) => name === 'page.send' && args[0] === channel && id === window.id)
      .map(({ args }) => args[1]);
  return {
    ...meetings,
    ask,
    told,
    windowManager,
    storage,
    databaseManager,
    dictate: (isRecording: boolean) => setDictating(isRecording),
    /** Another program records, after a quiet minute. */
    async record(seconds = 3) {
      // As long as the detector waits before it may tell again, so an earlier offer doesn't
      // silence this use. The default of 3 seconds is more than the 2 that a use must last.
      await vi.advanceTimersByTimeAsync(60_000);
      hear(true);
      await vi.advanceTimersByTimeAsync(seconds * 1000);
      hear(false);
    },
    offers: () => told('meeting-detected').length,
  };
}

const meetingAt = (start: string, end: string) => ({
  id: 'standup',
  calendar_id: 'ann@example.com',
  summary: 'Stand-up',
  start_time: start,
  end_time: end,
  attendees: '[{"email":"bob@example.com"}]',
});

test('another program that records is a meeting, once; a quiet minute later the next one is', async () => {
  const { record, told } = await open();
  await record(1);
  // The use ended after 1 second and took its timer along, which would have fired at 2.
  expect(told('meeting-detected')).toEqual([]);
  await record();
  expect(told('meeting-detected')).toEqual([
    {
      detectionId: DETECTED,
      source: 'audio',
      data: { durationMs: 2000, detectedAt: expect.any(Number) },
      imminentEvent: null,
    },
  ]);
  await record(); // nobody has seen or answered the first one
  expect(told('meeting-detected')).toHaveLength(2);
});

test('the first answer makes the note, and a second one no other', async () => {
  const { record, ask, told, storage, databaseManager, windowManager } = await open();
  await storage.requests.noteFilesSetEnabled(true, undefined, undefined);
  await record();
  // Both are sent before either is answered; the second succeeds, too, but adds no note.
  const answers = [1, 2].map(() => ask('meeting-notification-respond', DETECTED, 'start'));
  expect(await Promise.all(answers)).toEqual([{ success: true }, { success: true }]);
  const note = { title: 'New note', note_type: 'meeting', folder_id: expect.any(Number) };
  expect(databaseManager.notes.getNotes()).toEqual([expect.objectContaining(note)]);
  await storage.sidecars.storage();
  expect(told('note-added')).toEqual([expect.objectContaining(note)]);
  expect(readdirSync(join(storage.userData, 'notes/Meetings'))).toEqual(['1-new-note.md']);
  expect(windowManager.controlPanel.consumePendingMeetingNoteNavigation()).toMatchObject({
    noteId: 1,
    trigger: 'calendar-join',
  });
});

test('the note of a meeting in the calendar knows it and who comes', async () => {
  const { ask, databaseManager } = await open();
  databaseManager.calendar.upsertCalendarEvents([meetingAt(inMinutes(-5), inMinutes(25))]);
  // An unknown meeting is no failure to the caller, but no note comes of it.
  expect(await ask('join-calendar-meeting', 'another')).toEqual({ success: true });
  expect(databaseManager.notes.getNotes()).toEqual([]);
  expect(await ask('join-calendar-meeting', 'standup')).toEqual({ success: true });
  expect(databaseManager.notes.getNotes()).toEqual([
    expect.objectContaining({
      title: 'Stand-up',
      calendar_event_id: 'standup',
      participants: '[{"email":"bob@example.com"}]',
    }),
  ]);
});

test('a dictation is no meeting, and what is noticed right after it waits a moment', async () => {
  const { record, dictate, offers } = await open();
  dictate(true);
  // The whole use falls within the dictation, and nothing is made up for afterwards.
  await record();
  await vi.advanceTimersByTimeAsync(1000);
  dictate(false);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(offers()).toBe(0);

  // Not awaited, so that the dictation can happen while it is under way.
  const recording = record();
  await vi.advanceTimersByTimeAsync(59_900);
  dictate(true);
  dictate(false);
  await vi.advanceTimersByTimeAsync(2300);
  expect(offers()).toBe(0);
  await recording;
  // By the end of the recording the offer has come: it was put off, not dropped.
  expect(offers()).toBe(1);
});

test('while notes are taken nobody is asked: until the recording stops or, without one, the meeting ends', async () => {
  const { record, ask, offers, databaseManager, meetingDetectionEngine } = await open();
  const join = async () => {
    // The same id is written again with new times, so the second join is to a meeting that begins
    // now.
    databaseManager.calendar.upsertCalendarEvents([meetingAt(inMinutes(0), inMinutes(30))]);
    await ask('join-calendar-meeting', 'standup');
    await record();
  };
  await join();
  expect(offers()).toBe(0);
  // The planned half hour is over, and as no recording was begun, that is enough for offers to
  // return.
  await vi.advanceTimersByTimeAsync(30 * 60_000);
  await record();
  expect(offers()).toBe(1);

  await join();
  meetingDetectionEngine.setUserRecording(true, 'meeting');
  // Ten minutes past the planned end the recording still runs, and it outweighs the calendar.
  await vi.advanceTimersByTimeAsync(40 * 60_000); // it takes longer than planned
  await record();
  expect(offers()).toBe(1);
  meetingDetectionEngine.setUserRecording(false, 'meeting');
  await record();
  expect(offers()).toBe(2);
});

test('what waits when notes begin to be taken is dropped, and the next meeting is noticed', async () => {
  const { record, dictate, ask, offers, databaseManager } = await open();
  databaseManager.calendar.upsertCalendarEvents([meetingAt(inMinutes(0), inMinutes(30))]);
  // The dictation ends at 59.9 seconds, the use begins at 60 and counts at 62, and the meeting is
  // joined at 62.2, while the offer still waits.
  setTimeout(() => [true, false].map(dictate), 59_900); // so that the recording is noticed in the quiet after it
  setTimeout(() => ask('join-calendar-meeting', 'standup'), 62_200);
  await record();
  // Leads past the meeting's end, so an offer that was merely put off would have shown by now.
  await vi.advanceTimersByTimeAsync(30 * 60_000);
  expect(offers()).toBe(0);
  await record();
  expect(offers()).toBe(1);
});

test('an answer that leads to nothing leaves the next meeting to be noticed', async () => {
  const { record, ask, offers, windowManager } = await open();
  // The answer fails at the window. If the detection still took notes to be under way, the second
  // use would stay silent.
  vi.spyOn(windowManager.controlPanel, 'createControlPanelWindow').mockRejectedValue(new Error('no memory'));
  await record();
  await ask('meeting-notification-respond', DETECTED, 'start');
  await record();
  expect(offers()).toBe(2);
});

test('who is not interested is left alone for five minutes, and who prefers no detection for good', async () => {
  const { record, ask, offers } = await open();
  await record();
  await ask('meeting-notification-respond', DETECTED, 'dismiss');
  // This use begins a minute after the dismissal, well within its five.
  await record();
  expect(offers()).toBe(1);
  await vi.advanceTimersByTimeAsync(300_000);
  await record();
  expect(offers()).toBe(2);

  await ask('meeting-detection-set-preferences', { audioDetection: false });
  await record();
  expect(offers()).toBe(2);
  expect(await ask('meeting-detection-get-preferences')).toEqual({
    success: true,
    preferences: { processDetection: true, audioDetection: false },
  });
});

test('what the calendar says is about to begin is offered by its name; while it is under way nothing is', async () => {
  const standup = meetingAt(inMinutes(5), inMinutes(35)) as CalendarEvent;
  // The mock returns this very object, so a change to it later in the test changes what the
  // calendar says.
  const calendar = { activeMeeting: null as CalendarEvent | null, upcomingEvents: [standup] };
  const { record, ask, told, databaseManager, googleCalendarManager } = await open();
  vi.spyOn(googleCalendarManager, 'getActiveMeetingState').mockReturnValue(calendar);
  databaseManager.calendar.upsertCalendarEvents([standup]);
  // The use counts after 62 seconds, when a little less than four of the five minutes are left.
  await record();
  expect(told('meeting-detected')).toEqual([expect.objectContaining({ imminentEvent: standup })]);
  await ask('meeting-notification-respond', DETECTED, 'start');
  expect(databaseManager.notes.getNotes()).toMatchObject([
    { title: 'Stand-up', calendar_event_id: 'standup' },
  ]);

  // Added to the 63 seconds of the first use, this leads past the end at minute 35, so the notes
  // taken no longer keep offers away.
  await vi.advanceTimersByTimeAsync(35 * 60_000);
  await record();
  expect(told('meeting-detected')[1]).toMatchObject({ imminentEvent: null }); // it has long begun
  calendar.activeMeeting = standup;
  await record();
  expect(told('meeting-detected')).toHaveLength(2);
});
