/*
 * Builds the parts that deal with meetings and wires them together. The calendar manager and the
 * notification come first because the detection engine is given both. What the parts offer to
 * pages is merged into one table of channels and one of request handlers, and the caller gets
 * these along with a common start and stop.
 */
import type { IPCHandlers } from '../bridge/ipcHandlers.ts';
import type { Shell } from '../shell/contract.ts';
import type { StorageWorld } from '../storage/storageWorld.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import { calendarRequests } from './calendar/calendarRequests.ts';
import { GoogleCalendarManager } from './calendar/googleCalendarManager.ts';
import { calendarChannels } from './common/calendarChannels.ts';
import { detectionChannels } from './common/detectionChannels.ts';
import { meetingNotificationChannels } from './common/meetingNotificationChannels.ts';
import { notificationPreferenceChannels } from './common/notificationPreferenceChannels.ts';
import { previewChannels } from './common/previewChannels.ts';
import { detectionRequests } from './detectionRequests.ts';
import { AudioActivityDetector } from './detectors/audioActivityDetector.ts';
import { MeetingProcessDetector } from './detectors/meetingProcessDetector.ts';
import { MeetingDetectionEngine } from './meetingDetectionEngine.ts';
import { MeetingNotification } from './meetingNotification.ts';
import { allOff, notificationPreferenceRequests } from './notificationPreferenceRequests.ts';
import { createSystemAudio } from './systemAudio/createSystemAudio.ts';
import { TranscriptionPreview } from './transcriptionPreview.ts';

interface Others {
  windowManager: WindowManager;
  hotkeys: { onRecording(listener: (isRecording: boolean) => void): void };
  storage: Pick<StorageWorld, 'databaseManager' | 'noteChanges'>;
}

/** Notices that a meeting is going on, hears it, and knows which one it may be. */
export function createMeetings(
  shell: Shell,
  ipcHandlers: IPCHandlers,
  { windowManager, hotkeys, storage }: Others,
  { audioActivityDetector = new AudioActivityDetector() } = {},
) {
  const { databaseManager } = storage;
  // One object is shared by the calendar manager, the engine, the request handlers and the caller.
  // A copy for one of them would no longer follow changes made through the others.
  const notificationPrefs = allOff();
  const googleCalendarManager = new GoogleCalendarManager({
    shell,
    ipcHandlers,
    databaseManager,
    notificationPrefs,
  });
  const notification = new MeetingNotification(shell, windowManager);
  const transcriptionPreview = new TranscriptionPreview(shell, windowManager);
  const systemAudio = createSystemAudio(shell);
  // The audio detector comes in from outside, so a caller can replace it; the process detector is
  // always made here.
  const meetingDetectionEngine = new MeetingDetectionEngine({
    audioActivityDetector,
    googleCalendarManager,
    meetingProcessDetector: new MeetingProcessDetector({ mac: shell.mac }),
    notification,
    notificationPrefs,
    storage,
    controlPanel: windowManager.controlPanel,
    ipcHandlers,
  });
  // Dictation uses the microphone as well. The engine has to know of it, or our own recording
  // could pass for somebody else's meeting.
  hotkeys.onRecording((isRecording) => meetingDetectionEngine.setUserRecording(isRecording, 'dictation'));
  // Channels and handlers belong together by key, so a new group has to be added to both tables.
  // Should two groups share a key, the later spread wins without a word.
  return {
    googleCalendarManager,
    meetingDetectionEngine,
    notificationPrefs,
    transcriptionPreview,
    systemAudio,
    channels: {
      ...detectionChannels,
      ...meetingNotificationChannels,
      ...notificationPreferenceChannels,
      ...previewChannels,
      ...systemAudio.channels,
      ...calendarChannels,
    },
    requests: {
      ...detectionRequests(meetingDetectionEngine),
      ...notification.requests,
      ...notificationPreferenceRequests(notificationPrefs),
      ...transcriptionPreview.requests,
      ...systemAudio.requests,
      ...calendarRequests(googleCalendarManager, databaseManager),
    },
    // Only the calendar starts here. Detection waits until a page sends its preferences through
    // `meetingDetectionSetPreferences`.
    start: () => googleCalendarManager.start(),
    stop() {
      meetingDetectionEngine.stop();
      googleCalendarManager.stop();
      systemAudio.stop();
    },
  };
}
