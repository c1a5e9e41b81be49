/*
 * Runs the application's life on a GTK desktop: it claims the single instance, starts the desktop
 * host, answers where folders are and writes the entries for menu and login. HostKeeper looks
 * after the host and calls back here to prepare it or to give up. The host's quit request and a
 * later start's wish to quit both go through quit(), where listeners can object, and every regular
 * end passes through exit(), which stops the keeper first. Name and folders should be set before
 * takeInstanceLock() and start(), which read them.
 */
import { EventEmitter } from 'node:events';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import packageJson from '../../../package.json' with { type: 'json' };
import { debugLogger } from '../../base/debugLogger.ts';
import { appFolder, resourcesFolder } from '../../base/folders.ts';
import { allowed } from '../allowed.ts';
import type { AppEvents, Folder, ShellApp } from '../contract.ts';
import { commandLine, DesktopEntry, HIDDEN, QUIT, startCommand } from './desktopEntry.ts';
import type { HostConnection } from './hostConnection.ts';
import { HostKeeper } from './hostKeeper.ts';
import { takeInstanceLock } from './instanceLock.ts';
import { openProfile, type Profile } from './profile.ts';

const ICON = join(resourcesFolder, 'icons/icon.png');

/** Before any settings file was read into it. */
const startedWith = { ...process.env };

export class GtkApp extends EventEmitter<AppEvents> implements ShellApp {
  /**
   * Can be changed, unlike the version; it is read anew for the default user data folder, the
   * host's start and the desktop entries.
   */
  name = packageJson.name;
  readonly version = packageJson.version;
  /** An installation's start command says its own path; whatever runs from its source folder is in development. */
  readonly isPackaged = Boolean(process.env.VORLEN_PACKAGED);
  readonly startsHidden = process.argv.includes(HIDDEN);
  readonly #host: HostConnection;
  readonly #keeper: HostKeeper;
  #isReady = false;
  #isQuitting = false;
  #userData: string | undefined;
  #profile: Profile | undefined;
  #desktopFile = 'vorlen.desktop';
  #theme: 'system' | 'light' | 'dark' = 'system';
  #prefersDark = false;

