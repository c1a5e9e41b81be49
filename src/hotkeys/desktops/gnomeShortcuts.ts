import { debugLogger } from '../../base/debugLogger.ts';
import { runTool } from '../../base/runTool.ts';
import type { DesktopShortcuts } from './desktopShortcuts.ts';
import { convertToGnomeFormat, isSameShortcut, isValidShortcut } from './gnomeAccelerator.ts';
import { offerShortcuts, type ShortcutMethod, shortcutCommand } from './offerShortcuts.ts';

const TIME_LIMIT_MS = 5000;
const MEDIA_KEYS = 'org.gnome.settings-daemon.plugins.media-keys';
const FOLDER = '/org/gnome/settings-daemon/plugins/media-keys/custom-keybindings';

const SLOTS: Record<string, { path: string; name: string; method: ShortcutMethod }> = {
  dictation: { path: `${FOLDER}/halvora/`, name: 'Vorlen Toggle', method: 'Toggle' },
  agent: { path: `${FOLDER}/halvora-agent/`, name: 'Vorlen Agent', method: 'ToggleAgent' },
  meeting: { path: `${FOLDER}/halvora-meeting/`, name: 'Vorlen Meeting', method: 'ToggleMeeting' },
};

export const isGnome = ({ XDG_CURRENT_DESKTOP = '' }: NodeJS.ProcessEnv) =>
  /gnome|ubuntu|unity/.test(XDG_CURRENT_DESKTOP.toLowerCase());

/**
 * Hotkeys among the person's own keyboard shortcuts. They stay there when this process is killed; the next start
 * finds them by their paths.
 */
export class GnomeShortcutManager implements DesktopShortcuts {
  readonly name = 'GNOME';
  readonly label = 'GNOME native shortcut';
  readonly yieldsToCapture = true;
  readonly registeredSlots = new Set<string>();
  readonly #env: NodeJS.ProcessEnv;
  readonly #callbacks = new Map<string, () => void>();
  #service: { close(): void } | undefined;

  constructor(env: NodeJS.ProcessEnv) {
    this.#env = env;
  }

  /** Whether the presses can reach us. */
  async init(): Promise<boolean> {
    const press = (slot: string) => () => this.#callbacks.get(slot)?.();
    const methods = Object.entries(SLOTS).map(([slot, { method }]) => [method, press(slot)]);
    this.#service = await offerShortcuts(Object.fromEntries(methods), this.#env);
    return this.#service !== undefined;
  }

  serves(slot: string): boolean {
    return slot in SLOTS;
  }

  async registerKeybinding(hotkey: string, slot: string, callback: () => void): Promise<boolean> {
    const accelerator = convertToGnomeFormat(hotkey);
    if (!isValidShortcut(accelerator)) return false;
    const { path, name, method } = slotNamed(slot);
    return this.#attempt('register', slot, async () => {
      const paths = await this.getExistingKeybindings();
      if (await this.#findConflictingBinding(accelerator, paths, path)) return false;
      const isNew = !this.registeredSlots.has(slot);
      if (isNew) await this.#set(path, 'name', name);
      await this.#set(path, 'binding', accelerator);
      if (isNew) await this.#set(path, 'command', shortcutCommand(method));
      if (!paths.includes(path)) await this.#setExistingKeybindings([...paths, path]);
      this.#callbacks.set(slot, callback);
      this.registeredSlots.add(slot);
      return true;
    });
  }

  async unregisterKeybinding(slot: string): Promise<boolean> {
    const { path } = slotNamed(slot);
    return this.#attempt('unregister', slot, async () => {
      const paths = await this.getExistingKeybindings();
      await this.#setExistingKeybindings(paths.filter((other) => other !== path));
      for (const key of ['name', 'binding', 'command']) await this.#run('reset', schemaAt(path), key);
      this.registeredSlots.delete(slot);
      return true;
    });
  }

  async close(): Promise<void> {
    for (const slot of [...this.registeredSlots]) await this.unregisterKeybinding(slot);
    this.#service?.close();
  }

  /** The paths of all shortcuts that the person or any program added. Without them nothing may be written. */
  async getExistingKeybindings(): Promise<string[]> {
    const printed = await this.#run('get', MEDIA_KEYS, 'custom-keybindings');
    return Array.from(printed.matchAll(/'([^']+)'/g), ([, path = '']) => path);
  }

  #setExistingKeybindings(paths: string[]): Promise<string> {
    const list = paths.map((path) => `'${path}'`).join(', ');
    return this.#run('set', MEDIA_KEYS, 'custom-keybindings', `[${list}]`);
  }

  async #findConflictingBinding(accelerator: string, paths: string[], own: string) {
    for (const path of paths) {
      if (path === own) continue;
      const binding = await this.#run('get', schemaAt(path), 'binding').catch(() => '');
      if (isSameShortcut(binding.trim().replace(/^'|'$/g, ''), accelerator)) return path;
    }
    return undefined;
  }

  #set(path: string, key: string, value: string): Promise<string> {
    return this.#run('set', schemaAt(path), key, value);
  }

  #run(...args: string[]): Promise<string> {
    return runTool('gsettings', args, { limitMs: TIME_LIMIT_MS, env: this.#env });
  }

  async #attempt(what: string, slot: string, work: () => Promise<boolean>): Promise<boolean> {
    try {
      return await work();
    } catch (error) {
      debugLogger.debug(`GNOME did not ${what} a hotkey`, { slot, error }, 'hotkey');
      return false;
    }
  }
}

const schemaAt = (path: string) => `${MEDIA_KEYS}.custom-keybinding:${path}`;

function slotNamed(slot: string) {
  const found = SLOTS[slot];
  if (!found) throw new Error(`GNOME has no shortcut for ${slot}`);
  return found;
}

export async function openGnomeShortcuts(env: NodeJS.ProcessEnv): Promise<DesktopShortcuts | undefined> {
  const gnome = new GnomeShortcutManager(env);
  return isGnome(env) && (await gnome.init()) ? gnome : undefined;
}
