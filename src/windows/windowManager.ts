import type { Shell, ShellWindow } from '../shell/contract.ts';
import { ControlPanel } from './controlPanel.ts';
import { DictationPanel } from './dictationPanel.ts';
import { DockIcon } from './dockIcon.ts';
import { DragManager } from './dragManager.ts';
import { setupMainMenu } from './menuManager.ts';
import { PageKeeper } from './pageKeeper.ts';
import { type WindowConfig, windowConfig } from './windowConfig.ts';

/** The one way to the application's windows. */
export class WindowManager {
  readonly dictationPanel: DictationPanel;
  readonly controlPanel: ControlPanel;
  readonly dragManager: DragManager;
  readonly dockIcon: DockIcon;
  readonly pages: PageKeeper;
  readonly config: WindowConfig;
  /** Runs whenever there is a dictation page that can hear of its hotkey. */
  initializeHotkey = () => {};
  readonly #shell: Shell;
  readonly #platform: NodeJS.Platform;

  constructor(shell: Shell, platform = process.platform, env = process.env) {
    this.#shell = shell;
    this.#platform = platform;
    this.config = windowConfig(platform, env);
    this.pages = new PageKeeper(shell, env);
    this.dockIcon = new DockIcon(shell.mac);
    this.dictationPanel = new DictationPanel(shell, this.pages, this.config, platform);
    this.controlPanel = new ControlPanel(shell, this.pages, this.config, platform);
    this.dragManager = new DragManager(shell.screen);
  }

  /** The dictation panel's window. */
  get mainWindow(): ShellWindow | null {
    return this.dictationPanel.window;
  }

  get controlPanelWindow(): ShellWindow | null {
    return this.controlPanel.window;
  }

  async createMainWindow(): Promise<void> {
    await this.dictationPanel.create();
    // One that has loaded still prepares for the first dictation, and answers when that is done.
    void this.mainWindow?.page
      .run('0')
      .catch(() => {})
      .then(() => this.initializeHotkey());
    this.#setMainMenu();
  }

  /** Creates it, or brings the one there is before the user. */
  createControlPanelWindow(): Promise<void> {
    this.dockIcon.ensureDockVisibility();
    return this.controlPanel.createControlPanelWindow();
  }

  /** Puts menus and titles into the language that was just chosen. */
  refreshLocalizedUi(): void {
    this.#setMainMenu();
    this.controlPanel.setMenu();
    this.controlPanel.setTitle();
    this.dictationPanel.setTitle();
  }

  #setMainMenu(): void {
    setupMainMenu(this.#shell, this.controlPanel.menuActions, this.#platform);
  }
}
