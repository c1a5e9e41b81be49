/*
 * Owns the control panel window from creation to closing. Every way in goes through
 * `createControlPanelWindow`, which creates the window or brings the existing one forward; closing
 * is turned into hiding or minimising until a quit is requested. While hidden, the page is asked
 * once a minute whether it can be unloaded. Events for the page wait until it has loaded, and a
 * meeting note is kept here until the page collects it. Since the window can vanish during any
 * await, methods check `window` again afterwards.
 */
import { debugLogger } from '../base/debugLogger.ts';
import { i18nMain } from '../base/i18nMain.ts';
import type { EventRow } from '../bridge/channels.ts';
import { type Payload, sendEvent } from '../bridge/sendEvent.ts';
import type { Rectangle, Shell, ShellWindow } from '../shell/contract.ts';
import { PAGE_REST } from './common/pageRest.ts';
import { type FitResult, windowChannels } from './common/windowChannels.ts';
import { type MenuActions, setupControlPanelMenu } from './menuManager.ts';
import { holdsDesktop } from './oncePageEnds.ts';
import type { PageKeeper } from './pageKeeper.ts';
import { CONTROL_PANEL_SIZE, getControlPanelBackgroundColor, type WindowConfig } from './windowConfig.ts';
import { centreOf, fitControlPanel, getControlPanelTop } from './windowPositions.ts';

const SHOW_AT_LATEST_MS = 10_000;
const RESTS_AFTER_MS = 60_000;

/** The application's ordinary window. Closing it hides it, and the tray brings it back. */
export class ControlPanel {
  window: ShellWindow | null = null;
  /** From then on closing is meant. */
  isQuitting = false;
  /** Makes sure that people see a tray icon, and tells whether they do. */
  ensureTrayHandler?: () => Promise<boolean>;
  onCheckForUpdates?: () => void;
  /**
   * The callbacks look up their targets when chosen, so `onCheckForUpdates` can be assigned after
   * the menu was built.
   */
  readonly menuActions: MenuActions = {
    openSettings: () => void this.openSettings(),
    checkForUpdates: () => this.onCheckForUpdates?.(),
    quit: () => this.#shell.app.quit(),
  };

  readonly #shell: Shell;
  readonly #pages: PageKeeper;
  readonly #config: WindowConfig;
  readonly #platform: NodeJS.Platform;
  /**
   * Holds one note at most: a newer one replaces a note not yet collected.
   */
  #pendingMeetingNote: unknown = null;
  #boundsBeforeMeeting?: Rectangle;

  constructor(shell: Shell, pages: PageKeeper, config: WindowConfig, platform: NodeJS.Platform) {
    this.#shell = shell;
    this.#pages = pages;
    this.#config = config;
    this.#platform = platform;
    // Subscribed before any window exists, so the flag is set by the time a quit starts closing
    // windows.
    shell.app.on('quit-requested', () => {
      this.isQuitting = true;
    });
  }

  /** Brings the control panel before the user, whatever became of it. */
  async createControlPanelWindow(): Promise<void> {
    // This promise settles with the page's load, not with the window becoming visible.
    if (!this.window) return this.#create();
    if (this.window.isMinimized()) this.window.restore();
    // A crashed page would come up empty, so its reload is started before the window is shown.
    if (this.window.page.isCrashed) {
      debugLogger.error('Control panel crashed, reloading on show', undefined, 'window');
      this.window.page.reload();
    }
    this.window.show();
    this.window.focus();
  }

  async #create(): Promise<void> {
    const backgroundColor = getControlPanelBackgroundColor(this.#platform, this.#shell.app.prefersDark);
    const y = getControlPanelTop(this.#shell.screen.primaryDisplay());
    const window = this.#shell.windows.create({ ...this.#config.CONTROL_PANEL_CONFIG, backgroundColor, y });
    this.window = window;
    // Called by whichever comes first: the page is ready, its load failed, or the time is up. A
    // window already visible is left alone, so a later call doesn't take the focus again.
    const reveal = () => {
      clearTimeout(fallback);
      if (window.isDestroyed() || window.isVisible()) return;
      window.show();
      window.focus();
    };
    const fallback = setTimeout(reveal, SHOW_AT_LATEST_MS);

    window.once('ready-to-show', reveal);
    window.on('closing', (request) => {
      if (this.isQuitting) return;
      // Has to happen before anything is awaited, while the request can still be answered; hiding
      // waits for the tray.
      request.cancel();
      void this.hideControlPanelToTray();
    });
    let resting: NodeJS.Timeout | undefined;
    window.on('hidden', () => {
      // Repeats rather than firing once, so a page that is busy now is asked again a minute later.
      resting = setInterval(() => void this.#restUnlessBusy(window), RESTS_AFTER_MS);
    });
    window.on('shown', () => clearInterval(resting));
    window.on('closed', () => {
      clearInterval(resting);
      clearTimeout(fallback);
      this.window = null;
    });
    // Runs after each load, reloads included, and so also picks up the current language.
    window.page.on('loaded', () => this.setTitle());
    window.page.on('load-failed', reveal);
    // Set up before the first load, so that a failure of that load is noticed too.
    this.#pages.keep(window, {
      name: 'Control panel',
      goneMessage: 'Control panel renderer process gone',
      reloadAfterMs: 1000,
    });
    this.setMenu();
    await window.page.load({ panel: 'true' });
  }

