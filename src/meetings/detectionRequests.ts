/*
 * Passes the pages' requests about detection on to the engine. Apart from reading the preferences,
 * each answer goes through `outcomeOf`, so pages get an `Outcome` and not the engine's own result.
 */
import type { Handlers } from '../bridge/channels.ts';
import { outcomeOf } from '../bridge/outcome.ts';
import type { detectionChannels } from './common/detectionChannels.ts';
import type { MeetingDetectionEngine } from './meetingDetectionEngine.ts';

export const detectionRequests = (engine: MeetingDetectionEngine): Handlers<typeof detectionChannels> => ({
  meetingDetectionGetPreferences: () => ({ success: true, preferences: engine.getPreferences() }),
  // The async wrapper hands `outcomeOf` a promise even if `setPreferences` throws.
  meetingDetectionSetPreferences: (preferences) => outcomeOf(async () => engine.setPreferences(preferences)),
  meetingNotificationRespond: (detectionId, action) =>
    outcomeOf(() => engine.handleNotificationResponse(detectionId, action)),
  joinCalendarMeeting: (eventId) => outcomeOf(() => engine.joinCalendarMeeting(eventId)),
});
