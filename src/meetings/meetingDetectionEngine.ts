/*
 * Turns long-lasting microphone use by other programs into an offer to take notes, and begins the
 * notes once the user accepts. What the audio detector reports is dropped, kept until the user's
 * own recording is over, or made into an offer that goes to the card and to the app's windows. An
 * accepted offer, a joined calendar event and a manual start all end in the same step, which saves
 * a note, turns meeting mode on and asks the control panel to open it. While that mode lasts no
 * new offer is made. It ends with the meeting recording, or at the event's end time if no such
 * recording began.
 */
import { debugLogger } from '../base/debugLogger.ts';
import type { IPCHandlers } from '../bridge/ipcHandlers.ts';
import type { CalendarEvent } from '../storage/common/calendar.ts';
import type { StorageWorld } from '../storage/storageWorld.ts';
import type { ControlPanel } from '../windows/controlPanel.ts';
import type { GoogleCalendarManager } from './calendar/googleCalendarManager.ts';
import { LONGEST_TIMER_MS } from './calendar/meetingTimers.ts';
import {
  detectionChannels,
  type MeetingDetectionPreferences,
  type SustainedAudio,
} from './common/detectionChannels.ts';
import type { NotificationPreferences } from './common/notificationPreferenceChannels.ts';
import type { AudioActivityDetector } from './detectors/audioActivityDetector.ts';
import type { MeetingProcessDetector } from './detectors/meetingProcessDetector.ts';
import { inventEvent, isInCalendar } from './inventEvent.ts';
import type { MeetingNotification } from './meetingNotification.ts';

/** There is one way to notice a meeting, and so one offer at a time. */
const source = 'audio';
const key = 'sustained-audio';
/**
 * Comes to 'audio:sustained-audio'. A response with another id finds no offer, so it closes the
 * card and does nothing else.
 */
const DETECTION_ID = `${source}:${key}`;

/**
 * Five minutes: how far ahead an event's start may lie for the offer to carry its name.
 */
const IMMINENT_THRESHOLD_MS = 300_000;
/** Nobody wants to be asked in the moment in which a text arrives. */
const QUIET_AFTER_RECORDING_MS = 2500;
/** As long as the card would stay. */
const OFFER_LASTS_MS = 30_000;

interface World {
  audioActivityDetector: AudioActivityDetector;
  meetingProcessDetector: MeetingProcessDetector;
  googleCalendarManager: Pick<GoogleCalendarManager, 'getActiveMeetingState'>;
  notification: Pick<
    MeetingNotification,
    'onTimeout' | 'showMeetingNotification' | 'dismissMeetingNotification'
  >;
  notificationPrefs: NotificationPreferences;
  storage: Pick<StorageWorld, 'databaseManager' | 'noteChanges'>;
  controlPanel: Pick<ControlPanel, 'queueMeetingNoteNavigation'>;
  ipcHandlers: Pick<IPCHandlers, 'broadcastToWindows'>;
}

type Trigger = 'calendar-join' | 'hotkey';

/** Notices that a meeting is going on, offers to take notes of it, and begins them. */
export class MeetingDetectionEngine {
  readonly #world: World;
  readonly #preferences: MeetingDetectionPreferences = { processDetection: true, audioDetection: true };
  /** What can be answered. */
  #offer?: { event: CalendarEvent; madeAt: number };
  /** Noticed while the user records. */
  #waiting?: SustainedAudio;
  /**
   * Dictation and a meeting recording may overlap, so each is kept by name. A second start of the
   * same kind adds nothing, and one end removes it.
   */
  readonly #recordings = new Set<'dictation' | 'meeting'>();
  /**
   * Set only while the pause after a recording runs; `#consider` reads it as a flag, so it has to
   * be emptied whenever the timer is done or dropped.
   */
  #quietTime?: NodeJS.Timeout;
  /** Notes of a meeting are being taken: nobody has to be asked. */
  #isMeetingMode = false;
  /**
   * Turns meeting mode off at the event's end, unless a meeting recording starts or ends first.
   */
  #eventEnd?: NodeJS.Timeout;

