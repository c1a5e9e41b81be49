import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout } from 'node:timers/promises';
import { type Editor, editorProgram, talkToEditor } from './editor.ts';
import { firstLine, output } from './programs.ts';
import { Screen } from './screen.ts';

/** All but Xfce are Wayland's, with an X11 side for the programs that want one. `kinds/` has how each starts. */
type DesktopKind = keyof typeof NAMES;
const NAMES = { xfce: 'XFCE', sway: 'sway', gnome: 'GNOME', plasma: 'KDE' };

export interface DesktopOptions {
  width?: number;
  height?: number;
  kind?: DesktopKind;
  /** Its person wants less motion. What isn't about motion leaves the processor to other tests. */
  isStill?: boolean;
  /** Added to the environment of everything that runs in the desktop. */
  env?: Record<string, string>;
}

/**
 * A whole private desktop: screen, window manager with compositor, session bus, sound with a microphone, home
 * folder. It shares nothing with the machine's own desktop or with others beside it, and when it is closed,
 * or this process ends in whatever way, nothing of it is left.
 *
 *   await using desktop = await startDesktop();
 *   const editor = await desktop.openEditor();
 *   await desktop.keys.type('hello');
 *   await expect.poll(editor.text).toBe('hello');
 */
export async function startDesktop(options: DesktopOptions = {}): Promise<Desktop> {
  const desktop = new Desktop(options);
  try {
    await desktop.open();
    return desktop;
  } catch (error) {
    await desktop.close();
    throw error;
  }
}

