/*
 * Registers hotkeys as GNOME custom keybindings and turns what GNOME tells of them into presses
 * and releases. News of a key comes by two ways, the watched shell or the command that a
 * keybinding runs over the session bus, and both end in the `RepeatedKey` of its slot, which calls
 * back on a press and leads to `released` once the repeats stop. `init` has to succeed first, as
 * it opens the bus and reads the keyboard's repeat settings. Those settings live in one object
 * that all keys share.
 */
import { EventEmitter } from 'node:events';
import type { MessageBus } from 'dbus-native';
import { debugLogger } from '../../base/debugLogger.ts';
import type { DesktopShortcuts, DesktopShortcutsEvents } from './desktopShortcuts.ts';
import { convertToGnomeFormat, isValidShortcut } from './gnomeAccelerator.ts';
import { GNOME_SLOTS, GnomeKeybindings, type GnomeSlot, gsettings, methodOf } from './gnomeKeybindings.ts';
import { SHELL, type ShortcutWatch, watchShortcuts } from './gnomeKeyWatch.ts';
import { offerShortcuts } from './offerShortcuts.ts';
import { type KeyRepeat, RepeatedKey } from './repeatedKey.ts';

const KEYBOARD = 'org.gnome.desktop.peripherals.keyboard';

/**
 * Compared in lower case and anywhere in the text, so a list such as "ubuntu:GNOME" matches too.
 */
export const isGnome = ({ XDG_CURRENT_DESKTOP = '' }: NodeJS.ProcessEnv) =>
  /gnome|ubuntu|unity/.test(XDG_CURRENT_DESKTOP.toLowerCase());

interface Shortcut {
  accelerator: string;
  key: RepeatedKey;
}

/** Hotkeys among the person's own keyboard shortcuts, which GNOME also repeats for as long as they are held. */
export class GnomeShortcutManager extends EventEmitter<DesktopShortcutsEvents> implements DesktopShortcuts {
  readonly name = 'GNOME';
  readonly label = 'GNOME native shortcut';
  /** Only the repeats tell how long a key is held, and people can switch them off. */
  tellsReleases = true;
  readonly #env: NodeJS.ProcessEnv;
  readonly #keybindings: GnomeKeybindings;
  /**
   * By slot; an entry is made only once its keybinding has been taken.
   */
  readonly #shortcuts = new Map<string, Shortcut>();
  /**
   * Changed in place and never replaced: each `RepeatedKey` holds this very object, and so follows
   * new settings without being registered again.
   */
  readonly #repeat: KeyRepeat = { delay: 500, interval: 30 };
  #service: MessageBus | undefined;
  #watch: ShortcutWatch | undefined;

  constructor(env: NodeJS.ProcessEnv) {
    super();
    this.#env = env;
    this.#keybindings = new GnomeKeybindings(env);
  }

