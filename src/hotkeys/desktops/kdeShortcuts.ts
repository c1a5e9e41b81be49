import { EventEmitter } from 'node:events';
import { join } from 'node:path';
import type { DBusInterface, MessageBus } from 'dbus-native';
import { debugLogger } from '../../base/debugLogger.ts';
import { openSessionBus } from '../../base/sessionBus.ts';
import type { DesktopShortcuts, DesktopShortcutsEvents, KeybindingAnswer } from './desktopShortcuts.ts';
import { BUS_NAME } from './offerShortcuts.ts';
import { convertToQtKeyCode, isModifiersOnly } from './qtKeyCode.ts';

const SERVICE = 'org.kde.kglobalaccel';
const MAIN = { path: '/kglobalaccel', interface: 'org.kde.KGlobalAccel' };
const COMPONENT_NAME = 'halvora';
const KEEPER = join(import.meta.dirname, 'giveKeysBack.js');
/** The key that is asked for, in place of one that KDE remembers. */
const SET_PRESENT = 2;
/** When the key that cancels is pressed, KDE tells of this one's release first. */
const RELEASE_DELAY_MS = 20;
/** No person lets go of a key, or presses it again, sooner. */
const SHORTEST_PRESS_MS = 40;
/** A key that is held begins to repeat sooner. */
const LONGEST_DELAY_MS = 1000;

interface Shortcut {
  code: number;
  callback: () => void;
  /** KDE told of a press, and will tell of its release. */
  isDown: boolean;
  pressedAt: number;
  /** The last time that KDE told anything of it. */
  toldAt: number;
}

const actionId = (slot: string) => [COMPONENT_NAME, slot, 'Vorlen', `Vorlen ${slot}`];

export const isKDE = ({ XDG_CURRENT_DESKTOP = '' }: NodeJS.ProcessEnv) =>
  XDG_CURRENT_DESKTOP.toLowerCase().includes('kde');

/** Hotkeys among KDE's global shortcuts. They would stay there when this process is killed. */
export class KDEShortcutManager extends EventEmitter<DesktopShortcutsEvents> implements DesktopShortcuts {
  readonly name = 'KDE';
  readonly label = 'KDE D-Bus shortcut';
  readonly #isWayland: boolean;
  readonly #bus: MessageBus;
  readonly #kglobalaccel: DBusInterface;
  readonly #shortcuts = new Map<string, Shortcut>();
  #isListening = false;
  #hearsReleases = false;

  constructor(isWayland: boolean, bus: MessageBus, kglobalaccel: DBusInterface) {
    super();
    this.#isWayland = isWayland;
    this.#bus = bus;
    this.#kglobalaccel = kglobalaccel;
  }

