import { debugLogger } from '../base/debugLogger.ts';
import { i18nMain } from '../base/i18nMain.ts';
import { sendEvent } from '../bridge/sendEvent.ts';
import type { Shell, ShellWindow } from '../shell/contract.ts';
import { type FitResult, windowChannels } from './common/windowChannels.ts';
import type { PageKeeper } from './pageKeeper.ts';
import { setupAlwaysOnTop, WINDOW_SIZES, type WindowConfig } from './windowConfig.ts';
import { centreOf, getMainWindowPosition } from './windowPositions.ts';

/** The desktop restacks its windows shortly after one is shown, so the panel is raised again. */
const RAISE_AGAIN_AFTER_MS = [0, 75, 250];

/**
 * The small window of the capsule. It floats above everything and is in nobody's way: it never takes the focus
 * and clicks go through it. Its page alone decides when it is seen.
 */
export class DictationPanel {
  window: ShellWindow | null = null;
  /** Only Windows has a Start surface. It covers the panel's usual place. */
  isStartSurfaceForeground?: () => Promise<boolean>;

  readonly #shell: Shell;
  readonly #pages: PageKeeper;
  readonly #config: WindowConfig;
  readonly #platform: NodeJS.Platform;
  /** Tells a late answer that the panel was shown or hidden meanwhile. */
  #showGeneration = 0;
  #raiseTimers: NodeJS.Timeout[] = [];

  constructor(shell: Shell, pages: PageKeeper, config: WindowConfig, platform: NodeJS.Platform) {
    this.#shell = shell;
    this.#pages = pages;
    this.#config = config;
    this.#platform = platform;
  }

  async create(): Promise<void> {
    const position = getMainWindowPosition(this.#pointersDisplay());
    const window = this.#shell.windows.create({ ...this.#config.MAIN_WINDOW_CONFIG, ...position });
    this.window = window;
    this.setMainWindowInteractivity(false);

    window.once('ready-to-show', () => this.enforceMainWindowOnTop());
    window.on('shown', () => this.raiseMainWindowWithoutFocus());
    window.on('focused', () => this.enforceMainWindowOnTop());
    window.on('closed', () => {
      this.#stopRaising();
      this.window = null;
    });
    window.page.on('gone', () => this.hideDictationPanel()); // the last picture would go on listening
    window.page.on('loaded', () => {
      this.setTitle();
      this.enforceMainWindowOnTop();
    });
    this.#pages.keep(window, {
      name: 'Dictation panel',
      goneMessage: 'Dictation overlay renderer process gone',
      reloadAfterMs: 500,
    });
    await window.page.load();
  }

  setTitle(): void {
    this.window?.setTitle(i18nMain.t('window.voiceRecorderTitle'));
  }

  setMainWindowInteractivity(shouldCapture: boolean): void {
    // The page sees the pointer pass, except on Windows, where following it would put the panel in the way.
    const passive = this.#platform === 'win32' ? 'on' : 'moves-reach-page';
    this.window?.setClickThrough(shouldCapture ? 'off' : passive);
  }

  resizeMainWindow(sizeKey = 'BASE'): FitResult {
    const window = this.window;
    if (!window) return { success: false, message: 'Window not available' };
    const display = this.#shell.screen.displayNearest(centreOf(window.getBounds()));
    const known = Object.hasOwn(WINDOW_SIZES, sizeKey) ? sizeKey : 'BASE';
    const bounds = getMainWindowPosition(display, WINDOW_SIZES[known]);
    window.setBounds(bounds);
    return { success: true, bounds };
  }

  isDictationPanelVisible(): boolean {
    return Boolean(this.window?.isVisible() && !this.window.isMinimized());
  }

  showDictationPanel(): void {
    const window = this.window;
    if (!window) return;
    this.#stopRaising();
    const generation = ++this.#showGeneration;

    // Even when it seems to be there already: a display that was unplugged leaves it off every screen.
    if (!this.isDictationPanelVisible()) this.#moveToPointersDisplay(window);
    if (window.isMinimized()) window.restore();
    this.enforceMainWindowOnTop();
    if (!window.isVisible()) window.showWithoutFocus();
    this.raiseMainWindowWithoutFocus();
    if (this.#platform === 'win32') void this.#makeWayForStartSurface(window, generation);
    this.#raiseTimers = RAISE_AGAIN_AFTER_MS.map((delay) =>
      setTimeout(() => this.raiseMainWindowWithoutFocus(), delay),
    );
  }

  hideDictationPanel(): void {
    this.#showGeneration++;
    this.#stopRaising();
    this.window?.hide();
  }

  enforceMainWindowOnTop(): void {
    if (this.window) setupAlwaysOnTop(this.window, this.#config.topLevel, this.#platform);
  }

  raiseMainWindowWithoutFocus(): void {
    this.enforceMainWindowOnTop();
    if (this.isDictationPanelVisible()) this.window?.raiseWithoutFocus();
  }

  /** Sleep leaves a transparent window with stale contents in a stale place; its page then shows it again. */
  recoverAfterSystemResume(): void {
    const window = this.window;
    if (!window) return;
    this.hideDictationPanel();
    window.setFocusable(false);
    this.setMainWindowInteractivity(false);
    this.enforceMainWindowOnTop();
    this.#moveToPointersDisplay(window);
    if (!window.page.isCrashed) sendEvent(window, windowChannels.onSystemResumed);
  }

  /** The Start menu owns the lower centre of the screen and stays above everything. */
  async #makeWayForStartSurface(window: ShellWindow, generation: number): Promise<void> {
    try {
      const isCovered = await this.isStartSurfaceForeground?.();
      if (!isCovered || generation !== this.#showGeneration || !this.isDictationPanelVisible()) return;
      this.#moveToPointersDisplay(window, 'top');
      this.raiseMainWindowWithoutFocus();
    } catch (error) {
      debugLogger.debug('Unable to inspect Windows foreground surface', { error }, 'window');
    }
  }

  #moveToPointersDisplay(window: ShellWindow, placement?: 'top'): void {
    window.setBounds(getMainWindowPosition(this.#pointersDisplay(), window.getBounds(), placement));
  }

  #pointersDisplay() {
    const { screen } = this.#shell;
    return screen.displayNearest(screen.pointer());
  }

  #stopRaising(): void {
    for (const timer of this.#raiseTimers) clearTimeout(timer);
    this.#raiseTimers = [];
  }
}