  /** Whether the presses can reach us. */
  async init(): Promise<boolean> {
    // One bus method for each slot, all offered at once; a command whose slot has no hotkey is
    // ignored later.
    const calls = GNOME_SLOTS.map((slot) => [methodOf(slot), () => this.#hearCommand(slot)]);
    this.#service = await offerShortcuts(Object.fromEntries(calls), this.#env);
    if (!this.#service) return false;
    this.#watch = await watchShortcuts(this.#env, (accelerator, at) => this.#see(accelerator, at));
    await this.#followKeyboard(this.#service);
    // Its outcome doesn't count: leftovers that can't be removed don't keep `init` from
    // succeeding.
    await this.#attempt('tidy up after a run that was killed', () =>
      this.#keybindings.remove(...GNOME_SLOTS),
    );
    return true;
  }

  get registeredSlots(): ReadonlySet<string> {
    return new Set(this.#shortcuts.keys());
  }

  /** X11 gives the cancel key back by itself when we are killed. */
  serves(slot: string): boolean {
    return isGnomeSlot(slot) && (slot !== 'cancel' || this.#env.XDG_SESSION_TYPE === 'wayland');
  }

  async registerKeybinding(hotkey: string, name: string, callback: () => void): Promise<boolean> {
    const accelerator = convertToGnomeFormat(hotkey);
    if (!isValidShortcut(accelerator)) return false;
    // Outside the attempt, so an unknown name rejects the promise instead of answering false.
    const slot = slotNamed(name);
    return this.#attempt('register a hotkey', async () => {
      if (!(await this.#keybindings.take(slot, accelerator))) return false;
      let endSilence: (() => void) | undefined;
      const key = new RepeatedKey({
        repeat: this.#repeat,
        press: () => {
          callback();
          // Its command brings no news where the shell is watched. Nobody holds the other keys.
          const isNeedless = slot === 'dictation' && this.#watch?.knows(accelerator);
          // `??=` silences the command once, however many presses come before the release that
          // ends the silence.
          if (isNeedless) endSilence ??= this.#keybindings.silence(slot);
        },
        release: (wasRepeated) => {
          // The listener gets the opposite of `wasRepeated`: true means the key may only have been
          // touched.
          this.emit('released', slot, !wasRepeated);
          endSilence?.();
          endSilence = undefined;
        },
        catchUp: () => this.#waitForShell(),
      });
      this.#shortcuts.set(slot, { accelerator, key });
      return true;
    });
  }

  async unregisterKeybinding(name: string): Promise<boolean> {
    const slot = slotNamed(name);
    return this.#attempt('unregister a hotkey', async () => {
      // This one comes and goes with each dictation.
      if (slot === 'cancel') await this.#keybindings.letGo(slot);
      else await this.#keybindings.remove(slot);
      // Reached only if GNOME let go of the keybinding; after an error the slot still counts as
      // registered.
      this.#shortcuts.delete(slot);
    });
  }

  async close(): Promise<void> {
    await this.#attempt('give the hotkeys back', () => this.#keybindings.remove(...GNOME_SLOTS));
    this.#watch?.close();
    this.#service?.connection.end();
  }

  #see(accelerator: string, at: number): void {
    for (const shortcut of this.#shortcuts.values()) {
      if (shortcut.accelerator === accelerator) shortcut.key.tell(at);
    }
  }

  /** Where the shell can't be watched, the commands of shortcuts are all that tells of them. */
  #hearCommand(slot: GnomeSlot): void {
    // Where the shell does tell of this accelerator, the command is dropped, or one press would be
    // told twice.
    const shortcut = this.#shortcuts.get(slot);
    if (shortcut && !this.#watch?.knows(shortcut.accelerator)) shortcut.key.tell(performance.now());
  }

  /** Until it answers, which it does in its turn. */
  async #waitForShell(): Promise<void> {
    const question = {
      destination: SHELL,
      path: '/org/gnome/Shell',
      interface: 'org.freedesktop.DBus.Properties',
    };
    const mode = { member: 'Get', signature: 'ss', body: [SHELL, 'Mode'] };
    // A failed answer is swallowed, because `RepeatedKey` waits for this before it releases: a
    // rejection would leave the key held.
    await this.#service?.invoke({ ...question, ...mode }).catch(() => {});
  }

  async #followKeyboard(bus: MessageBus): Promise<void> {
    const read = async () => {
      // When the settings can't be read, the empty text keeps the last delay and interval, and
      // counts as repeating.
      const settings = await gsettings(this.#env, 'list-recursively', KEYBOARD).catch(() => '');
      // Finds 400 in a line that ends in " delay uint32 400". A key that is missing gives NaN,
      // which `||` below turns into the value known before, as it does a 0.
      const numberOf = (key: string) => Number(new RegExp(` ${key} uint32 (\\d+)`).exec(settings)?.[1]);
      this.#repeat.delay = numberOf('delay') || this.#repeat.delay;
      this.#repeat.interval = numberOf('repeat-interval') || this.#repeat.interval;
      const toldReleases = this.tellsReleases;
      this.tellsReleases = !settings.includes(' repeat false');
      // Told only when the answer turns, not at each change of the delay or interval.
      if (this.tellsReleases !== toldReleases) this.emit('changed');
    };
    const [path, writer] = ['/ca/desrt/dconf/Writer/user', 'ca.desrt.dconf.Writer'];
    bus.signals.on(bus.mangle(path, writer, 'Notify'), read);
    // The closing slash makes `arg0path` match whatever lies beneath the keyboard's settings.
    // Listening comes before the first read, so that a change in between isn't missed.
    await bus.watch(`path='${path}',interface='${writer}',arg0path='/${KEYBOARD.replaceAll('.', '/')}/'`);
    await read();
  }

  /** Whether it worked. */
  async #attempt(what: string, work: () => Promise<unknown>): Promise<boolean> {
    try {
      // Only an outright false is a refusal; work that returns nothing has succeeded unless it
      // threw.
      return (await work()) !== false;
    } catch (error) {
      debugLogger.debug(`GNOME did not ${what}`, { error }, 'hotkey');
      return false;
    }
  }
}

const isGnomeSlot = (name: string): name is GnomeSlot => (GNOME_SLOTS as string[]).includes(name);

function slotNamed(name: string): GnomeSlot {
  if (!isGnomeSlot(name)) throw new Error(`GNOME has no shortcut for ${name}`);
  return name;
}

export async function openGnomeShortcuts(env: NodeJS.ProcessEnv): Promise<DesktopShortcuts | undefined> {
  const gnome = new GnomeShortcutManager(env);
  // The desktop is checked first, so that `init` never touches keybindings elsewhere.
  return isGnome(env) && (await gnome.init()) ? gnome : undefined;
}
