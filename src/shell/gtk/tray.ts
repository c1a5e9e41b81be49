/*
 * Shows one tray icon through the host process and hands clicks, menu choices and visibility to
 * the current tray object. The host's events are wired once and go to whichever tray is current.
 * Each tray keeps its icon, tooltip and menu, from which it is opened again when the host starts.
 */
import { EventEmitter } from 'node:events';
import { isDeepStrictEqual } from 'node:util';
import type { MenuItem, ShellTray, TrayOptions } from '../contract.ts';
import type { HostConnection } from './hostConnection.ts';
import { HostMenu } from './menu.ts';

/** Gives the function that makes the application's tray icon; there is one at a time. */
export function createTrays(host: HostConnection): (options: TrayOptions) => Promise<ShellTray> {
  let tray: GtkTray | undefined;
  host.on('tray.clicked', () => tray?.emit('clicked'));
  host.on('tray.chosen', ({ action }) => tray?.menu.choose(action));
  host.on('tray.visible', ({ visible }) => tray?.see(visible));
  host.on('started', () => {
    tray?.open().catch(() => {}); // the host ended again, and will be told again
  });
  return async (options) => {
    tray?.destroy();
    const made = new GtkTray(options, host, () => {
      if (tray === made) tray = undefined;
    });
    // Set before the opening is awaited, so that events meanwhile find it. If the opening fails,
    // the caller gets the error, but the tray stays current and the next 'started' tries again.
    tray = made;
    await made.open();
    return made;
  };
}

class GtkTray
  extends EventEmitter<{ clicked: []; 'visibility-changed': [visible: boolean] }>
  implements ShellTray
{
  readonly #host: HostConnection;
  readonly #forget: () => void;
  readonly #icon: string;
  #tooltip: string;
  #isVisible = false;
  menu: HostMenu;

  constructor({ icon, tooltip, menu }: TrayOptions, host: HostConnection, forget: () => void) {
    super();
    this.#host = host;
    this.#forget = forget;
    this.#icon = icon;
    this.#tooltip = tooltip;
    this.menu = new HostMenu(menu);
  }

  /** Fulfilled when it is known whether a panel shows the icon. */
  async open(): Promise<void> {
    const menu = this.menu.entries;
    this.see(await this.#host.call<boolean>('tray.open', { icon: this.#icon, tooltip: this.#tooltip, menu }));
  }
  see(visible: boolean): void {
    // The answer to 'tray.open' and the 'tray.visible' events both end here; a first answer of
    // false emits nothing.
    if (visible === this.#isVisible) return;
    this.#isVisible = visible;
    this.emit('visibility-changed', visible);
  }

  setTooltip(tooltip: string): void {
    // Kept as well as sent, since open() reads it when the host starts again.
    this.#tooltip = tooltip;
    this.#host.tell('tray.change', { tooltip });
  }
  setMenu(items: MenuItem[]): void {
    const shown = this.menu.entries;
    this.menu = new HostMenu(items);
    // New entries would close a menu that is open.
    if (!isDeepStrictEqual(this.menu.entries, shown))
      this.#host.tell('tray.change', { menu: this.menu.entries });
  }
  isVisibleToPeople = () => this.#isVisible;
  destroy(): void {
    this.#forget();
    // Set directly, not through see(), so that destroying emits no 'visibility-changed'.
    this.#isVisible = false;
    this.#host.tell('tray.close');
  }
}
