import { EventEmitter } from 'node:events';
import { allowed } from './allowed.ts';
import type {
  AppEvents,
  Display,
  Folder,
  MenuItem,
  NotificationOptions,
  PageMessage,
  Point,
  PowerEvents,
  Shell,
  ShellApp,
  ShellMac,
  ShellWin32,
  TrayOptions,
} from './contract.ts';
import { displayNearest } from './displayNearest.ts';
import {
  FakeClipboard,
  FakeDialogs,
  FakeOpener,
  FakeSecrets,
  FakeShortcuts,
  FakeTray,
} from './fakeServices.ts';
import { type FakeCall, type FakeWindow, FakeWindows, recorded } from './fakeWindows.ts';

export type { FakeCall, FakePage, FakeWindow } from './fakeWindows.ts';

export interface FakeOptions {
  folders?: Partial<Record<Folder, string>>;
  version?: string;
  isPackaged?: boolean;
  /** Another start of the application runs already. */
  isSecondStart?: boolean;
  displays?: Display[];
  /** Default: there is one. */
  hasKeyring?: boolean;
  mac?: ShellMac;
  win32?: ShellWin32;
}

export type FakeShell = ReturnType<typeof createFakeShell>;

/**
 * A small desktop in memory, for tests without a screen: it keeps the contract's promises, notes every command
 * in `calls`, and lets a test play the person and the other programs. Events are played with `emit` on the
 * part they belong to: `shell.power.emit('resumed')`, `window.emit('focused')`.
 */
export function createFakeShell(options: FakeOptions = {}) {
  const calls: FakeCall[] = [];
  const app = recorded(calls, 'app', new FakeApp(options));
  const screen = new FakeScreen(options.displays);
  const windows = new FakeWindows(calls, app, () => screen.primaryDisplay().workArea);
  const shortcuts = recorded(calls, 'shortcuts', new FakeShortcuts());
  const trays: FakeTray[] = [];
  const notifications: NotificationOptions[] = [];
  let listener: ((message: PageMessage) => unknown) | undefined;
  app.closeAll = () => {
    for (const window of windows.all()) window.destroy();
  };

  const shell = {
    calls,
    /** The arguments of each call of one name, such as `window.show`. */
    callsTo: (name: string) => calls.filter((call) => call.name === name).map((call) => call.args),
    app,
    windows,
    screen,
    channels: recorded(calls, 'channels', {
      serve(answer: (message: PageMessage) => unknown) {
        listener = answer;
      },
      setPageScript(_source: string) {},
    }),
    /** A page asks the main process, which answers or fails as it would for a real one. */
    async ask(window: FakeWindow, channel: string, ...args: unknown[]): Promise<unknown> {
      return structuredClone(await listener?.(messageFrom(window, 'request', channel, args)));
    },
    /** A page tells the main process something and waits for nothing. */
    tell(window: FakeWindow, channel: string, ...args: unknown[]) {
      void listener?.(messageFrom(window, 'notice', channel, args));
    },
    menus: recorded(calls, 'menus', { setApplicationMenu(_items: MenuItem[]) {} }),
    trays,
    async createTray(trayOptions: TrayOptions) {
      calls.push({ name: 'createTray', args: [trayOptions] });
      const tray = recorded(calls, 'tray', new FakeTray(trayOptions));
      trays.push(tray);
      return tray;
    },
    notifications,
    async notify(notification: NotificationOptions) {
      calls.push({ name: 'notify', args: [notification] });
      notifications.push(notification);
      return true;
    },
    dialogs: recorded(calls, 'dialogs', new FakeDialogs()),
    clipboard: recorded(calls, 'clipboard', new FakeClipboard()),
    shortcuts,
    /** The person presses a global shortcut; false when the application doesn't hold it. */
    press(accelerator: string): boolean {
      const name = shortcuts.find(accelerator);
      if (name) shortcuts.held.get(name)?.();
      return name !== undefined;
    },
    power: new FakePower(),
    opener: recorded(calls, 'opener', new FakeOpener()),
    secrets: recorded(calls, 'secrets', new FakeSecrets(options.hasKeyring ?? true)),
    mac: options.mac && recorded(calls, 'mac', options.mac),
    win32: options.win32 && recorded(calls, 'win32', options.win32),
  };
  return shell satisfies Shell;
}

/** Chooses the entry of this label, in whatever submenu it is, as a click would. */
export function choose(items: MenuItem[], label: string): void {
  const entry = actions(items).find((item) => item.label === label);
  if (!entry) throw new Error(`The menu has no entry "${label}"`);
  entry.run();
}

const actions = (items: MenuItem[]): Extract<MenuItem, { kind: 'action' }>[] =>
  items.flatMap((item) => {
    if (item.kind === 'submenu') return actions(item.items);
    return item.kind === 'action' ? [item] : [];
  });

const messageFrom = (window: FakeWindow, kind: PageMessage['kind'], channel: string, args: unknown[]) => ({
  kind,
  channel,
  args: structuredClone(args),
  sender: { window, address: window.page.address },
});

class FakeApp extends EventEmitter<AppEvents> implements ShellApp {
  name = 'Vorlen';
  readonly version: string;
  readonly isPackaged: boolean;
  startsHidden = false;
  isReady = false;
  prefersDark = false;
  keepsSettings = true;
  /** Set by `exit`, and by a `quit` that nobody cancelled; the process goes on. */
  exitCode: number | undefined;
  closeAll = () => {};
  readonly #options: FakeOptions;
  #userData: string | undefined;
  #atLogin = false;

  constructor(options: FakeOptions) {
    super();
    this.#options = options;
    this.version = options.version ?? '0.0.0';
    this.isPackaged = options.isPackaged ?? false;
  }
  getFolder(folder: Folder) {
    const moved = folder === 'userData' ? this.#userData : undefined;
    return moved ?? this.#options.folders?.[folder] ?? `/fake/${folder}`;
  }
  setUserDataFolder(path: string) {
    this.#userData = path;
  }
  setDesktopFileName(_name: string) {}
  async takeInstanceLock() {
    return !this.#options.isSecondStart;
  }
  async start() {
    this.isReady = true;
  }
  quit() {
    if (!allowed((request) => this.emit('quit-requested', request))) return;
    this.closeAll();
    this.exitCode = 0;
  }
  exit(code: number) {
    this.exitCode = code;
  }
  restart() {
    this.exitCode = 0;
  }
  setTheme(theme: 'system' | 'light' | 'dark') {
    this.prefersDark = theme === 'dark';
  }
  async enterMenu(_quit: string) {}
  async opensAtLogin() {
    return this.#atLogin;
  }
  async setOpensAtLogin({ open }: { open: boolean; hidden: boolean }) {
    this.#atLogin = open;
  }
}

class FakePower extends EventEmitter<PowerEvents> {
  isScreenLocked = false;
  isLocked = async () => this.isScreenLocked;
}

class FakeScreen {
  /** A test moves the pointer and plugs displays by setting these. */
  pointerAt: Point = { x: 0, y: 0 };
  plugged: Display[];

  constructor(displays: Display[] = []) {
    const bounds = { x: 0, y: 0, width: 1920, height: 1080 };
    this.plugged = displays.length > 0 ? displays : [{ id: 1, bounds, workArea: bounds }];
  }
  pointer = () => this.pointerAt;
  displays = () => this.plugged;
  primaryDisplay = () => this.plugged[0] as Display;
  displayNearest = (point: Point) => displayNearest(this.plugged, point);
}
