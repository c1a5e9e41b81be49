import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { debugLogger } from '../base/debugLogger.ts';
import type { EnvironmentManager } from '../base/environmentManager.ts';
import type { Shell, ShellMac } from '../shell/contract.ts';

/** The icon in the macOS dock; elsewhere it counts as shown. */
export class DockIcon {
  readonly #mac: ShellMac | undefined;
  #isWanted = true;
  #change: Promise<unknown> = Promise.resolve();

  constructor(mac: ShellMac | undefined) {
    this.#mac = mac;
  }

  /** Changes run one after another, and each applies what is wanted last. */
  setShowDockIcon(enabled: boolean): Promise<boolean> {
    const mac = this.#mac;
    if (!mac) return Promise.resolve(true);
    this.#isWanted = enabled;
    const change = this.#change.then(async () => {
      const visible = this.#isWanted;
      if (visible) await mac.showDock();
      else mac.hideDock();
      debugLogger.info('macOS Dock visibility changed', { visible }, 'window');
      return visible;
    });
    this.#change = change.catch(() => {});
    return change;
  }

  /** The desktop forgets a hidden dock icon now and then. */
  ensureDockVisibility(): void {
    this.setShowDockIcon(this.#isWanted).catch((error) =>
      debugLogger.error('Failed to change Dock visibility', { error }, 'window'),
    );
  }
}

/** One visible way back to the windows always stays: the dock icon, or the tray icon. */
export async function applyDockIconSetting(
  settings: EnvironmentManager,
  dockIcon: DockIcon,
  hasTray: boolean,
): Promise<void> {
  if (!settings.getShowDockIcon() && !hasTray) {
    debugLogger.error(
      'Keeping Dock icon visible because the menu bar recovery icon could not be created',
      undefined,
      'tray',
    );
    settings.saveShowDockIcon(true);
  }
  await dockIcon.setShowDockIcon(settings.getShowDockIcon());
}

export function setMacDockIcon({ app, mac }: Pick<Shell, 'app' | 'mac'>): void {
  if (!mac) return;
  const icon = join(app.getFolder('resources'), 'icons/icon.png');
  if (!existsSync(icon)) {
    debugLogger.warn('Dock icon not found; continuing startup without custom dock icon');
    return;
  }
  try {
    mac.setDockIcon(icon);
  } catch (error) {
    debugLogger.warn('Failed to set Dock icon; continuing startup', { error });
  }
}
