/*
 * Shows one meeting card at a time and closes it when it is answered, replaced, broken or left
 * alone too long. A new card gets a window, loads its page and is made visible when the page
 * reports ready, or by a timer if it stays silent. `#card` says which card counts: late events and
 * loads of an earlier one compare themselves with it and stop. Its owner sets `onTimeout` to hear
 * that nobody answered.
 */
import { debugLogger } from '../base/debugLogger.ts';
import type { Handlers } from '../bridge/channels.ts';
import { sendEvent } from '../bridge/sendEvent.ts';
import type { Sender, Shell, ShellWindow } from '../shell/contract.ts';
import { setupAlwaysOnTop } from '../windows/windowConfig.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import { getNotificationPosition } from '../windows/windowPositions.ts';
import { type MeetingPrompt, meetingNotificationChannels } from './common/meetingNotificationChannels.ts';

/** Both from the end of the page's load. */
const SHOWN_AT_LATEST_MS = 3000;
/**
 * Measured from the load, so the card may close somewhat later than 30 seconds after the offer was
 * made.
 */
const ANSWERED_AT_LATEST_MS = 30_000;

interface Card {
  data: MeetingPrompt;
  window: ShellWindow;
  isReady: boolean;
  timers: NodeJS.Timeout[];
}

/** The card in the corner of the screen that offers to take notes of a meeting. Each offer has a window of its own. */
export class MeetingNotification {
  /** Nobody answered. */
  onTimeout = () => {};
  readonly #shell: Shell;
  readonly #windows: WindowManager;
  readonly #platform: NodeJS.Platform;
  #card?: Card;

  constructor(shell: Shell, windows: WindowManager, platform = process.platform) {
    this.#shell = shell;
    this.#windows = windows;
    this.#platform = platform;
  }

  async showMeetingNotification(data: MeetingPrompt): Promise<void> {
    this.dismissMeetingNotification();
    const { NOTIFICATION_WINDOW_CONFIG, topLevel } = this.#windows.config;
    const place = getNotificationPosition(this.#shell.screen.primaryDisplay());
    const window = this.#shell.windows.create({ ...NOTIFICATION_WINDOW_CONFIG, ...place });
    const card: Card = { data, window, isReady: false, timers: [] };
    this.#card = card;
    // Compares the object itself, so a replaced card that closes or finishes loading late can't
    // take down its successor.
    const isCurrent = () => this.#card === card;
    window.on('closed', () => isCurrent() && this.dismissMeetingNotification());
    // Destroying leads to 'closed', which clears the card and its timers.
    window.page.on('gone', () => window.destroy());
    this.#windows.pages.guard(window);
    // There a card would take the clicks that are meant for what lies below its margins.
    if (this.#platform === 'darwin') window.setClickThrough('moves-reach-page');
    setupAlwaysOnTop(window, topLevel, this.#platform);
    try {
      await window.page.load({ 'meeting-notification': 'true' });
    } catch (error) {
      debugLogger.error('The meeting notification does not load', { error }, 'meeting');
      window.destroy();
    }
    // Replaced or destroyed during the load. Timers set now would belong to no card, and the later
    // one would report a timeout for somebody else's offer.
    if (!isCurrent()) return;

    card.timers.push(
      setTimeout(() => {
        if (card.isReady) return;
        debugLogger.warn('Notification renderer did not signal ready, force-showing', undefined, 'meeting');
        // A page that never reported ready may not have asked for its data either, so it is sent
        // along before the window appears.
        sendEvent(window, meetingNotificationChannels.onMeetingNotificationData, data);
        window.showWithoutFocus();
      }, SHOWN_AT_LATEST_MS),
      setTimeout(() => {
        this.onTimeout();
        this.dismissMeetingNotification();
      }, ANSWERED_AT_LATEST_MS),
    );
  }

  dismissMeetingNotification(): void {
    const card = this.#card;
    // Emptied before the window closes, so the 'closed' handler no longer finds it current and
    // doesn't come back here.
    this.#card = undefined;
    for (const timer of card?.timers ?? []) clearTimeout(timer);
    card?.window.close();
  }

  readonly requests: Handlers<typeof meetingNotificationChannels, Sender> = {
    getMeetingNotificationData: () => this.#card?.data ?? null,
    /** Often it comes before the load has ended. */
    meetingNotificationReady: () => {
      if (!this.#card) return;
      // Makes the timer that would force the card into view do nothing.
      this.#card.isReady = true;
      this.#card.window.showWithoutFocus();
    },
    setNotificationInteractivity: (interactive, { window }) => {
      // Acts on the window that asked. When not interactive, clicks pass through, but the page
      // still sees the pointer move and can ask for the mouse again.
      window.setClickThrough(interactive ? 'off' : 'moves-reach-page');
      return { success: true };
    },
  };
}
