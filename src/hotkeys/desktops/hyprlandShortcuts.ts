/*
 * Binds the dictation hotkey in the running Hyprland through `hyprctl`. The bind runs a command
 * that calls `Toggle` on the session bus, and that reaches the callback registered last. One bind
 * is held at a time, so a new one first removes the old. `init` must come before any registration,
 * since it offers the method that the command calls.
 */
import { EventEmitter } from 'node:events';
import { debugLogger } from '../../base/debugLogger.ts';
import { runTool } from '../../base/runTool.ts';
import type { DesktopShortcuts, DesktopShortcutsEvents } from './desktopShortcuts.ts';
import { convertToHyprlandFormat, isValidHotkey } from './hyprlandBind.ts';
import { offerShortcuts, shortcutCommand } from './offerShortcuts.ts';

const PROBE_LIMIT_MS = 3000;
const TIME_LIMIT_MS = 5000;

/**
 * Either sign is enough: the signature of an instance or the name of the desktop.
 */
const isHyprland = ({ HYPRLAND_INSTANCE_SIGNATURE, XDG_CURRENT_DESKTOP = '' }: NodeJS.ProcessEnv) =>
  Boolean(HYPRLAND_INSTANCE_SIGNATURE) || XDG_CURRENT_DESKTOP.toLowerCase().includes('hyprland');

/** The dictation hotkey as a bind of the running compositor; its own settings stay as they are. */
export class HyprlandShortcutManager
  extends EventEmitter<DesktopShortcutsEvents>
  implements DesktopShortcuts
{
  readonly name = 'Hyprland';
  readonly label = 'Hyprland native shortcut';
  readonly tellsReleases = false;
  readonly #env: NodeJS.ProcessEnv;
  #service: { close(): void } | undefined;
  #callback: () => void = () => {};
  /**
   * The bind exactly as `hyprctl` was given it, because `unbind` has to name the same one.
   */
  #currentBinding: string | null = null;

  constructor(env: NodeJS.ProcessEnv) {
    super();
    this.#env = env;
  }

  /** Whether the compositor answers, and the presses can reach us. */
  async init(): Promise<boolean> {
    // Asking for the version changes nothing, and has a shorter limit so that a silent compositor
    // doesn't hold up the start for long.
    if (!(await this.#run(['version'], PROBE_LIMIT_MS))) return false;
    // Looks the callback up at each press, so a later registration needs no new service.
    this.#service = await offerShortcuts({ Toggle: () => this.#callback() }, this.#env);
    return this.#service !== undefined;
  }

  get registeredSlots(): ReadonlySet<string> {
    return new Set(this.#currentBinding ? ['dictation'] : []);
  }

  serves(slot: string): boolean {
    return slot === 'dictation';
  }

  /** When the compositor refuses the new bind, the old one is gone all the same. */
  async registerKeybinding(hotkey: string, _slot: string, callback: () => void): Promise<boolean> {
    // The commas of a bind separate its parts, so a text such as "F8, exec, reboot" must be
    // refused before it gets into one.
    const bindKey = isValidHotkey(hotkey) ? convertToHyprlandFormat(hotkey) : null;
    if (!bindKey) return false;
    await this.unregisterKeybinding();
    const isBound = await this.#run(['keyword', 'bind', `${bindKey}, exec, ${shortcutCommand('Toggle')}`]);
    if (!isBound) return false;
    this.#currentBinding = bindKey;
    this.#callback = callback;
    return true;
  }

  async unregisterKeybinding(): Promise<boolean> {
    const bindKey = this.#currentBinding;
    this.#currentBinding = null;
    // With nothing bound there is nothing to undo, which counts as success.
    return bindKey === null || this.#run(['keyword', 'unbind', bindKey]);
  }

  async close(): Promise<void> {
    await this.unregisterKeybinding();
    this.#service?.close();
  }

  async #run(args: string[], limitMs = TIME_LIMIT_MS): Promise<boolean> {
    try {
      await runTool('hyprctl', args, { limitMs, env: this.#env });
      return true;
    } catch (error) {
      debugLogger.debug('Hyprland refused', { args, error }, 'hotkey');
      return false;
    }
  }
}

export async function openHyprlandShortcuts(env: NodeJS.ProcessEnv): Promise<DesktopShortcuts | undefined> {
  if (env.XDG_SESSION_TYPE !== 'wayland' || !isHyprland(env)) return undefined;
  const hyprland = new HyprlandShortcutManager(env);
  return (await hyprland.init()) ? hyprland : undefined;
}
