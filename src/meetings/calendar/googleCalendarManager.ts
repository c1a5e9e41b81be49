import { debugLogger } from '../../base/debugLogger.ts';
import type { IPCHandlers } from '../../bridge/ipcHandlers.ts';
import type { Shell } from '../../shell/contract.ts';
import type { CalendarEvent } from '../../storage/common/calendar.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import { calendarChannels } from '../common/calendarChannels.ts';
import type { NotificationPreferences } from '../common/notificationPreferenceChannels.ts';
import { GOOGLE } from './askGoogle.ts';
import { CalendarCopy } from './calendarCopy.ts';
import { GoogleCalendarOAuth, type SignedIn } from './googleCalendarOAuth.ts';
import { MeetingTimers } from './meetingTimers.ts';

const SYNC_INTERVAL_MS = 120_000;
const LONGEST_INTERVAL_MS = 1_800_000;
const FOCUS_SYNC_PAUSE_MS = 30_000;
/** Ahead of now: what the detection may take for the meeting that it hears. */
const SOON_MINUTES = 15;

interface World {
  shell: Pick<Shell, 'app' | 'power' | 'opener' | 'notify'>;
  ipcHandlers: Pick<IPCHandlers, 'broadcastToWindows'>;
  databaseManager: Pick<DatabaseManager, 'calendar' | 'googleAccounts'>;
  notificationPrefs: NotificationPreferences;
  google?: typeof GOOGLE;
  env?: NodeJS.ProcessEnv;
}

/** Keeps the calendars of the connected Google accounts at hand, and tells when their meetings begin and end. */
export class GoogleCalendarManager {
  readonly #world: World;
  readonly #oauth: GoogleCalendarOAuth;
  readonly #copy: CalendarCopy;
  readonly #meetings: MeetingTimers;
  /** While accounts are connected. What is asked of Google ends with it, and a late answer is dropped. */
  #session?: AbortController;
  #syncInterval?: NodeJS.Timeout;
  #consecutiveFailures = 0;
  #lastFocusSync = Number.NEGATIVE_INFINITY;

