/*
 * Finds the focused window on KDE by letting KWin run a small script that calls back over the
 * session bus. The first question connects to the bus, exports the object to be called and writes
 * the script file; later ones use these again. Each question then loads the script, starts it,
 * waits for its call or the time limit, and unloads it.
 */
import { randomUUID } from 'node:crypto';
import { unlinkSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { MessageBus } from 'dbus-native';
import { debugLogger } from '../../base/debugLogger.ts';
import { openSessionBus } from '../../base/sessionBus.ts';
import type { NativeWindow } from './nativeWindow.ts';

const LIMIT_MS = 1000;
const SCRIPT = `halvora-${process.pid}`;
const US = { path: '/focusedWindow', name: 'com.halvora.Window' };

/** The windows of KDE. KWin tells of them only to scripts of its own, which can call us over the session bus. */
export class KwinWindows {
  readonly #env: NodeJS.ProcessEnv;
  /**
   * The promise itself is kept, so that questions asked during the connecting share one bus and
   * one file. A failure clears it, and the next question connects anew.
   */
  #kwin: Promise<{ bus: MessageBus; file: string } | undefined> | undefined;
  /**
   * Belongs to the latest question; a new one replaces it, so questions should follow one another.
   */
  #hear: (window: NativeWindow) => void = () => {};

  constructor(env: NodeJS.ProcessEnv) {
    this.#env = env;
  }

  async focused(): Promise<NativeWindow | undefined> {
    try {
      this.#kwin ??= this.#connect();
      const kwin = await this.#kwin;
      if (!kwin) return undefined;
      const ask = (member: string, ...body: string[]) =>
        kwin.bus.invoke({
          destination: 'org.kde.KWin',
          path: '/Scripting',
          interface: 'org.kde.kwin.Scripting',
          member,
          signature: 's'.repeat(body.length),
          body,
        });
      // Set up before the script starts, because its call may arrive before the answer to 'start'
      // does.
      const heard = new Promise<NativeWindow>((resolve) => {
        this.#hear = resolve;
      });
      await ask('loadScript', kwin.file, SCRIPT);
      await ask('start');
      const window = await Promise.race([heard, pause(LIMIT_MS, undefined, { ref: false })]);
      // Frees the name, so that the next question can load the script again and have it run from
      // the beginning.
      await ask('unloadScript', SCRIPT);
      // The script sends an empty id when no window is active.
      return window?.id ? window : undefined;
    } catch (error) {
      debugLogger.warn('KWin could not be asked for the active window', { error }, 'clipboard');
      this.#kwin = undefined;
      return undefined;
    }
  }

  async #connect() {
    const bus = await openSessionBus(this.#env);
    if (!bus) return undefined;
    // Looks up `#hear` at each call, so that one exported object serves all questions.
    const tell = (id: string, name: string, isBackground: boolean) => this.#hear({ id, name, isBackground });
    bus.exportInterface({ tell }, US.path, { name: US.name, methods: { tell: ['ssb', '', [], []] } });
    await bus.getId(); // by then we have a name there
    return { bus, file: await writeScript(`${bus.name}`) };
  }
}

/** The desktop runs this file, so nobody else may have made it: it is created new, for us alone. */
async function writeScript(busName: string): Promise<string> {
  const path = join(tmpdir(), `kwin-active-window-${randomUUID()}.js`);
  // The values are turned into strings and a boolean to match the 'ssb' that `tell` is exported
  // with.
  const script = `const window = workspace.activeWindow || workspace.activeClient; // the latter until Plasma 5
const about = window ? [window.internalId, window.resourceClass] : ["", ""];
const isBackground = Boolean(window && window.desktopWindow);
callDBus("${busName}", "${US.path}", "${US.name}", "tell", String(about[0]), String(about[1]), isBackground);
`;
  await writeFile(path, script, { flag: 'wx', mode: 0o600 });
  // KWin loads the file anew for each question, so it stays until we exit. Exit handlers can't
  // wait for anything, hence the synchronous removal.
  process.once('exit', () => {
    try {
      unlinkSync(path);
    } catch {
      // Gone already.
    }
  });
  return path;
}