  /** `pages` is the folder of the built pages. */
  constructor(host: HostConnection, pages: string, heartbeat?: number) {
    super();
    this.#host = host;
    this.#keeper = new HostKeeper({
      host,
      heartbeat,
      prepare: async () => {
        // Also for a host that comes after another: the disk may have become full. What is in memory already stays.
        if (this.keepsSettings) this.#profile = openProfile(this.getFolder('userData'));
        // The host receives the remembered theme here, so one chosen before it started isn't lost.
        // Its answer is the first value of `prefersDark`; `app.dark` events update it from then
        // on.
        this.#prefersDark = await host.call<boolean>('app.start', {
          name: this.name,
          icon: ICON,
          theme: this.#theme,
          pagesFolder: pages,
          profile: this.#profile?.folder,
          diskIsFull: !this.keepsSettings,
          developer: !this.isPackaged,
        });
      },
      giveUp: (lastWords) => {
        debugLogger.fatal('The desktop host ended too often, and so Vorlen ends', {}, 'shell');
        // Listeners run within this call, so they have their turn before the end begins.
        this.emit('desktop-lost', lastWords);
        this.exit(1);
      },
    });
    host.on('app.dark', ({ dark }) => {
      this.#prefersDark = dark;
    });
    host.on('app.quit', () => this.quit());
  }

  get isReady() {
    return this.#isReady;
  }
  get keepsSettings() {
    // True as long as no profile was opened, which is what lets the first preparation open one.
    // After a profile that doesn't last, it stays false and no other is opened.
    return this.#profile?.isLasting ?? true;
  }
  get prefersDark() {
    return this.#prefersDark;
  }

  getFolder(folder: Folder): string {
    // With `||` an empty variable counts as unset, and `.config` in the home folder is used.
    const appData = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
    switch (folder) {
      case 'userData':
        return this.#userData ?? join(appData, this.name);
      case 'appData':
        return appData;
      case 'home':
        return homedir();
      case 'temp':
        return tmpdir();
      case 'resources':
        return resourcesFolder;
      case 'app':
        return appFolder;
    }
  }
  setUserDataFolder(path: string): void {
    this.#userData = path;
  }
  setDesktopFileName(name: string): void {
    this.#desktopFile = name;
  }

  async takeInstanceLock(): Promise<boolean> {
    const wish = process.argv.includes(QUIT) ? 'quit' : 'show';
    // This is the imported function, not the method itself. The callback answers the wishes of
    // later starts, and its `wish` is theirs, not the one above.
    const isFirst = await takeInstanceLock(this.getFolder('userData'), wish, (wish) => {
      if (this.#isQuitting) return false;
      if (wish === 'quit') this.quit();
      else this.emit('second-start');
      return true;
    });
    // A start with `--quit` gets false even if it is the first, so there is nothing to go on with.
    // Only a first start with the wish `show` gets true.
    return isFirst && wish !== 'quit';
  }

  async start(): Promise<void> {
    await this.#keeper.start().catch((cause) => {
      throw new Error("The desktop can't be reached", { cause });
    });
    // Reached only if the keeper has started; after a failure the application stays unready.
    this.#isReady = true;
  }

  quit(): void {
    this.#isQuitting = true;
    if (!allowed((request) => this.emit('quit-requested', request))) return;
    this.exit(0);
  }
  /** Takes everything off the desktop, and goes on without it. */
  disconnect(): void {
    void this.#keeper.stop();
  }
  exit(code: number): void {
    // Returns at once, and the process ends only when the keeper has stopped, so code after a call
    // to exit() still runs.
    void this.#keeper.stop().then(() => process.exit(code));
  }
  /** In the same process, so whoever started the application still has it. */
  restart(): void {
    const [program = '', ...args] = startCommand();
    // Registered before exit(0) and run as the process ends, by which time the keeper has stopped.
    // The new program takes over this process; where execve isn't available, the process merely
    // ends.
    process.once('exit', () => process.execve?.(program, [program, ...args], startedWith));
    this.#isQuitting = true; // the next start, and any other, waits for this end
    this.exit(0);
  }

  setTheme(theme: 'system' | 'light' | 'dark'): void {
    // Remembered as well as told, because a host that starts later learns it from the preparation.
    this.#theme = theme;
    this.#host.tell('app.setTheme', { theme });
  }

  async enterMenu(quit: string): Promise<void> {
    const entry = new DesktopEntry(join(dataFolder(), 'applications', this.#desktopFile));
    // `quit;` under Actions must match the name of the group `Desktop Action quit`. Choosing that
    // action starts the program with `--quit`, which takeInstanceLock() passes on as a wish to the
    // one that runs.
    await entry.write({
      'Desktop Entry': {
        ...this.#program(),
        Icon: ICON,
        Categories: 'Utility;',
        StartupWMClass: this.name,
        SingleMainWindow: 'true',
        Actions: 'quit;',
      },
      'Desktop Action quit': { Name: quit, Exec: commandLine([...startCommand(), QUIT]) },
    });
  }
  async opensAtLogin(): Promise<boolean> {
    // The file itself is the setting, so removing it by other means also turns this off.
    return this.#loginEntry().exists();
  }
  async setOpensAtLogin({ open, hidden }: { open: boolean; hidden: boolean }): Promise<void> {
    // A hidden start gets `--hidden` in its command, which the next process reads as
    // `startsHidden`.
    const entry = { 'Desktop Entry': this.#program(hidden ? [HIDDEN] : []) };
    await (open ? this.#loginEntry().write(entry) : this.#loginEntry().remove());
  }
  #program = (options: string[] = []) => ({
    Type: 'Application',
    Name: this.name,
    Exec: commandLine([...startCommand(), ...options]),
  });
  /**
   * Made anew for each use, since the desktop file's name can still change.
   */
  #loginEntry = () => new DesktopEntry(join(this.getFolder('appData'), 'autostart', this.#desktopFile));
}

const dataFolder = () => process.env.XDG_DATA_HOME || join(homedir(), '.local/share');