  constructor(world: World) {
    const { shell, databaseManager, google = GOOGLE, env } = world;
    const { googleAccounts, calendar } = databaseManager;
    this.#world = world;
    this.#oauth = new GoogleCalendarOAuth(googleAccounts, shell.opener, google, env);
    this.#copy = new CalendarCopy(databaseManager, this.#oauth, google.calendar);
    this.#meetings = new MeetingTimers(calendar, {
      onMeetingStart: (event) => this.#tellOfMeeting(event),
      onMeetingEnd: (event) =>
        world.ipcHandlers.broadcastToWindows(calendarChannels.onGcalMeetingEnded, { event }),
    });
    shell.app.on('window-focused', () => this.syncOnFocus());
    shell.power.on('resumed', () => this.onWakeFromSleep());
  }

  start(): void {
    const emails = this.getAccounts().map(({ email }) => email);
    if (emails.length === 0 || !this.#oauth.isConfigured()) return;
    this.#begin();
    void this.#refresh('Initial calendar sync failed', emails);
  }

  /** The accounts stay connected. */
  stop(): void {
    this.#session?.abort();
    this.#session = undefined;
    clearInterval(this.#syncInterval);
    this.#meetings.stop();
  }

  /** People come back to a window to see what is new. */
  syncOnFocus(): void {
    if (!this.#session || performance.now() - this.#lastFocusSync < FOCUS_SYNC_PAUSE_MS) return;
    this.#lastFocusSync = performance.now();
    void this.#refresh('Focus-triggered sync failed');
  }

  onWakeFromSleep(): void {
    if (!this.#session) return;
    this.#meetings.wake();
    void this.#refresh('Post-wake sync failed');
  }

  /** Lets the person sign in with the browser. An account that can't be read at once is connected all the same. */
  async startOAuth(): Promise<SignedIn> {
    const signedIn = await this.#oauth.startOAuthFlow();
    this.#begin();
    await this.#refresh('First sync of an account failed', [signedIn.email]);
    this.#tellAccounts();
    return signedIn;
  }

  /** One account, or all. Google isn't told. */
  disconnect(email?: string): void {
    const { googleAccounts, calendar } = this.#world.databaseManager;
    if (email) googleAccounts.removeGoogleAccount(email);
    else calendar.clearCalendarData();
    if (this.#session && this.getAccounts().length > 0) this.#begin();
    else {
      this.stop();
      this.#meetings.forget();
    }
    this.#tellAccounts();
  }

  /** Disconnects all accounts, at Google too. */
  async revokeAllTokens(): Promise<void> {
    const revoke = async ({ email }: { email: string }) =>
      // One that has expired can't be revoked, and what it came from would stay valid.
      this.#oauth.revokeToken(await this.#oauth.getValidAccessToken(email));
    try {
      await Promise.allSettled(this.getAccounts().map(revoke));
    } catch (error) {
      debugLogger.error('Error revoking Google tokens', { error }, 'gcal');
    }
    this.disconnect();
  }

  getAccounts = () => this.#world.databaseManager.googleAccounts.getGoogleAccounts();

  getConnectionStatus() {
    const accounts = this.getAccounts();
    return { connected: accounts.length > 0, accounts, email: accounts[0]?.email ?? null };
  }

  getActiveMeetingState() {
    return {
      activeMeeting: this.#meetings.activeMeeting,
      upcomingEvents: this.#session
        ? this.#world.databaseManager.calendar.getUpcomingEvents(SOON_MINUTES)
        : [],
    };
  }

  /** Holds until the calendars are listed again. */
  async setCalendarSelection(calendarId: string, isSelected: boolean): Promise<void> {
    this.#world.databaseManager.calendar.updateCalendarSelection(calendarId, isSelected);
    await this.#refresh('Sync of the selected calendars failed');
  }

  async setPrimaryOnly(primaryOnly: boolean): Promise<void> {
    if (this.#copy.primaryOnly === primaryOnly) return;
    this.#copy.primaryOnly = primaryOnly;
    if (!this.#session) return;
    this.#meetings.forget();
    await this.#refresh(
      'Sync of the selected calendars failed',
      this.getAccounts().map(({ email }) => email),
    );
    this.#world.ipcHandlers.broadcastToWindows(calendarChannels.onGcalEventsSynced, {});
  }

  /** Fails when nothing could be brought up to date. */
  async syncEvents(): Promise<void> {
    const signal = this.#session?.signal ?? AbortSignal.abort(new Error('No calendar is being followed'));
    const { calendar: records } = this.#world.databaseManager;
    const unlisted = this.getAccounts()
      .map(({ email }) => email)
      .filter((email) => records.getGoogleCalendars(email).length === 0);
    const failures = unlisted.length > 0 ? await this.#copy.fetchCalendars(unlisted, signal) : [];
    const calendars = records.getSelectedCalendars();
    for (const calendar of calendars) {
      try {
        await this.#copy.syncCalendar(calendar, signal);
      } catch (error) {
        signal.throwIfAborted();
        debugLogger.error('Error syncing calendar', { error }, 'gcal'); // its id is somebody's address
        failures.push(error);
      }
    }
    if (calendars.length > 0) {
      this.#world.ipcHandlers.broadcastToWindows(calendarChannels.onGcalEventsSynced, {});
      this.#meetings.scheduleNextMeeting();
    }
    if (failures.length > 0 && failures.length === unlisted.length + calendars.length) throw failures[0];
  }

  #begin(): void {
    this.#session?.abort();
    this.#session = new AbortController();
    this.#consecutiveFailures = 0;
    this.#startSyncInterval();
  }

  /** After failures it waits longer and longer. */
  #startSyncInterval(): void {
    clearInterval(this.#syncInterval);
    const consecutiveFailures = this.#consecutiveFailures;
    const intervalMs = Math.min(SYNC_INTERVAL_MS * 2 ** consecutiveFailures, LONGEST_INTERVAL_MS);
    debugLogger.info('Calendar sync scheduled', { intervalMs, consecutiveFailures }, 'gcal');
    this.#syncInterval = setInterval(async () => {
      if (await this.#refresh('Calendar sync failed')) return;
      this.#consecutiveFailures++;
      this.#startSyncInterval();
    }, intervalMs);
  }

  /**
   * Syncs, after listing the calendars of those accounts. A failure is logged and answered with false; the next run
   * comes.
   */
  async #refresh(failure: string, emails: string[] = []): Promise<boolean> {
    const signal = this.#session?.signal;
    try {
      if (signal && emails.length > 0) await this.#copy.fetchCalendars(emails, signal);
      await this.syncEvents();
      if (this.#consecutiveFailures > 0) {
        this.#consecutiveFailures = 0;
        this.#startSyncInterval();
      }
      return true;
    } catch (error) {
      if (!signal || signal.aborted) return true; // nobody waits for it any more
      debugLogger.error(failure, { error }, 'gcal');
      return false;
    }
  }

  #tellOfMeeting(event: CalendarEvent): void {
    const { shell, ipcHandlers, notificationPrefs } = this.#world;
    if (notificationPrefs.notificationsEnabled && notificationPrefs.notifyCalendarReminders) {
      void shell.notify({
        title: event.summary || 'Meeting',
        body: 'Meeting starting now',
        onClick: () => ipcHandlers.broadcastToWindows(calendarChannels.onGcalStartRecording, { event }),
      });
    }
    ipcHandlers.broadcastToWindows(calendarChannels.onGcalMeetingStarting, { event });
  }

  #tellAccounts(): void {
    const accounts = this.getAccounts();
    this.#world.ipcHandlers.broadcastToWindows(calendarChannels.onGcalConnectionChanged, { accounts });
  }
}
