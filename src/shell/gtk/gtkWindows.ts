/*
 * Keeps the open windows by number and hands each event of the host to the window or page it
 * names. Numbers are not used twice, so a late event for a closed window finds nobody and is
 * dropped.
 */
import type { ShellWindows, WindowOptions } from '../contract.ts';
import { GtkWindow, type WindowSurroundings } from './gtkWindow.ts';

export class GtkWindows implements ShellWindows {
  readonly #surroundings: WindowSurroundings;
  readonly #windows = new Map<number, GtkWindow>();
  #last = 0;

  constructor(surroundings: WindowSurroundings) {
    this.#surroundings = surroundings;
    const { host, channels } = surroundings;
    host.on('window', ({ window, event, ...payload }) => {
      const heard = this.#windows.get(window);
      heard?.hear(event, payload);
      // Asked after `hear`, which has just updated the flag.
      if (event === 'focused' && heard?.isFocused()) surroundings.focused(heard);
    });
    host.on('page', ({ window, event, ...payload }) => {
      const heard = this.#windows.get(window);
      // Reported for the page, but it decides when the window is shown.
      if (event === 'drawn') heard?.hear(event, payload);
      else if (event === 'message' && heard) void channels.hear(heard, payload.address, payload.frame);
      else heard?.page.hear(event, payload);
    });
  }

  create(options: WindowOptions): GtkWindow {
    const window = new GtkWindow(++this.#last, options, this.#surroundings);
    this.#windows.set(window.id, window);
    window.once('closed', () => {
      this.#windows.delete(window.id);
      if (this.#windows.size === 0) this.#surroundings.allClosed();
    });
    return window;
  }
  all(): GtkWindow[] {
    // A destroyed window stays in the map until its 'closed' is emitted in a microtask.
    return [...this.#windows.values()].filter((window) => !window.isDestroyed());
  }
  focused(): GtkWindow | undefined {
    return this.all().find((window) => window.isFocused());
  }

  /** After the desktop host was started anew. */
  reopen(): void {
    // `all` gives a copy, so windows that listeners create meanwhile are not opened twice.
    for (const window of this.all()) window.open();
  }
}
