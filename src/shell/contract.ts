import type { EventEmitter } from 'node:events';

/**
 * The desktop as the application sees it. Everything above this room imports these interfaces and nothing
 * else of a toolkit. Commands go out in the order they are called; questions that answer at once are
 * answered from a mirror that the desktop's own events keep true; everything else answers with a promise.
 */
export interface Shell {
  readonly app: ShellApp;
  readonly windows: ShellWindows;
  /** What pages ask of the main process. */
  readonly channels: ShellChannels;
  readonly screen: ShellScreen;
  readonly menus: ShellMenus;
  readonly dialogs: ShellDialogs;
  readonly clipboard: ShellClipboard;
  readonly shortcuts: ShellShortcuts;
  readonly power: ShellPower;
  readonly opener: ShellOpener;
  readonly secrets: ShellSecrets;
  createTray(options: TrayOptions): Promise<ShellTray>;
  /** Shows a notification; the promise tells whether the desktop took it. */
  notify(notification: NotificationOptions): Promise<boolean>;
  /** Only on macOS. */
  readonly mac?: ShellMac;
  /** Only on Windows, the system; `windows` are the ones on the screen. */
  readonly win32?: ShellWin32;
}

/** Handed to listeners that may stop what was about to happen. */
export interface Cancellable {
  cancel(): void;
}

/** Lengths, also those of windows and displays, are in pixels of a page that its user hasn't enlarged. */
export interface Point {
  x: number;
  y: number;
}
export interface Size {
  width: number;
  height: number;
}
export interface Rectangle extends Point, Size {}

// ---------------------------------------------------------------------------------------- application

export type Folder = 'userData' | 'appData' | 'home' | 'temp' | 'resources' | 'app';

export interface AppEvents {
  /** Another start of the application found this one running. */
  'second-start': [];
  'window-focused': [window: ShellWindow];
  'all-windows-closed': [];
  /** Somebody asked to quit. Who cancels the request ends the application with `exit`, once all is in order. */
  'quit-requested': [request: Cancellable];
  /** Its windows can't be shown any more, and the application ends as soon as all have heard why. */
  'desktop-lost': [lastWords: string];
  /** The icon in the macOS dock was clicked. */
  activated: [];
  'address-opened': [address: string];
}

export interface ShellApp extends EventEmitter<AppEvents> {
  name: string;
  readonly version: string;
  /** Installed for users, as against run from its source folder. */
  readonly isPackaged: boolean;
  getFolder(folder: Folder): string;
  /** Must precede `start`: pages keep their profile there. */
  setUserDataFolder(path: string): void;
  /** The name of the desktop entry that windows and permissions belong to. */
  setDesktopFileName(name: string): void;
  /**
   * Answers false when another process of the same user-data folder holds the lock; that one is told. One that is
   * quitting is waited for. A start that is only to end the one that runs gets no lock either.
   */
  takeInstanceLock(): Promise<boolean>;
  /** Connects to the desktop. Before it only the members of `app` may be used. */
  start(): Promise<void>;
  readonly isReady: boolean;
  /** Asks all `quit-requested` listeners, then closes everything and ends with code 0. */
  quit(): void;
  /** Ends the process now, without asking anyone. */
  exit(code: number): void;
  /** The same, and then starts what is installed now. */
  restart(): void;
  /** False while the disk is full: what pages keep then lasts only for this run. */
  readonly keepsSettings: boolean;
  readonly prefersDark: boolean;
  /** Fixes the theme whatever the desktop prefers; 'system' follows it again. */
  setTheme(theme: 'system' | 'light' | 'dark'): void;
  /** The desktop started it at login, where it was to open hidden: no window is to come between. */
  readonly startsHidden: boolean;
  /** Puts it among the programs that the desktop lists, with an action called `quit` that ends it. */
  enterMenu(quit: string): Promise<void>;
  opensAtLogin(): Promise<boolean>;
  setOpensAtLogin(settings: { open: boolean; hidden: boolean }): Promise<void>;
}