  get registeredSlots(): ReadonlySet<string> {
    return new Set(this.#shortcuts.keys());
  }

  get tellsReleases(): boolean {
    return this.#isWayland && this.#hearsReleases;
  }

  /** X11 gives the cancel key back by itself when we are killed. */
  serves(slot: string): boolean {
    return slot !== 'cancel' || this.#isWayland;
  }

  async registerKeybinding(hotkey: string, slot: string, callback: () => void): Promise<KeybindingAnswer> {
    const code = convertToQtKeyCode(hotkey);
    if (code === null) return false;
    if (isModifiersOnly(code)) return 'modifier-only'; // KDE takes them, and tells of no press
    if (await this.#isTaken(code)) return 'conflict';
    try {
      if (!(await this.#assign(slot, code))) {
        const before = this.#shortcuts.get(slot);
        if (before) await this.#assign(slot, before.code);
        else await this.#kglobalaccel.unRegister(actionId(slot));
        return 'conflict';
      }
      this.#shortcuts.set(slot, { code, callback, isDown: false, pressedAt: 0, toldAt: 0 });
      await this.#listen();
      return true;
    } catch (error) {
      debugLogger.debug('KDE did not register a hotkey', { slot, hotkey, error }, 'hotkey');
      await this.unregisterKeybinding(slot);
      return false;
    }
  }

  async unregisterKeybinding(slot: string): Promise<boolean> {
    try {
      await this.#kglobalaccel.unRegister(actionId(slot));
      return this.#shortcuts.delete(slot);
    } catch (error) {
      debugLogger.debug('KDE did not unregister a hotkey', { slot, error }, 'hotkey');
      return false;
    }
  }

  async close(): Promise<void> {
    await Promise.all([...this.#shortcuts.keys()].map((slot) => this.unregisterKeybinding(slot)));
    this.#bus.connection.end();
  }

  /** Not every version can tell; then the answer to the registration does. */
  async #isTaken(code: number): Promise<boolean> {
    try {
      const owners = await this.#bus.invoke<unknown>({
        destination: SERVICE,
        ...MAIN,
        member: 'globalShortcutsByKey',
        signature: 'aii',
        body: [[code], 0],
      });
      return (
        Array.isArray(owners) && owners.some((owner) => Array.isArray(owner) && owner[0] !== COMPONENT_NAME)
      );
    } catch (error) {
      debugLogger.debug("KDE doesn't tell whose a key is", { reason: (error as Error).message }, 'hotkey');
      return false;
    }
  }

  /** False when another program has the key: KDE then answers with another one. */
  async #assign(slot: string, code: number): Promise<boolean> {
    const id = actionId(slot);
    await this.#kglobalaccel.unRegister(id).catch(() => {});
    await this.#kglobalaccel.doRegister(id);
    const [assigned = code] = await this.#kglobalaccel.setShortcut(id, [code], SET_PRESENT);
    return assigned === code;
  }

  /** KDE has an object for us only once it has a shortcut of ours. */
  async #listen(): Promise<void> {
    if (this.#isListening) return;
    const component = await this.#bus
      .getService(SERVICE)
      .getInterface(`/component/${COMPONENT_NAME}`, 'org.kde.kglobalaccel.Component');
    await component.$subscribe('globalShortcutPressed', (_, action: string) => this.#press(action));
    await component.$subscribe('globalShortcutReleased', (_, action: string) => this.#release(action));
    this.#hearsReleases = 'globalShortcutReleased' in component.$signals; // older versions don't
    const daemon = await this.#bus
      .getService('org.freedesktop.DBus')
      .getInterface('/org/freedesktop/DBus', 'org.freedesktop.DBus');
    await daemon.$subscribe('NameOwnerChanged', (name: string, _, owner: string) => {
      if (name === SERVICE && owner) void this.#registerAgain();
    });
    this.#isListening = true;
    this.#leaveKeeper();
  }

  /** KWin itself gives our keys back when we are killed: no program of ours can, which may be killed with us. */
  #leaveKeeper(): void {
    const kwin = { destination: 'org.kde.KWin', path: '/Scripting', interface: 'org.kde.kwin.Scripting' };
    // All at once: one that is busy answers too late for the last to be asked at all.
    Promise.all([
      this.#bus.requestName(BUS_NAME, 0), // by which it sees that we are there
      this.#bus.invoke({ ...kwin, member: 'loadScript', signature: 'ss', body: [KEEPER, 'vorlen'] }),
      this.#bus.invoke({ ...kwin, member: 'start' }),
    ]).catch(({ message }: Error) => {
      debugLogger.debug('No KWin to give hotkeys back', { reason: message }, 'hotkey');
    });
  }

  /** KDE's service was started anew, and knows nobody yet. */
  async #registerAgain(): Promise<void> {
    for (const [slot, shortcut] of this.#shortcuts) {
      shortcut.isDown = false;
      const isOurs = await this.#assign(slot, shortcut.code).catch(() => false);
      debugLogger.info("KDE's shortcuts were restarted", { slot, isOurs }, 'hotkey');
    }
    this.#leaveKeeper();
  }

  #press(action: string): void {
    const shortcut = this.#shortcuts.get(slotOf(action));
    if (!shortcut) {
      debugLogger.debug('KDE told of an unknown hotkey', { action }, 'hotkey');
      return;
    }
    const now = performance.now();
    const isRepeated = now - shortcut.toldAt < (shortcut.isDown ? LONGEST_DELAY_MS : SHORTEST_PRESS_MS);
    Object.assign(shortcut, { toldAt: now, isDown: this.#hearsReleases });
    if (isRepeated) return;
    shortcut.pressedAt = now;
    shortcut.callback();
  }

  /** Under X11 KDE 6 also tells of releases while a key is held: right after the press, and right before a repeat. */
  #release(action: string): void {
    const slot = slotOf(action);
    const shortcut = this.#shortcuts.get(slot);
    const now = performance.now();
    if (!shortcut || (!this.#isWayland && now - shortcut.pressedAt < SHORTEST_PRESS_MS)) return;
    Object.assign(shortcut, { toldAt: now, isDown: false });
    setTimeout(() => this.emit('released', slot), RELEASE_DELAY_MS);
  }
}

/** Some versions give the name that people read: "Vorlen dictation", or "Vorlen" alone. */
const slotOf = (action: string) => action.replace(/^Vorlen ?/, '') || 'dictation';

export async function openKDEShortcuts(env: NodeJS.ProcessEnv): Promise<DesktopShortcuts | undefined> {
  if (!isKDE(env)) return undefined;
  const bus = await openSessionBus(env);
  if (!bus) return undefined;
  try {
    const kglobalaccel = await bus.getService(SERVICE).getInterface(MAIN.path, MAIN.interface);
    return new KDEShortcutManager(env.XDG_SESSION_TYPE === 'wayland', bus, kglobalaccel);
  } catch (error) {
    debugLogger.debug("KDE's shortcuts can't be reached", { error }, 'hotkey');
    bus.connection.end();
    return undefined;
  }
}
