/*
 * Represents one desktop window that can outlive the host process showing it. Setters go through
 * `#change`, which keeps the wanted state in `#state` and tells the host just the differences;
 * `open` sends the whole state again to a new host. Single actions go through `#do` and are not
 * kept, apart from the wish to be visible. Events from the host enter by `hear`, which adjusts the
 * flags and passes on what listeners should know. Once the window is destroyed, `#change` and
 * `#do` send nothing more.
 */
import { EventEmitter } from 'node:events';
import { allowed } from '../allowed.ts';
import type {
  MenuItem,
  Rectangle,
  ShellWindow,
  Size,
  TopLevel,
  WindowEvents,
  WindowOptions,
} from '../contract.ts';
import type { GtkChannels } from './gtkChannels.ts';
import { GtkPage } from './gtkPage.ts';
import type { GtkScreen } from './gtkScreen.ts';
import type { HostConnection, HostPayload } from './hostConnection.ts';
import { HostMenu } from './menu.ts';

/** What all windows share. */
export interface WindowSurroundings {
  host: HostConnection;
  screen: GtkScreen;
  channels: GtkChannels;
  focused(window: GtkWindow): void;
  allClosed(): void;
}

type ClickThrough = 'off' | 'on' | 'moves-reach-page';

/** What the host is told of a window, and told again when it has to make the window anew. */
interface WindowState {
  title: string;
  frame: boolean;
  background: string;
  isToolbar: boolean;
  resizable: boolean;
  maximizable: boolean;
  minimumSize: Size;
  /**
   * `order` counts the calls of `setBounds`, so that reports from before the latest call can be
   * told apart.
   */
  bounds: Rectangle & { order: number };
  inTaskbar: boolean;
  onAllWorkspaces: boolean;
  focusable: boolean;
  above: boolean;
  /** Out of the window manager's hands: only such a window stays above a focused full-screen one. */
  unmanaged: boolean;
  clickThrough: ClickThrough;
  menu: HostMenu['entries'];
}

export class GtkWindow extends EventEmitter<WindowEvents> implements ShellWindow {
  readonly id: number;
  readonly page: GtkPage;
  readonly #surroundings: WindowSurroundings;
  readonly #options: WindowOptions;
  readonly #state: WindowState;
  #topLevel: TopLevel;
  #menu = new HostMenu();
  /**
   * What the application wishes, set at once by `show` and `hide`; `#announced` follows when the
   * host confirms it.
   */
  #isVisible = false;
  #announced: 'shown' | 'hidden' = 'hidden';
  #isFocused = false;
  #isDestroyed = false;
  #hasDrawn = false;
  #placement = { minimized: false, maximized: false, fullScreen: false };

  constructor(id: number, options: WindowOptions, surroundings: WindowSurroundings) {
    super();
    this.id = id;
    this.#options = options;
    this.#surroundings = surroundings;
    this.page = new GtkPage(id, surroundings.host);
    this.#topLevel = options.topLevel ?? 'none';
    const { width, height, focusable = true } = options;
    // Reads the primary display even when `x` and `y` are given, so the host must have reported
    // its displays before a window is made.
    const centered = centeredIn(surroundings.screen.primaryDisplay().workArea, options);
    this.#state = {
      title: options.title ?? '',
      frame: options.frame ?? true,
      background: cssColor(options.backgroundColor ?? (options.transparent ? '#00000000' : '#ffffff')),
      isToolbar: options.kind === 'toolbar',
      resizable: options.resizable ?? true,
      maximizable: options.maximizable ?? true,
      minimumSize: { width: options.minWidth ?? 1, height: options.minHeight ?? 1 },
      bounds: { x: options.x ?? centered.x, y: options.y ?? centered.y, width, height, order: 0 },
      inTaskbar: options.inTaskbar ?? true,
      onAllWorkspaces: options.onAllWorkspaces ?? false,
      ...stacking(this.#topLevel, focusable),
      clickThrough: 'off',
      menu: this.#menu.entries,
    };
    // The host has to know the window before `show` can send an action for it.
    this.open();
    if (options.show ?? true) this.show();
  }

