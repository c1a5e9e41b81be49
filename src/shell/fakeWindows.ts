/*
 * Simulates a desktop's windows in memory: it creates windows with their pages, moves a single
 * focus between them and lists the commands they were given. FakeWindows.create builds a
 * FakeWindow, which makes its own FakePage, and then wraps both with recorded() so that their
 * commands land in one shared list. State changes within the call, while window events such as
 * `shown` and `closed` are queued, so listeners attached right after create() still hear them. The
 * focus is held by FakeWindows alone; windows take and lose it through give and release.
 */
import { EventEmitter } from 'node:events';
import { allowed } from './allowed.ts';
import type {
  MenuItem,
  PageEvents,
  Rectangle,
  ShellApp,
  ShellPage,
  ShellWindow,
  ShellWindows,
  Size,
  TopLevel,
  WindowEvents,
  WindowOptions,
} from './contract.ts';

/** One command that the application gave, such as `window.show`. Questions aren't noted. */
export interface FakeCall {
  name: string;
  /**
   * The very objects that were passed, not copies, so a later change to one shows here too.
   */
  args: unknown[];
  /** The window's id, for commands to a window or its page. */
  window?: number;
}

/**
 * Names are matched by their beginning, except for the three that end in `$`: `opensAtLogin` is a
 * question, `openFiles` a command.
 */
const question = /^(is|get|can|read|formats|opens|hurry$|all$|focused$)/;

/** Notes each command to the target's own methods before it is carried out. */
export function recorded<T extends object>(calls: FakeCall[], part: string, target: T, window?: number): T {
  // A plain object has its methods on itself, an instance on its prototype. Only the nearest
  // prototype is read, so what a window inherits from EventEmitter, such as `emit`, isn't noted.
  const isPlain = Object.getPrototypeOf(target) === Object.prototype;
  for (const key of Object.getOwnPropertyNames(isPlain ? target : Object.getPrototypeOf(target))) {
    // The getter test has to come before Reflect.get, which would run the getter and take its
    // value for the member.
    if (key === 'constructor' || question.test(key) || isGetter(target, key)) continue;
    const method: unknown = Reflect.get(target, key);
    if (typeof method !== 'function') continue;
    const noted = (...args: unknown[]) => {
      // Noted before it is carried out, so that what a command causes stands after it:
      // `window.show` on a resting page is followed by `page.reload`.
      calls.push({ name: `${part}.${key}`, args, ...(window === undefined ? {} : { window }) });
      return Reflect.apply(method, target, args);
    };
    // An own property hides the prototype's method for this object alone. Calls from inside the
    // class go through it as well, and `target` stays the same object, so comparisons by identity
    // still hold.
    Object.defineProperty(target, key, { value: noted });
  }
  return target;
}

const isGetter = (target: object, key: string) =>
  Object.getOwnPropertyDescriptor(Object.getPrototypeOf(target), key)?.get !== undefined;

/**
 * What a window is asked for holds at once; its events follow a moment later (a microtask), since no real
 * desktop answers within the call.
 */
export class FakeWindow extends EventEmitter<WindowEvents> implements ShellWindow {
  readonly id: number;
  readonly options: WindowOptions;
  readonly page: FakePage;
  topLevel: TopLevel;
  clickThrough: 'off' | 'on' | 'moves-reach-page' = 'off';
  onAllWorkspaces: boolean;
  inTaskbar: boolean;
  minimumSize: Size;
  menu: MenuItem[] = [];
  state: 'normal' | 'minimized' | 'maximized' | 'full-screen' = 'normal';
  readonly #windows: FakeWindows;
  #bounds: Rectangle;
  #title: string;
  #isVisible = false;
  #isFocusable: boolean;
  #isDestroyed = false;

  constructor(id: number, options: WindowOptions, windows: FakeWindows) {
    super();
    this.id = id;
    this.options = options;
    this.#windows = windows;
    this.page = new FakePage(this);
    this.topLevel = options.topLevel ?? 'none';
    this.onAllWorkspaces = options.onAllWorkspaces ?? false;
    this.inTaskbar = options.inTaskbar ?? true;
    this.minimumSize = { width: options.minWidth ?? 0, height: options.minHeight ?? 0 };
    this.#title = options.title ?? '';
    this.#isFocusable = options.focusable ?? true;
    // Needs `#windows`, which is set above. In a work area of 1000 × 800 at 0, 0 a window of 400 ×
    // 300 gets x 300 and y 250; if only x 10 is given, it gets x 10 and y 250.
    this.#bounds = { ...this.#centered(options), ...onlyGiven(options) };
    // Runs before create() has wrapped the window, so this first showing isn't noted as a command.
    if (options.show ?? true) this.#reveal(true);
  }

