import type { ShellWindows, WindowOptions } from '../contract.ts';
import type { GtkChannels } from './gtkChannels.ts';
import type { GtkScreen } from './gtkScreen.ts';
import { GtkWindow } from './gtkWindow.ts';
import type { HostConnection } from './hostConnection.ts';

/** What all windows share. */
export interface WindowSurroundings {
  host: HostConnection;
  screen: GtkScreen;
  channels: GtkChannels;
  focused(window: GtkWindow): void;
  allClosed(): void;
}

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
      if (event === 'focused' && heard?.isFocused()) surroundings.focused(heard);
    });
    host.on('page', ({ window, event, ...payload }) => {
      const heard = this.#windows.get(window);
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
    return [...this.#windows.values()].filter((window) => !window.isDestroyed());
  }
  focused(): GtkWindow | undefined {
    return this.all().find((window) => window.isFocused());
  }

  /** After the desktop host was started anew. */
  reopen(): void {
    for (const window of this.all()) window.open();
  }
}