  /** Makes the window on the desktop; called again when the desktop host was started anew. */
  open(): void {
    const { host, channels } = this.#surroundings;
    const key = crypto.randomUUID();
    host.tell('window.create', {
      window: this.id,
      transparent: this.#options.transparent ?? false,
      page: {
        key,
        scripts: channels.scripts(key),
        unthrottled: this.#options.unthrottled ?? false,
      },
      state: this.#state,
    });
    // Does nothing for a new window, whose page has no wanted address; with a new host it loads
    // the page again.
    this.page.reopen();
    this.hear('blurred', {}); // the one before may have had the focus
  }

  show(): void {
    this.#show('show');
  }
  showWithoutFocus(): void {
    this.#show('showWithoutFocus');
  }
  hide(): void {
    this.#isVisible = false;
    this.#do('hide');
  }
  close(): void {
    // Asks once the running code is done, with the same question as when the host reports
    // 'closing'.
    queueMicrotask(() => this.#askToClose());
  }
  destroy(): void {
    if (this.#isDestroyed) return;
    this.#surroundings.host.tell('window.destroy', { window: this.id });
    this.#isDestroyed = true;
    this.#isVisible = false;
    this.#isFocused = false;
    this.page.close();
    // Listeners hear of it after the caller of `destroy` has gone on; `isDestroyed` is already
    // true by then.
    queueMicrotask(() => this.emit('closed'));
  }
  focus(): void {
    if (this.#isVisible) this.#do('focus');
  }
  blur(): void {
    if (this.#isFocused) this.#do('blur');
  }
  minimize(): void {
    this.#do('minimize');
  }
  restore(): void {
    this.#do('restore');
  }
  maximize(): void {
    this.#do('maximize');
  }
  unmaximize(): void {
    this.#do('unmaximize');
  }
  center(): void {
    const bounds = this.getBounds();
    this.setBounds(centeredIn(this.#surroundings.screen.displayNearest(bounds).workArea, bounds));
  }
  raiseWithoutFocus(): void {
    if (this.#isVisible) this.#do('raise');
  }

  setBounds({ x, y, width, height }: Partial<Rectangle>): void {
    const { bounds, minimumSize } = this.#state;
    // With a minimum of 300 by 200, asking a window of 400 by 250 for `{ width: 100 }` gives 300
    // by 250. The object is new each time, so even equal bounds are sent, with a higher `order`.
    this.#change({
      bounds: {
        x: x ?? bounds.x,
        y: y ?? bounds.y,
        width: Math.max(width ?? bounds.width, minimumSize.width),
        height: Math.max(height ?? bounds.height, minimumSize.height),
        order: bounds.order + 1,
      },
    });
  }
  setMinimumSize(minimumSize: Size): void {
    this.#change({ minimumSize });
  }
  setTitle(title: string): void {
    this.#change({ title });
  }
  setFocusable(focusable: boolean): void {
    // `unmanaged` depends on level and focus together, so it is worked out anew when either
    // changes.
    this.#change(stacking(this.#topLevel, focusable));
  }
  setTopLevel(level: TopLevel): void {
    this.#topLevel = level;
    this.#change(stacking(level, this.#state.focusable));
  }
  setOnAllWorkspaces(onAllWorkspaces: boolean): void {
    this.#change({ onAllWorkspaces });
  }
  setClickThrough(clickThrough: ClickThrough): void {
    this.#change({ clickThrough });
  }
  setMenu(items: MenuItem[]): void {
    this.#menu = new HostMenu(items, this.#options);
    this.#change({ menu: this.#menu.entries });
  }

  getBounds(): Rectangle {
    const { order: _, ...bounds } = this.#state.bounds;
    return bounds;
  }
  getTitle = () => this.#state.title;
  isVisible = () => this.#isVisible;
  isMinimized = () => this.#placement.minimized;
  isMaximized = () => this.#placement.maximized;
  isFullScreen = () => this.#placement.fullScreen;
  isFocused = () => this.#isFocused;
  isFocusable = () => this.#state.focusable;
  isDestroyed = () => this.#isDestroyed;

  /** The host's events, without their `window.`. */
  hear(event: string, payload: HostPayload): void {
    switch (event) {
      case 'shown':
      case 'hidden': {
        // While the host still carries out one wish there may be a newer one.
        if ((event === 'shown') !== this.#isVisible || event === this.#announced) return;
        // Kept when the host is replaced: once the new one shows the window again, listeners are
        // not told a second time.
        this.#announced = event;
        this.emit(event);
        return;
      }
      case 'focused':
      case 'blurred':
        // Repeated reports stop here. `open` relies on that when it passes 'blurred' to a window
        // that had no focus.
        if ((event === 'focused') === this.#isFocused) return;
        this.#isFocused = event === 'focused';
        this.emit(event);
        return;
      case 'closing':
        this.#askToClose();
        return;
      case 'drawn':
        // After the host was started anew: before, the window would be white.
        if (this.#isVisible) this.#do('showWithoutFocus');
        // Only the first drawing counts; neither a page loaded again nor a new host makes the
        // window ready once more.
        if (!this.#hasDrawn) this.emit('ready-to-show');
        this.#hasDrawn = true;
        return;
      case 'chosen':
        this.#menu.choose(payload.action);
        return;
      case 'state':
        // Merged, so a report that names only `maximized` leaves the other two as they were.
        this.#placement = { ...this.#placement, ...payload };
        return;
      case 'bounds':
        // After two calls of `setBounds` the order is 2, and a late report for order 1 would bring
        // back the old place. A matching report is stored without telling the host, so a new host
        // gets the bounds reported last.
        if (payload.order === this.#state.bounds.order) Object.assign(this.#state.bounds, payload.bounds);
    }
  }

  #askToClose(): void {
    if (!this.#isDestroyed && allowed((request) => this.emit('closing', request))) this.destroy();
  }

  #show(action: string): void {
    this.#isVisible = true;
    // A resting page starts to load again here; for others this does nothing.
    this.page.wake();
    this.#do(action);
  }

  #do(action: string): void {
    if (!this.#isDestroyed) this.#surroundings.host.tell('window.do', { window: this.id, action });
  }

  #change(state: Partial<WindowState>): void {
    // Compared by identity: equal strings and booleans drop out, while a newly made object such as
    // `bounds` counts as changed whatever it holds.
    const changed = Object.fromEntries(
      Object.entries(state).filter(([key, value]) => value !== this.#state[key as keyof WindowState]),
    );
    if (this.#isDestroyed || Object.keys(changed).length === 0) return;
    Object.assign(this.#state, changed);
    this.#surroundings.host.tell('window.change', { window: this.id, state: changed });
  }
}

function stacking(level: TopLevel, focusable: boolean) {
  // 'screen-saver' without focus gives both `above` and `unmanaged`. Made focusable, the window
  // returns to the window manager but stays above.
  const above = level !== 'none';
  return { above, focusable, unmanaged: above && !focusable };
}

function centeredIn(area: Rectangle, { width, height }: Size): Rectangle {
  // In an area of 1920 by 1040 at 0,0 a window of 800 by 600 gets x 560 and y 220. One larger than
  // the area starts left of it or above it.
  const x = Math.round(area.x + (area.width - width) / 2);
  const y = Math.round(area.y + (area.height - height) / 2);
  return { x, y, width, height };
}

/** GTK reads no `#rrggbbaa`. */
function cssColor(color: string): string {
  // Expects six or eight digits. '#ff000080' has the alpha 128 / 255, about 0.5; '#ffffff' has no
  // fourth pair, so 255 / 255 makes it opaque.
  const [red, green, blue, alpha = 255] = (color.match(/[\da-f]{2}/gi) ?? []).map((part) =>
    Number.parseInt(part, 16),
  );
  return `rgba(${red},${green},${blue},${alpha / 255})`;
}