export interface ShellMac {
  /** Whom the person's permissions belong to. */
  readonly bundleId: string;
  /** Of macOS, such as 14.2. */
  readonly systemVersion: string;
  setDockIcon(path: string): void;
  showDock(): Promise<void>;
  hideDock(): void;
  microphoneStatus(): string;
  askForMicrophone(): Promise<boolean>;
  isAccessibilityTrusted(prompt: boolean): boolean;
  /** Tells which programs start and end, until the answer is called. */
  followPrograms?(listener: (bundleId: string, isRunning: boolean) => void): () => void;
}

export interface ShellWin32 {
  /** Windows of one id share a button of the taskbar. Must precede the first window. */
  setAppId(id: string): void;
  /** The screens that can be recorded, by their ids. */
  screenSources(): Promise<string[]>;
  /** Decides what a page records that asks for the screen; without an answer it is refused. */
  answerDisplayMedia(answer: () => Promise<DisplayMedia | undefined>): void;
}

export interface DisplayMedia {
  screen: string;
  /** What the machine itself plays. */
  audio: 'loopback';
}

// -------------------------------------------------------------------------------------------- windows

/** How far above other windows: `floating` above ordinary ones, `screen-saver` above everything. */
export type TopLevel = 'none' | 'normal' | 'floating' | 'screen-saver';

export interface WindowOptions extends Size {
  minWidth?: number;
  minHeight?: number;
  /** Without a position the desktop places the window. */
  x?: number;
  y?: number;
  title?: string;
  frame?: boolean;
  transparent?: boolean;
  backgroundColor?: string;
  topLevel?: TopLevel;
  resizable?: boolean;
  maximizable?: boolean;
  /** Linux lets any window fill the screen. */
  fullScreenable?: boolean;
  /** Shown as soon as it is made; default true. */
  show?: boolean;
  inTaskbar?: boolean;
  focusable?: boolean;
  onAllWorkspaces?: boolean;
  /** On Linux the window manager decides. */
  shadow?: boolean;
  kind?: 'normal' | 'toolbar' | 'panel';
  /** Timers and animation of a hidden page go on at full pace. */
  unthrottled?: boolean;
  mac?: {
    titleBar?: 'hidden-inset';
    trafficLights?: Point;
    material?: 'under-window';
    acceptsFirstMouse?: boolean;
  };
}

export interface ShellWindows {
  /** The window exists at once; its page loads with `page.load`. */
  create(options: WindowOptions): ShellWindow;
  /** Every window that isn't destroyed, hidden ones included. */
  all(): ShellWindow[];
  focused(): ShellWindow | undefined;
}

export interface WindowEvents {
  /** The page has drawn for the first time. */
  'ready-to-show': [];
  shown: [];
  hidden: [];
  focused: [];
  blurred: [];
  closing: [request: Cancellable];
  closed: [];
}