  /** A hidden page weighs as much as the dictation's own. */
  async #restUnlessBusy(window: ShellWindow): Promise<void> {
    if (holdsDesktop(window) || window.page.isLoading) return;
    // `dispatchEvent` returns false when a listener called `preventDefault`, which is how the page
    // says it is busy. Without `cancelable` that call would have no effect and the answer would
    // always be true.
    const isIdle = await window.page.run(`dispatchEvent(new Event('${PAGE_REST}', { cancelable: true }))`);
    // The answer takes time, and the user may have opened the panel meanwhile.
    if (isIdle && !window.isVisible()) window.page.rest();
  }

  setTitle(): void {
    this.window?.setTitle(i18nMain.t('window.controlPanelTitle'));
  }

  setMenu(): void {
    if (this.window) setupControlPanelMenu(this.#shell, this.window, this.menuActions, this.#platform);
  }

  /** True when it was hidden. Without a tray icon nothing would lead back to it, so it is only minimised. */
  async hideControlPanelToTray(): Promise<boolean> {
    // On macOS the tray isn't asked at all.
    const hasWayBack = this.#platform === 'darwin' || (await this.#ensureTray());
    // The window may have closed while the tray was awaited.
    if (!this.window) return false;
    if (hasWayBack) {
      this.window.hide();
      return true;
    }
    this.window.minimize();
    return false;
  }

  async #ensureTray(): Promise<boolean> {
    try {
      // No handler counts as no tray, so the panel is minimised, not hidden.
      return (await this.ensureTrayHandler?.()) ?? false;
    } catch (error) {
      debugLogger.error('Failed to ensure tray before hiding control panel', { error }, 'tray');
      return false;
    }
  }

  resizeControlPanelToContent(height: number, width?: number, isNewView?: boolean): FitResult {
    const window = this.window;
    if (!window) return { success: false, message: 'Control panel window not available' };
    const current = window.getBounds();
    // Success with unchanged bounds: the page has nothing to correct, and the window stays
    // maximised or full screen.
    if (window.isMaximized() || window.isFullScreen()) return { success: true, bounds: current };
    // The display under the window's centre sets the limits, even when the window reaches across
    // two.
    const { workArea } = this.#shell.screen.displayNearest(centreOf(current));
    const fit = fitControlPanel(current, workArea, height, width, isNewView);
    if (!fit) return { success: false, message: 'Invalid content height' };
    // The new minimum goes first, so that the new bounds aren't measured against the old one.
    window.setMinimumSize(fit.minimum);
    // Compares identity, not values: getting the very same rectangle back means there is nothing
    // to move.
    if (fit.bounds !== current) window.setBounds(fit.bounds);
    return { success: true, bounds: fit.bounds };
  }

  async openSettings(): Promise<void> {
    await this.createControlPanelWindow();
    this.sendToControlPanel(windowChannels.onShowSettings);
  }

  /** A page that is still loading hears it as soon as it can. */
  sendToControlPanel<P>(row: EventRow<P>, ...payload: Payload<P>): void {
    // Keeps hold of this window, so a delayed event goes to the page it was meant for even if
    // `this.window` changes.
    const { window } = this;
    if (!window) return;
    if (window.page.isLoading) window.page.once('loaded', () => sendEvent(window, row, ...payload));
    else sendEvent(window, row, ...payload);
  }

  /** Opens the panel for a meeting's note; its page fetches which one. */
  async queueMeetingNoteNavigation(note: unknown): Promise<void> {
    // Stored before the window opens, because the page may ask for it as soon as it runs.
    this.#pendingMeetingNote = note;
    await this.createControlPanelWindow();
  }

  /**
   * Hands a note out once; a second call, or one with nothing queued, gets null.
   */
  consumePendingMeetingNoteNavigation(): unknown {
    const note = this.#pendingMeetingNote;
    this.#pendingMeetingNote = null;
    return note;
  }

  /** Beside a meeting: the right-hand third of the screen. */
  snapControlPanelToMeetingMode(): void {
    if (!this.window) return;
    this.#boundsBeforeMeeting = this.window.getBounds();
    const { x, y, width, height } = this.#shell.screen.primaryDisplay().workArea;
    const third = Math.round(width / 3);
    // With a work area 1600 wide starting at 0, the third is 533 and x is 1067. Subtracting the
    // rounded width keeps the right edge flush with the screen.
    this.window.setBounds({ x: x + width - third, y, width: third, height });
    this.window.focus();
  }

  restoreControlPanelFromMeetingMode(): void {
    if (!this.window) return;
    this.window.setBounds(this.#boundsBeforeMeeting ?? CONTROL_PANEL_SIZE);
    // The default size brings no remembered place, so the window is centred.
    if (!this.#boundsBeforeMeeting) this.window.center();
    this.#boundsBeforeMeeting = undefined;
  }
}