export class Desktop implements AsyncDisposable {
  /** Starts programs in this desktop. */
  readonly env: Record<string, string>;
  readonly home: string;
  readonly #folder = mkdtempSync(path.join(tmpdir(), 'vorlen-desktop-'));
  readonly #screen: Screen;
  /** The screen, from its upper left corner. */
  readonly bounds: { x: number; y: number; width: number; height: number };
  readonly #kind: DesktopKind;
  /** Whether all belongs to it that people find there, and not just a place for windows. */
  readonly isWhole: boolean;
  /** The X11 display of the virtual screen, where keys and the mouse are real. Wayland's desktops are one large window on it. */
  screenDisplay = '';
  readonly #programs = new Set<ChildProcess>();
  /** What lifts each key or button that is down. */
  readonly #releases = new Map<string, () => Promise<unknown>>();
  #hands: ReturnType<typeof createHands> | undefined;
  #layoutChanged = false;
  readonly #cleaner = spawn('/bin/sh', [beside('cleaner.sh'), this.#folder], {
    detached: true,
    stdio: ['pipe', 'ignore', 'inherit'],
  });

  constructor({ width = 1600, height = 1000, kind = 'xfce', isStill = false, env = {} }: DesktopOptions) {
    this.#kind = kind;
    this.isWhole = kind === 'gnome' || kind === 'plasma';
    this.bounds = { x: 0, y: 0, width, height };
    this.#screen = new Screen(path.join(this.#folder, 'Xvfb_screen0'), width, height);
    this.home = path.join(this.#folder, 'home');
    const runtime = path.join(this.#folder, 'run');
    const temporary = path.join(this.#folder, 'tmp');
    for (const folder of [this.home, runtime, temporary]) mkdirSync(folder, { mode: 0o700 });

    const { LANG = 'C.UTF-8', TZ = 'UTC', USER = 'user', SHELL = '/bin/sh' } = process.env;
    this.env = {
      ...{ LANG, TZ, USER, LOGNAME: USER, SHELL },
      PATH: `${path.dirname(process.execPath)}:${process.env.PATH}`,
      VORLEN_DESKTOP: this.#folder,
      HOME: this.home,
      TMPDIR: temporary,
      XDG_RUNTIME_DIR: runtime,
      XDG_CONFIG_HOME: path.join(this.home, '.config'),
      XDG_DATA_HOME: path.join(this.home, '.local/share'),
      XDG_CACHE_HOME: path.join(this.home, '.cache'),
      XDG_STATE_HOME: path.join(this.home, '.local/state'),
      XDG_SESSION_TYPE: kind === 'xfce' ? 'x11' : 'wayland',
      XDG_CURRENT_DESKTOP: NAMES[kind],
      PULSE_SERVER: `unix:${runtime}/pulse/native`,
      DBUS_SYSTEM_BUS_ADDRESS: `unix:path=${runtime}/system-bus`, // which most of them lack
      // Without it every GTK program starts an accessibility bus.
      ...(!this.isWhole && { NO_AT_BRIDGE: '1' }),
      ...env,
    };
    if (isStill) {
      const settings = path.join(this.home, '.config/gtk-3.0');
      mkdirSync(settings, { recursive: true });
      writeFileSync(path.join(settings, 'settings.ini'), '[Settings]\ngtk-enable-animations=false\n');
    }
  }

  /** Called by `startDesktop`. */
  async open(): Promise<void> {
    await Promise.all([this.startSound(), this.#openScreen()]);
  }

  /** Also again, after a test has ended it. */
  async startSound(): Promise<void> {
    await this.#run('/bin/sh', [beside('sound.sh')]);
  }

  async #openScreen(): Promise<void> {
    const size = `${this.bounds.width}x${this.bounds.height}x24`;
    const screen = ['-screen', '0', size, '-fbdir', this.#folder, '-noreset', '-displayfd', '1'];
    this.screenDisplay = `:${await this.#serve('Xvfb', screen)}`;
    this.env.DISPLAY = this.screenDisplay;
    this.#lockDisplay(`/tmp/.X${this.screenDisplay.slice(1)}-lock`);
    this.env.DBUS_SESSION_BUS_ADDRESS = await this.#serve('dbus-daemon', [
      this.isWhole ? '--session' : `--config-file=${beside('bus.conf')}`,
      '--nofork',
      '--print-address',
      `--address=unix:dir=${this.env.XDG_RUNTIME_DIR}`,
    ]);
    const { width, height } = this.bounds;
    const start = this.#serve(
      '/bin/sh',
      [beside(`kinds/${this.#kind}.sh`), `${width}x${height}`],
      /^DISPLAY=/,
    );
    for (const [, name = '', value = ''] of (await start).matchAll(/(\w+)=(\S*)/g)) this.env[name] = value;
  }

  /**
   * A screen that has chosen its number itself locks it for nobody: a GNOME, Plasma or sway that starts beside it would
   * take its socket for a forgotten one, and remove it. The lock is that of the cleaner, which lives as long.
   */
  #lockDisplay(lock: string): void {
    try {
      writeFileSync(lock, `${this.#cleaner.pid}\n`.padStart(11));
      symlinkSync(lock, path.join(this.#folder, 'lock'));
    } catch {
      // One that another user has forgotten does as well: only they can remove it.
    }
  }

  /** Starts a program in the desktop; it is ended with the desktop. */
  start(command: string, args: string[] = [], options: SpawnOptions = {}): ChildProcess {
    const env = { ...this.env, ...options.env };
    const program = spawn(command, args, { stdio: 'inherit', ...options, env });
    if (program.pid) this.#programs.add(program);
    program.once('exit', () => this.#programs.delete(program));
    return program;
  }

  /** Keys by their X names, as in `F8`, `Escape`, `space`; `tap` also takes combinations like `ctrl+v`. */
  readonly keys = {
    down: (key: string) => {
      this.#hands ??= createHands({ ...this.env, DISPLAY: this.screenDisplay });
      const { move } = this.#hands;
      return this.#press(
        key,
        () => move(key),
        () => move(key),
      );
    },
    up: (key: string) => this.#release(key),
    tap: (key: string) => this.#xdotool('key', key),
    type: (text: string) => this.#xdotool('type', '--delay', '12', '--', text),
  };

  readonly mouse = {
    /** The last step is a real mouse's: a pointer that is only put somewhere isn't reported as a move. */
    move: (x: number, y: number) => {
      const step = x > 0 ? 1 : -1;
      return this.#xdotool('mousemove', `${x - step}`, `${y}`, 'mousemove_relative', '--', `${step}`, '0');
    },
    /** 1 is the left button, 2 the middle one, 3 the right one. */
    click: (button = 1) => this.#xdotool('click', `${button}`),
    down: (button = 1) =>
      this.#press(
        `button ${button}`,
        () => this.#xdotool('mousedown', `${button}`),
        () => this.#xdotool('mouseup', `${button}`),
      ),
    up: (button = 1) => this.#release(`button ${button}`),
    position: async () => {
      const [x, y] = (await this.#xdotool('getmouselocation')).match(/\d+/g) ?? [];
      return { x: Number(x), y: Number(y) };
    },
  };

  /** Lays out the keyboard of an X11 desktop, in the words of setxkbmap. */
  async setLayout(...layout: string[]): Promise<void> {
    this.#layoutChanged = true;
    await this.#run('setxkbmap', ['-option', '', ...layout]);
  }

  /** The window that has the keyboard, if any. */
  async focusedWindow(): Promise<{ title: string } | undefined> {
    if (this.#kind === 'sway') {
      let window: { title: string } | undefined;
      // A workspace without windows has the focus too, but no program.
      JSON.parse(await this.#run('swaymsg', ['-t', 'get_tree']), (_, node) => {
        if (node?.focused && node.pid) window = { title: node.name };
        return node;
      });
      return window;
    }
    // Nothing may have it, for which xdotool has no words.
    const title = await output('xdotool', ['getwindowfocus', 'getwindowname'], this.env).catch(() => '');
    // The window manager keeps the keyboard when nobody else wants it.
    return /^(Xfwm4|mutter guard window|)$/.test(title) ? undefined : { title };
  }

  /** A colour as `#rrggbb`. */
  pixel(x: number, y: number): string {
    return this.#screen.pixel(x, y);
  }

  /** The whole screen as a PNG, also written to a file when one is named. */
  screenshot(file?: string): Buffer {
    const png = this.#screen.png();
    if (file) writeFileSync(file, png);
    return png;
  }

  /**
   * Opens a text editor; it has the keyboard when this is fulfilled. On a Wayland desktop it is a native window, or
   * an X11 one with `GDK_BACKEND: 'x11'`.
   */
  async openEditor(title = 'Editor', env: Record<string, string> = {}): Promise<Editor> {
    const program = this.start('/usr/bin/python3', [editorProgram, title], {
      stdio: ['pipe', 'pipe', 'inherit'],
      env,
    });
    const editor = await talkToEditor(program, title);
    if (this.#kind !== 'sway') return editor;
    // There a program can't take the keyboard back by itself.
    const focus = async () => {
      await this.#run('swaymsg', [`[pid=${program.pid}] focus`]);
      await editor.focus();
    };
    return { ...editor, focus };
  }

  /** Fulfilled when the file has been played to its end. */
  async playIntoMicrophone(wavFile: string): Promise<void> {
    await this.#run('paplay', ['--device=voice', wavFile]);
  }

  /**
   * Ends all that was started or opened here, releases the keys and lays out the keyboard as at first, so that the
   * next test, or a second try, finds an empty desktop.
   */
  async reset(): Promise<void> {
    await this.releaseAll();
    if (this.#layoutChanged) await this.setLayout('us');
    this.#layoutChanged = false;
    await this.#endPrograms();
  }

  /** Lets go of every key and mouse button. */
  async releaseAll(): Promise<void> {
    for (const what of [...this.#releases.keys()].reverse()) await this.#release(what);
  }

  async #endPrograms(): Promise<void> {
    const ends = [...this.#programs].map(async (program) => {
      const ended = once(program, 'exit');
      program.kill();
      program.kill('SIGCONT'); // a stopped one hears of it only now
      if ((await Promise.race([ended, setTimeout(5000, 'late', { ref: false })])) !== 'late') return;
      program.kill('SIGKILL');
      await ended;
    });
    await Promise.all(ends);
  }

  async close(): Promise<void> {
    await this.#endPrograms();
    if (this.#cleaner.exitCode !== null) return;
    this.#cleaner.stdin.end();
    await once(this.#cleaner, 'exit');
  }

  [Symbol.asyncDispose]() {
    return this.close();
  }

  async #press(what: string, down: () => Promise<unknown>, up: () => Promise<unknown>): Promise<void> {
    if (this.#releases.has(what)) return;
    this.#releases.set(what, up);
    await down();
  }

  async #release(what: string): Promise<void> {
    const up = this.#releases.get(what);
    this.#releases.delete(what);
    await up?.();
  }

  #xdotool(...args: string[]): Promise<string> {
    return output('xdotool', args, { ...this.env, DISPLAY: this.screenDisplay });
  }

  #run(command: string, args: string[]): Promise<string> {
    return output(command, args, this.env);
  }

  /**
   * Starts a part of the desktop itself and gives its first line, or the first that matches. Ctrl+C in a
   * terminal must not reach it before the programs on the desktop have ended.
   */
  #serve(command: string, args: string[], pattern?: RegExp): Promise<string> {
    const part = spawn(command, args, { env: this.env, detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
    return firstLine(part, pattern);
  }
}

/** See `hands.py`. */
function createHands(env: Record<string, string>) {
  const { stdin, stdout } = spawn('/usr/bin/python3', [beside('hands.py')], {
    env,
    detached: true,
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  const answers = createInterface(stdout)[Symbol.asyncIterator]();
  return {
    async move(key: string): Promise<void> {
      stdin.write(`${key}\n`);
      await answers.next();
    },
  };
}

function beside(file: string): string {
  return path.join(import.meta.dirname, file);
}