  /** It begins with the first `setPreferences`. */
  constructor(world: World) {
    this.#world = world;
    world.notification.onTimeout = () => this.handleNotificationTimeout();
    world.audioActivityDetector.on('sustained-audio-detected', (data) => this.#consider(data));
    world.meetingProcessDetector.on('meeting-process-detected', ({ processKey, appName }) =>
      debugLogger.info('Meeting app running (context only)', { processKey, appName }, 'meeting'),
    );
  }

  /**
   * Hands out a copy, so a caller can't switch detection by changing what it got.
   */
  getPreferences = (): MeetingDetectionPreferences => ({ ...this.#preferences });

  /**
   * Merges what is given into what was set before; without an argument the present values are
   * simply applied. Both detectors are started or stopped on each call, even if nothing changed,
   * so they have to bear a repeated start.
   */
  setPreferences(preferences?: Partial<MeetingDetectionPreferences>): void {
    debugLogger.info('Updating detection preferences', preferences, 'meeting');
    Object.assign(this.#preferences, preferences);
    const { meetingProcessDetector, audioActivityDetector } = this.#world;
    for (const [detector, isWanted] of [
      [meetingProcessDetector, this.#preferences.processDetection],
      [audioActivityDetector, this.#preferences.audioDetection],
    ] as const) {
      if (isWanted) detector.start();
      else detector.stop();
    }
  }

  stop(): void {
    const { meetingProcessDetector, audioActivityDetector } = this.#world;
    meetingProcessDetector.stop();
    audioActivityDetector.stop();
    clearTimeout(this.#quietTime);
    clearTimeout(this.#eventEnd);
    this.#quietTime = undefined;
    this.#waiting = undefined;
    this.#offer = undefined;
    // Set directly and not through `setMeetingModeActive`, so the detector that was just stopped
    // gets no `resetPrompt`.
    this.#isMeetingMode = false;
  }

  /** What is noticed while the user dictates or records a meeting waits until shortly after. */
  setUserRecording(active: boolean, what: 'dictation' | 'meeting'): void {
    if (active) this.#recordings.add(what);
    else this.#recordings.delete(what);
    const isRecording = this.#recordings.size > 0;
    this.#world.audioActivityDetector.setUserRecording(isRecording);
    clearTimeout(this.#quietTime);
    // A new recording cancels the pause but leaves `#waiting` alone. If dictation ends while a
    // meeting is still recorded, the set holds one entry, no pause begins, and what was noticed
    // waits for the end of the meeting recording.
    this.#quietTime = isRecording ? undefined : setTimeout(() => this.#flush(), QUIET_AFTER_RECORDING_MS);
    // Dictating during a meeting must change neither its end timer nor the mode.
    if (what === 'dictation') return;
    clearTimeout(this.#eventEnd); // from now on the recording tells when the meeting is over
    if (!active && this.#isMeetingMode) this.setMeetingModeActive(false);
  }

  setMeetingModeActive(active: boolean): void {
    clearTimeout(this.#eventEnd);
    this.#isMeetingMode = active;
    debugLogger.info('Meeting mode active state changed', { active }, 'meeting');
    // Lets the detector prompt again, since the meeting it had noticed is over.
    if (!active) this.#world.audioActivityDetector.resetPrompt();
  }

  #consider(data: SustainedAudio): void {
    // The order matters: what has a reason for silence is dropped for good, and only the rest may
    // wait for the recording to end.
    const reason = this.#reasonForSilence();
    if (reason) debugLogger.info(reason, undefined, 'meeting');
    else if (this.#recordings.size > 0 || this.#quietTime) {
      debugLogger.info('Detection queued — user is recording', undefined, 'meeting');
      this.#waiting = data;
    } else this.#makeOffer(data);
  }

  #reasonForSilence(): string | undefined {
    if (!this.#preferences.audioDetection) return 'Audio detection disabled, ignoring';
    // The age counts because an offer without a card gets no timeout call that would clear it. One
    // made at 1,000 ms blocks others up to 30,999 ms and no longer at 31,000. `performance.now()`
    // keeps this free of changes to the system clock.
    const isOffered = this.#offer && performance.now() - this.#offer.madeAt < OFFER_LASTS_MS;
    if (isOffered || this.#waiting) return 'Detection already active, skipping';
    if (this.#isMeetingMode) return 'Suppressing detection — meeting mode already active';
    if (this.#world.googleCalendarManager.getActiveMeetingState().activeMeeting)
      return 'Suppressing detection — active calendar meeting recording in progress';
  }

  #flush(): void {
    this.#quietTime = undefined;
    const data = this.#waiting;
    this.#waiting = undefined;
    // Notes may have been started by hand during the wait, which makes the offer pointless. The
    // recordings need no second look, as a new one would have cancelled this timer.
    if (data && !this.#isMeetingMode) this.#makeOffer(data);
  }

  #makeOffer(data: SustainedAudio): void {
    const { notification, notificationPrefs, googleCalendarManager, ipcHandlers } = this.#world;
    const { upcomingEvents } = googleCalendarManager.getActiveMeetingState();
    const imminentEvent = upcomingEvents.find(isImminent) ?? null;
    // Accepting needs an event with a title and an end, so one is invented when the calendar has
    // none that is about to start.
    const event = imminentEvent ?? inventEvent('detected');
    this.#offer = { event, madeAt: performance.now() };
    const texts = imminentEvent
      ? {
          title: imminentEvent.summary || 'Upcoming Meeting',
          body: 'Your meeting is starting. Want to take notes?',
        }
      : {
          title: 'Meeting Detected',
          body: "It sounds like you're in a meeting. Want to take notes?",
        };
    debugLogger.info('Showing notification', { detectionId: DETECTION_ID }, 'meeting');
    // The preferences silence the card alone. The offer stays answerable and the windows are told
    // of it either way.
    if (notificationPrefs.notificationsEnabled && notificationPrefs.notifyMeetingDetection)
      void notification.showMeetingNotification({ detectionId: DETECTION_ID, source, key, ...texts, event });
    else debugLogger.info('Meeting notification suppressed by user preference', undefined, 'meeting');
    ipcHandlers.broadcastToWindows(detectionChannels.onMeetingDetected, {
      detectionId: DETECTION_ID,
      source,
      data,
      imminentEvent,
    });
  }

  /** The first answer counts: the offer is gone before anything comes of it. */
  async handleNotificationResponse(detectionId: string, action: 'start' | 'dismiss'): Promise<void> {
    const { audioActivityDetector, notification } = this.#world;
    debugLogger.info('Notification response', { detectionId, action }, 'meeting');
    const offer = detectionId === DETECTION_ID ? this.#offer : undefined;
    // Taken away before the first `await`, so a second click during the start finds no offer and
    // can't create a second note.
    if (offer) this.#offer = undefined;
    try {
      if (offer && action === 'dismiss') audioActivityDetector.dismiss();
      if (offer && action === 'start') {
        await this.#takeNotes(offer.event, 'calendar-join');
        audioActivityDetector.resetPrompt();
      }
    } catch (error) {
      // A failed start is logged here and doesn't reach the caller, unlike in
      // `joinCalendarMeeting` and `startManualMeeting`, whose promises reject.
      debugLogger.error('Error handling notification response', { error, detectionId, action }, 'meeting');
    } finally {
      notification.dismissMeetingNotification();
    }
  }

  handleNotificationTimeout(): void {
    // An unanswered card counts as a refusal, but only if the offer hasn't been answered already.
    if (this.#offer) this.#world.audioActivityDetector.dismiss();
    this.#offer = undefined;
    debugLogger.info('Notification auto-dismissed, detections cleared', undefined, 'meeting');
  }

  async joinCalendarMeeting(eventId: string, trigger: Trigger = 'calendar-join'): Promise<void> {
    debugLogger.info('Joining calendar meeting', { eventId, trigger }, 'meeting');
    const event = this.#world.storage.databaseManager.calendar.getCalendarEventById(eventId);
    if (event) await this.#takeNotes(event, trigger);
    else debugLogger.error('Calendar event not found', { eventId }, 'meeting');
  }

  /** Of the meeting that the calendar knows to be under way, if there is one. */
  async startManualMeeting(): Promise<void> {
    debugLogger.info('Starting manual meeting', undefined, 'meeting');
    // The first active event wins; the default applies when the list is empty.
    const [event = inventEvent('manual')] = this.#world.storage.databaseManager.calendar.getActiveEvents();
    await this.#takeNotes(event, 'hotkey');
  }

  async #takeNotes(event: CalendarEvent, trigger: Trigger): Promise<void> {
    const { databaseManager, noteChanges } = this.#world.storage;
    const { notes, calendar } = databaseManager;
    const { note } = notes.saveNote(event.summary || 'New note', '', 'meeting');
    // Opening the note needs its folder. Returning here leaves meeting mode off, so detection goes
    // on as before.
    if (!note.folder_id) {
      debugLogger.error('There is no folder for the notes of meetings', { noteId: note.id }, 'meeting');
      return;
    }
    noteChanges.added(note);
    // An invented event has no calendar entry to link to. Attendees are read anew from the
    // database, and an empty value becomes undefined.
    if (isInCalendar(event)) {
      const linked = notes.updateNote(note.id, {
        calendar_event_id: event.id,
        participants: calendar.getCalendarEventById(event.id)?.attendees || undefined,
      });
      if (linked.note) noteChanges.updated(linked.note);
    }
    // Has to come before the timer below is set, because it clears `#eventEnd`. It also comes
    // before the `await`, so nothing is offered while the note opens.
    this.setMeetingModeActive(true);
    const left = Date.parse(event.end_time) - Date.now();
    // Node runs a timer with too long a delay almost at once, hence the cap.
    this.#eventEnd = setTimeout(() => this.setMeetingModeActive(false), Math.min(left, LONGEST_TIMER_MS));
    try {
      const navigation = { noteId: note.id, folderId: note.folder_id, event, trigger };
      await this.#world.controlPanel.queueMeetingNoteNavigation(navigation);
    } catch (error) {
      // Without an open note the mode would go on suppressing offers, and this also clears the end
      // timer.
      this.setMeetingModeActive(false);
      throw error;
    }
  }
}

function isImminent({ start_time }: CalendarEvent): boolean {
  const left = Date.parse(start_time) - Date.now();
  // For a start at 10:00 this holds from 9:55:00 until just before 10:00:00. An event already
  // under way has 0 or less left, and an unreadable date gives NaN; both are false.
  return left > 0 && left <= IMMINENT_THRESHOLD_MS;
}