  show() {
    this.#reveal(true);
  }
  showWithoutFocus() {
    this.#reveal(false);
  }
  hide() {
    if (!this.#isVisible) return;
    this.#isVisible = false;
    // Released before `hidden` is queued, so a window that had the focus reports `blurred` first.
    this.#windows.release(this);
    queueMicrotask(() => this.emit('hidden'));
  }
  close() {
    queueMicrotask(() => {
      // The state is tested only when the microtask runs, since destroy() or another close() may
      // have ended the window by then. Unlike this, destroy() ends it without asking the `closing`
      // listeners.
      if (!this.#isDestroyed && allowed((request) => this.emit('closing', request))) this.#end();
    });
  }
  destroy() {
    this.#end();
  }
  focus() {
    this.#takeFocus();
  }
  blur() {
    this.#windows.release(this);
  }
  minimize() {
    // A minimized window loses the focus but still counts as visible, and no `hidden` follows.
    this.state = 'minimized';
    this.#windows.release(this);
  }
  restore() {
    this.state = 'normal';
  }
  maximize() {
    this.state = 'maximized';
  }
  unmaximize() {
    this.state = 'normal';
  }
  center() {
    this.#bounds = this.#centered(this.#bounds);
  }
  raiseWithoutFocus() {}
  setBounds(bounds: Partial<Rectangle>) {
    // What isn't given keeps its value. With bounds of 400 × 300 and a minimum of 200 × 200, `{
    // width: 100 }` results in 200 × 300 at the same place.
    const { width, height, ...place } = { ...this.#bounds, ...onlyGiven(bounds) };
    const least = this.minimumSize;
    this.#bounds = { ...place, width: Math.max(width, least.width), height: Math.max(height, least.height) };
  }
  setMinimumSize(size: Size) {
    // The present bounds stay as they are; the new minimum is applied by the next setBounds.
    this.minimumSize = size;
  }
  setTitle(title: string) {
    this.#title = title;
  }
  setFocusable(focusable: boolean) {
    this.#isFocusable = focusable;
  }
  setTopLevel(level: TopLevel) {
    this.topLevel = level;
  }
  setOnAllWorkspaces(on: boolean) {
    this.onAllWorkspaces = on;
  }
  setClickThrough(mode: FakeWindow['clickThrough']) {
    this.clickThrough = mode;
  }
  setMenu(items: MenuItem[]) {
    this.menu = items;
  }

  /**
   * The questions are arrow functions held by the instance, so recorded(), which goes through the
   * prototype, doesn't meet them. The bounds are copied, so a caller can't move the window by
   * changing the answer.
   */
  getBounds = () => ({ ...this.#bounds });
  getTitle = () => this.#title;
  isVisible = () => this.#isVisible;
  isMinimized = () => this.state === 'minimized';
  isMaximized = () => this.state === 'maximized';
  isFullScreen = () => this.state === 'full-screen';
  isFocused = () => this.#windows.focused() === this;
  isFocusable = () => this.#isFocusable;
  isDestroyed = () => this.#isDestroyed;

  #reveal(withFocus: boolean) {
    if (this.#isDestroyed) return;
    // Showing is what wakes a resting page; reload() clears `isResting` at once, and `loaded`
    // follows later.
    if (this.page.isResting) this.page.reload();
    if (!this.#isVisible) queueMicrotask(() => this.emit('shown'));
    // Set after the test above, which lets `shown` follow only a real change, and before the focus
    // is taken, which an invisible window is refused.
    this.#isVisible = true;
    if (withFocus) this.#takeFocus();
  }
  #takeFocus() {
    if (this.#isVisible && this.#isFocusable) this.#windows.give(this);
  }
  #end() {
    if (this.#isDestroyed) return;
    // Set first, because all() leaves out destroyed windows and tellWhenEmpty relies on that. A
    // listener of `closed` that creates a window thereby keeps `all-windows-closed` from being
    // sent.
    this.#isDestroyed = true;
    this.#isVisible = false;
    this.#windows.release(this);
    queueMicrotask(() => {
      this.emit('closed');
      this.#windows.tellWhenEmpty();
    });
  }
  #centered({ width, height }: Size): Rectangle {
    const area = this.#windows.workArea();
    const x = Math.round(area.x + (area.width - width) / 2);
    const y = Math.round(area.y + (area.height - height) / 2);
    return { x, y, width, height };
  }
}

/** The bounds that are really given; an undefined one must not wipe out what stands. */
function onlyGiven({ x, y, width, height }: Partial<Rectangle>): Partial<Rectangle> {
  // Picking the four names also drops whatever else window options carry, such as a title.
  return Object.fromEntries(
    Object.entries({ x, y, width, height }).filter(([, value]) => value !== undefined),
  );
}

export class FakePage extends EventEmitter<PageEvents> implements ShellPage {
  address = '';
  isLoading = false;
  isCrashed = false;
  isResting = false;
  /** What scripts answer; a test sets it. */
  answerScript: (script: string) => unknown = () => undefined;
  readonly #window: FakeWindow;
  #hasDrawn = false;

  constructor(window: FakeWindow) {
    super();
    this.#window = window;
    // Registered before any other listener can be, so those already find `isCrashed` true when
    // `gone` reaches them.
    this.on('gone', () => {
      this.isCrashed = true;
    });
  }

  async load(query: Record<string, string> = {}) {
    const search = new URLSearchParams(query).toString();
    this.address = `vorlen://app/index.html${search && `?${search}`}`;
    await this.#finish();
  }
  reload() {
    void this.#finish();
  }
  rest() {
    // Nothing ends this state by itself: it lasts until the page is loaded again, by load(),
    // reload() or showing its window.
    this.isResting = true;
    this.isLoading = true;
  }
  async run(script: string) {
    // The answer is copied, so the caller can't share objects with the script; one that can't be
    // cloned, such as a function, makes the call reject.
    return structuredClone(await this.answerScript(script));
  }
  /** Recorded as `page.send`. */
  send(_channel: string, ..._payload: unknown[]) {}
  hurry() {}

  async #finish() {
    this.isResting = false;
    this.isLoading = true;
    // Gives the caller a moment in which `isLoading` is true, even though nothing is really
    // loaded.
    await Promise.resolve();
    this.isLoading = false;
    this.isCrashed = false;
    this.emit('loaded');
    // Only the first load brings `ready-to-show`, after `loaded`; later ones bring `loaded` alone.
    if (!this.#hasDrawn) this.#window.emit('ready-to-show');
    this.#hasDrawn = true;
  }
}

export class FakeWindows implements ShellWindows {
  readonly #calls: FakeCall[];
  readonly #app: ShellApp;
  readonly workArea: () => Rectangle;
  readonly #made: FakeWindow[] = [];
  #focused: FakeWindow | undefined;

  constructor(calls: FakeCall[], app: ShellApp, workArea: () => Rectangle) {
    this.#calls = calls;
    this.#app = app;
    this.workArea = workArea;
  }

  create(options: WindowOptions): FakeWindow {
    // Destroyed windows stay in `#made`, so a number is never given twice.
    const id = this.#made.length + 1;
    this.#calls.push({ name: 'windows.create', args: [options], window: id });
    const window = recorded(this.#calls, 'window', new FakeWindow(id, options, this), id);
    recorded(this.#calls, 'page', window.page, id);
    this.#made.push(window);
    return window;
  }
  all = () => this.#made.filter((window) => !window.isDestroyed());
  focused = () => this.#focused;

  /** The focus goes to this window. */
  give(window: FakeWindow) {
    if (this.#focused === window) return;
    // Must happen while the old window is still the focused one, as release() ignores others. It
    // also puts `blurred` of the old window ahead of `focused` of the new one.
    if (this.#focused) this.release(this.#focused);
    this.#focused = window;
    queueMicrotask(() => {
      window.emit('focused');
      this.#app.emit('window-focused', window);
    });
  }
  /** The window loses the focus if it had it, to another program. */
  release(window: FakeWindow) {
    if (this.#focused !== window) return;
    this.#focused = undefined;
    queueMicrotask(() => window.emit('blurred'));
  }
  tellWhenEmpty() {
    if (this.all().length === 0) this.#app.emit('all-windows-closed');
  }
}
