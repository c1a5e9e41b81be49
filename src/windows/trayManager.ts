import { join } from 'node:path';
import { debugLogger } from '../base/debugLogger.ts';
import { resourcesFolder } from '../base/folders.ts';
import { i18nMain } from '../base/i18nMain.ts';
import type { MenuItem, Shell, ShellTray } from '../shell/contract.ts';
import type { WindowManager } from './windowManager.ts';

const LONGEST_LOGIN_MS = 20_000;

/** The icon that leads back to a hidden control panel. */
export class TrayManager {
  readonly #shell: Shell;
  readonly #windowManager: WindowManager;
  readonly #platform: NodeJS.Platform;
  #tray?: Promise<ShellTray>;

  constructor(shell: Shell, windowManager: WindowManager, platform = process.platform) {
    this.#shell = shell;
    this.#windowManager = windowManager;
    this.#platform = platform;
  }

  /** Makes the icon if need be. True when people can see it: a desktop without a tray takes it and shows nothing. */
  async ensureTray(): Promise<boolean> {
    try {
      this.#tray ??= this.#createTray();
      return (await this.#tray).isVisibleToPeople();
    } catch (error) {
      this.#tray = undefined;
      debugLogger.error('Error creating tray icon', { error }, 'tray');
      return false;
    }
  }

  /** The same at login, where the panel that shows the icon may come after us. */
  async awaitTray(): Promise<boolean> {
    if (await this.ensureTray()) return true;
    const tray = await this.#tray;
    return new Promise((resolve) => {
      tray?.once('visibility-changed', resolve);
      setTimeout(resolve, LONGEST_LOGIN_MS, false);
    });
  }

  /** Puts the menu into the language that was just chosen. */
  async updateTrayMenu(): Promise<void> {
    const tray = await this.#tray?.catch(() => undefined);
    tray?.setMenu(this.#menu());
    tray?.setTooltip(i18nMain.t('tray.tooltip'));
  }

  async #createTray(): Promise<ShellTray> {
    const tray = await this.#shell.createTray({
      // macOS tints an image whose name ends in "Template" to suit its menu bar.
      icon: join(resourcesFolder, 'icons', this.#platform === 'darwin' ? 'trayTemplate.png' : 'tray.png'),
      tooltip: i18nMain.t('tray.tooltip'),
      menu: this.#menu(),
    });
    if (this.#platform !== 'darwin') tray.on('clicked', () => void this.showControlPanelFromTray());
    return tray;
  }

  #menu(): MenuItem[] {
    return [
      {
        kind: 'action',
        label: i18nMain.t('tray.openControlPanel'),
        run: () => void this.showControlPanelFromTray(),
      },
      { kind: 'separator' },
      {
        kind: 'action',
        label: i18nMain.t('tray.quit'),
        run: () => {
          debugLogger.info('Quitting app via tray menu', undefined, 'tray');
          this.#shell.app.quit();
        },
      },
    ];
  }

  async showControlPanelFromTray(): Promise<void> {
    try {
      await this.#windowManager.createControlPanelWindow();
    } catch (error) {
      debugLogger.error('Failed to open control panel', { error }, 'tray');
    }
  }
}
