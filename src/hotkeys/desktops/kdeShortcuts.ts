import type { DBusInterface, MessageBus } from 'dbus-native';
import { debugLogger } from '../../base/debugLogger.ts';
import type { DesktopShortcuts, KeybindingAnswer } from './desktopShortcuts.ts';
import { openSessionBus } from './offerShortcuts.ts';
import { convertToQtKeyCode, isModifiersOnly } from './qtKeyCode.ts';

const SERVICE = 'org.kde.kglobalaccel';
const MAIN = { path: '/kglobalaccel', interface: 'org.kde.KGlobalAccel' };
const COMPONENT_NAME = 'halvora';
/** The key that is asked for, in place of one that KDE remembers. */
const SET_PRESENT = 2;

interface Shortcut {
  code: number;
  callback: () => void;
  /** KDE told of a press, and will tell of its release. */
  isDown: boolean;
}

const actionId = (slot: string) => [COMPONENT_NAME, slot, 'Vorlen', `Vorlen ${slot}`];

/** Hotkeys among KDE's global shortcuts. They stay there when this process is killed; the next start replaces them. */
export class KDEShortcutManager implements DesktopShortcuts {
  readonly name = 'KDE';
  readonly label = 'KDE D-Bus shortcut';
  readonly yieldsToCapture = false;
  readonly #isWayland: boolean;
  readonly #bus: MessageBus;
  readonly #kglobalaccel: DBusInterface;
  readonly #shortcuts = new Map<string, Shortcut>();
  #isListening = false;
  #tellsReleases = false;

  constructor(isWayland: boolean, bus: MessageBus, kglobalaccel: DBusInterface) {
    this.#isWayland = isWayland;
    this.#bus = bus;
    this.#kglobalaccel = kglobalaccel;
  }

  get registeredSlots(): ReadonlySet<string> {
    return new Set(this.#shortcuts.keys());
  }

  /** Escape, registered here, would be dead for all programs after a crash. */
  serves(slot: string): boolean {
    return slot !== 'cancel';
  }

  async registerKeybinding(hotkey: string, slot: string, callback: () => void): Promise<KeybindingAnswer> {
    const code = convertToQtKeyCode(hotkey);
    if (code === null) return false;
    if (isModifiersOnly(code) && !this.#isWayland) return 'modifier-only';
    if (await this.#isTaken(code)) return 'conflict';
    try {
      if (!(await this.#assign(slot, code))) {
        const before = this.#shortcuts.get(slot);
        if (before) await this.#assign(slot, before.code);
        else await this.#kglobalaccel.unRegister(actionId(slot));
        return 'conflict';
      }
      this.#shortcuts.set(slot, { code, callback, isDown: false });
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
    await component.$subscribe('globalShortcutReleased', (_, action: string) => {
      const shortcut = this.#find(action);
      if (shortcut) shortcut.isDown = false;
    });
    this.#tellsReleases = 'globalShortcutReleased' in component.$signals; // older versions don't
    const daemon = await this.#bus
      .getService('org.freedesktop.DBus')
      .getInterface('/org/freedesktop/DBus', 'org.freedesktop.DBus');
    await daemon.$subscribe('NameOwnerChanged', (name: string, _, owner: string) => {
      if (name === SERVICE && owner) void this.#registerAgain();
    });
    this.#isListening = true;
  }

  /** KDE's service was started anew, and knows nobody yet. */
  async #registerAgain(): Promise<void> {
    for (const [slot, shortcut] of this.#shortcuts) {
      shortcut.isDown = false;
      const isOurs = await this.#assign(slot, shortcut.code).catch(() => false);
      debugLogger.info("KDE's shortcuts were restarted", { slot, isOurs }, 'hotkey');
    }
  }

  /** A key that is held is told of again and again. */
  #press(action: string): void {
    const shortcut = this.#find(action);
    if (!shortcut) debugLogger.debug('KDE told of an unknown hotkey', { action }, 'hotkey');
    if (!shortcut || shortcut.isDown) return;
    shortcut.isDown = this.#tellsReleases;
    shortcut.callback();
  }

  /** Some versions give the name that people read: "Vorlen dictation", or "Vorlen" alone. */
  #find(action: string): Shortcut | undefined {
    return this.#shortcuts.get(action.replace(/^Vorlen ?/, '') || 'dictation');
  }
}

export async function openKDEShortcuts(env: NodeJS.ProcessEnv): Promise<DesktopShortcuts | undefined> {
  if (!env.XDG_CURRENT_DESKTOP?.toLowerCase().includes('kde')) return undefined;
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