export interface ShellWindow extends EventEmitter<WindowEvents> {
  readonly id: number;
  readonly page: ShellPage;
  show(): void;
  showWithoutFocus(): void;
  hide(): void;
  /** As if the user had closed it: `closing` may cancel. */
  close(): void;
  destroy(): void;
  focus(): void;
  blur(): void;
  minimize(): void;
  restore(): void;
  maximize(): void;
  unmaximize(): void;
  center(): void;
  raiseWithoutFocus(): void;
  setBounds(bounds: Partial<Rectangle>): void;
  setMinimumSize(size: Size): void;
  setTitle(title: string): void;
  setFocusable(focusable: boolean): void;
  setTopLevel(level: TopLevel): void;
  setOnAllWorkspaces(on: boolean): void;
  /** Clicks land in what lies below; `moves-reach-page` still shows the pointer's moves to the page. */
  setClickThrough(mode: 'off' | 'on' | 'moves-reach-page'): void;
  /** The menu bar's entries and accelerators; without a frame there is no bar, and a right click opens them. */
  setMenu(items: MenuItem[]): void;
  getBounds(): Rectangle;
  getTitle(): string;
  isVisible(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  isFullScreen(): boolean;
  isFocused(): boolean;
  isFocusable(): boolean;
  isDestroyed(): boolean;
}

export interface PageEvents {
  loaded: [];
  'load-failed': [failure: { code: number; description: string; address: string }];
  /** The page's process ended; `load` or `reload` brings a new one. Linux tells no exit code: -1. */
  gone: [end: { reason: 'crashed' | 'killed' | 'oom'; exitCode: number }];
  navigating: [navigation: Cancellable & { address: string }];
  /** A page can't open windows; this tells what it tried. */
  'window-refused': [address: string];
}

export interface ShellPage extends EventEmitter<PageEvents> {
  /** Loads the application's own page. Fulfilled when loaded, rejected when that fails. */
  load(query?: Record<string, string>): Promise<void>;
  reload(): void;
  /** Gives the memory of a hidden page back to the system. The page is loaded anew when its window is shown. */
  rest(): void;
  readonly address: string;
  readonly isLoading: boolean;
  readonly isCrashed: boolean;
  /** Gives the value of an expression in the page, as JSON can hold it; a promise is waited for. */
  run(script: string): Promise<unknown>;
  /** Sends an event to the listeners of this page. */
  send(channel: string, ...payload: unknown[]): void;
  /** Somebody waits for it: if it hangs, or the desktop does, that is found out within two seconds. */
  hurry(): void;
}

// ------------------------------------------------------------------------------------------- channels

/** Who sent something: what the desktop knows of the view, never what the message says. */
export interface Sender {
  readonly window: ShellWindow;
  readonly address: string;
}

/**
 * Values cross as copies of plain data: texts, numbers, booleans, null, undefined, lists, records, and bytes
 * as Uint8Array.
 */
export interface ShellChannels {
  /**
   * The one listener for everything that pages send. A request is answered with the listener's value or its
   * failure's message; a notice has no answer.
   */
  serve(listener: (message: PageMessage) => unknown): void;
  /** What every page of the application finds as the global `bridge`; see `PagePort`. */
  setPageScript(source: string): void;
}

export interface PageMessage {
  kind: 'request' | 'notice';
  channel: string;
  args: unknown[];
  sender: Sender;
}

/**
 * A page's road to the main process. The page script is the source of a function that gets this port before
 * any script of the page runs; nobody else in the page can reach it.
 */
export interface PagePort {
  request(channel: string, args: unknown[]): Promise<unknown>;
  notice(channel: string, args: unknown[]): void;
  listen(channel: string, listener: (...payload: unknown[]) => void): () => void;
}

// --------------------------------------------------------------------------------------------- screen

export interface Display {
  id: number;
  bounds: Rectangle;
  /** The bounds less panels and docks. */
  workArea: Rectangle;
}

export interface ShellScreen {
  /** Where the person last moved it; at most 100 ms old. */
  pointer(): Point;
  displays(): Display[];
  primaryDisplay(): Display;
  displayNearest(point: Point): Display;
}

// ------------------------------------------------------------------------------------- tray and menus

export type StandardItem =
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'select-all'
  | 'reload'
  | 'force-reload'
  | 'toggle-developer-tools'
  | 'reset-zoom'
  | 'zoom-in'
  | 'zoom-out'
  | 'toggle-full-screen'
  | 'minimize'
  | 'close'
  // Those below exist on macOS only.
  | 'quit'
  | 'about'
  | 'services'
  | 'hide'
  | 'hide-others'
  | 'unhide'
  | 'front'
  | 'paste-and-match-style'
  | 'delete'
  | 'start-speaking'
  | 'stop-speaking'
  | 'window-list';

export type MenuItem =
  | { kind: 'separator' }
  | { kind: 'standard'; item: StandardItem; label?: string }
  | { kind: 'submenu'; label: string; items: MenuItem[] }
  | { kind: 'action'; label: string; accelerator?: string; run: () => void };

export interface ShellMenus {
  /** The menu bar of macOS. Elsewhere each window has its own, and this changes nothing. */
  setApplicationMenu(items: MenuItem[]): void;
}

export interface TrayOptions {
  /** A PNG file. */
  icon: string;
  tooltip: string;
  menu: MenuItem[];
}

export interface ShellTray extends EventEmitter<{ clicked: []; 'visibility-changed': [visible: boolean] }> {
  setTooltip(tooltip: string): void;
  setMenu(items: MenuItem[]): void;
  /** A tray icon that no panel shows is no tray. */
  isVisibleToPeople(): boolean;
  destroy(): void;
}

// ---------------------------------------------------------------------- dialogs, notifications, opening

export interface MessageBox {
  kind?: 'info' | 'question' | 'warning' | 'error';
  title?: string;
  message: string;
  detail?: string;
  /** Default: one button, "OK". */
  buttons?: string[];
  defaultButton?: number;
  /** What closing the box without a choice answers; default: the last one. */
  cancelButton?: number;
  parent?: ShellWindow;
  /** It leaves the keyboard where it is: whoever types just then must not choose by it. */
  isUnexpected?: boolean;
}

export interface FileFilter {
  name: string;
  /** Without the dot; `*` is any. */
  extensions: string[];
}

export interface FileDialog {
  title?: string;
  startIn?: string;
  filters?: FileFilter[];
  parent?: ShellWindow;
}

export interface ShellDialogs {
  /** Answers the chosen button's place in the list. */
  showMessage(box: MessageBox): Promise<number>;
  /** Holds the whole main process until the person answers; works before `start` and after a failed one. */
  showMessageAndWait(box: MessageBox): number;
  openFiles(dialog: FileDialog & { several?: boolean }): Promise<string[]>;
  openFolder(dialog: FileDialog): Promise<string | undefined>;
  saveFile(dialog: FileDialog & { suggestedName?: string }): Promise<string | undefined>;
}

export interface NotificationOptions {
  title: string;
  body?: string;
  /** The next one about the same takes its place. */
  about?: string;
  onClick?: () => void;
}

export interface ShellOpener {
  /** These fail with the desktop's message. */
  openAddress(address: string): Promise<void>;
  openPath(path: string): Promise<void>;
  showInFolder(path: string): Promise<void>;
}

// ------------------------------------------------------------------------------------------ clipboard

export type Selection = 'clipboard' | 'primary';

/** One thing in several formats. Without any it is nothing. */
export interface ClipboardContent {
  text?: string;
  /** By their MIME types, and by whatever else programs call them. */
  formats?: Record<string, Uint8Array>;
}

export interface ShellClipboard {
  /** Empty without any. */
  readText(selection?: Selection): Promise<string>;
  /** Whatever is on the clipboard, to be written back later. Undefined when the program it was copied in is silent. */
  readAll(): Promise<ClipboardContent | undefined>;
  write(content: ClipboardContent, selection?: Selection): Promise<void>;
  /**
   * How often the program with this window, or any other, has read what was written last, to either selection. Undefined
   * when nobody can tell, as after another program has taken the clipboard.
   */
  timesRead(windowId?: number): Promise<number | undefined>;
  /** Whether the program with this window has read it and had no field for it, as far as anybody can tell. */
  isReadInVain(windowId: number): Promise<boolean>;
  /** Leaves what was written to somebody who still offers it when the application has ended. */
  outlive(): Promise<void>;
}

// ---------------------------------------------------------------------------------- shortcuts and power

export interface ShellShortcuts {
  /** False when another program holds the key or the name isn't one. A held key is one press. */
  register(accelerator: string, pressed: () => void): Promise<boolean>;
  /** Harmless when it isn't held. */
  unregister(accelerator: string): void;
  unregisterAll(): void;
  isRegistered(accelerator: string): boolean;
}

export interface PowerEvents {
  resumed: [];
  /** Not every screen locker tells of itself; `isLocked` knows of most. */
  locked: [];
  unlocked: [];
}

export interface ShellPower extends EventEmitter<PowerEvents> {
  /** Whether keys now go to a locked screen, where a text would land in the field for the password. */
  isLocked(): Promise<boolean>;
}

// -------------------------------------------------------------------------------------------- secrets

export interface ShellSecrets {
  /** Whether encryption bound to the user's account exists here. */
  canEncrypt(): Promise<boolean>;
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(bytes: Uint8Array): Promise<string>;
  /** Undefined when the keyring has no such entry; fails when it can't be asked. */
  readSecret(name: string): Promise<string | undefined>;
  writeSecret(name: string, value: string): Promise<void>;
}
