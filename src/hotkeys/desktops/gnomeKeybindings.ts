import { spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import { runTool } from '../../base/runTool.ts';
import { isSameShortcut } from './gnomeAccelerator.ts';
import { BUS_NAME, shortcutCall } from './offerShortcuts.ts';

const TIME_LIMIT_MS = 5000;
const MEDIA_KEYS = 'org.gnome.settings-daemon.plugins.media-keys';
const FOLDER = '/org/gnome/settings-daemon/plugins/media-keys/custom-keybindings';

/** As GNOME's settings show them to people. */
const OURS = {
  dictation: { path: `${FOLDER}/halvora/`, name: 'Vorlen Toggle', method: 'Toggle' },
  cancel: { path: `${FOLDER}/halvora-cancel/`, name: 'Vorlen Cancel', method: 'Cancel' },
  agent: { path: `${FOLDER}/halvora-agent/`, name: 'Vorlen Agent', method: 'ToggleAgent' },
  meeting: { path: `${FOLDER}/halvora-meeting/`, name: 'Vorlen Meeting', method: 'ToggleMeeting' },
} as const;

export type GnomeSlot = keyof typeof OURS;
export const GNOME_SLOTS = Object.keys(OURS) as GnomeSlot[];
export const methodOf = (slot: GnomeSlot) => OURS[slot].method;

export const gsettings = (env: NodeJS.ProcessEnv, ...args: string[]): Promise<string> =>
  runTool('gsettings', args, { limitMs: TIME_LIMIT_MS, env });

/**
 * Our keys among the shortcuts that the person and other programs have added. GNOME keeps them when this process is
 * killed, and even the machine: then the next press gives them back. Whatever can't read the others fails, and writes
 * nothing.
 */
export class GnomeKeybindings {
  readonly #env: NodeJS.ProcessEnv;
  /** The last key of each of ours that is still among them, if only without a key. */
  readonly #lastKeys = new Map<GnomeSlot, string>();

  constructor(env: NodeJS.ProcessEnv) {
    this.#env = env;
  }

  /** False when somebody else has the key. */
  async take(slot: GnomeSlot, accelerator: string): Promise<boolean> {
    const { path, name, method } = OURS[slot];
    const set = (key: string, value: string) => this.#run('set', schemaAt(path), key, value);
    if (this.#lastKeys.get(slot) === accelerator) {
      await set('binding', accelerator);
      return true;
    }
    const paths = await this.#list();
    const others = paths.filter((other) => other !== path);
    for (const other of others) {
      const binding = await this.#run('get', schemaAt(other), 'binding').catch(() => '');
      if (isSameShortcut(binding.trim().replace(/^'|'$/g, ''), accelerator)) return false;
    }
    await set('binding', accelerator);
    if (!paths.includes(path)) {
      await set('name', name);
      await set('command', commandFor(method));
      await this.#write([...paths, path]);
    }
    this.#lastKeys.set(slot, accelerator);
    return true;
  }

  /** For a key that comes and goes with each dictation: what it takes to have it again is one step. */
  async letGo(slot: GnomeSlot): Promise<void> {
    await this.#run('reset', schemaAt(OURS[slot].path), 'binding');
  }

  /**
   * Takes the command of a key until the answer is called: GNOME would run it 33 times a second while the key is held,
   * and do little else. A program of its own gives it back, also when we are killed.
   */
  silence(slot: GnomeSlot): () => void {
    const { path, method } = OURS[slot];
    const args = ['-c', SILENCE, 'sh', schemaAt(path), commandFor(method)];
    const program = spawn('/bin/sh', args, {
      env: this.#env,
      detached: true,
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    });
    program.on('error', () => {});
    const line = program.stdio[3] as Socket;
    return () => void line.destroy();
  }

  async remove(...slots: GnomeSlot[]): Promise<void> {
    for (const slot of slots) this.#lastKeys.delete(slot);
    const paths = await this.#list();
    const ours = slots.map((slot): string => OURS[slot].path).filter((path) => paths.includes(path));
    if (ours.length === 0) return;
    await this.#write(paths.filter((path) => !ours.includes(path)));
    for (const path of ours) await this.#run('reset-recursively', schemaAt(path));
  }

  #run(...args: string[]): Promise<string> {
    return gsettings(this.#env, ...args);
  }

  async #list(): Promise<string[]> {
    const printed = await this.#run('get', MEDIA_KEYS, 'custom-keybindings');
    return Array.from(printed.matchAll(/'([^']+)'/g), ([, path = '']) => path);
  }

  async #write(paths: string[]): Promise<void> {
    const list = paths.map((path) => `'${path}'`).join(', ');
    await this.#run('set', MEDIA_KEYS, 'custom-keybindings', `[${list}]`);
  }
}

const schemaAt = (path: string) => `${MEDIA_KEYS}.custom-keybinding:${path}`;

/** In the background, it is no child of ours that is killed with us. A shortcut may have been removed meanwhile. */
const SILENCE = `{
  gsettings set "$1" command ""
  cat <&3
  [ "$(gsettings get "$1" binding)" = "''" ] || gsettings set "$1" command "$2"
} &`;

/** What GNOME runs at each press. */
function commandFor(method: (typeof OURS)[GnomeSlot]['method']): string {
  const ids = Object.values(OURS).map(({ path }) => path.split('/').at(-2));
  const steps = [
    'exec >/dev/null 2>&1',
    'ask() { dbus-send --session --print-reply --reply-timeout=300 "$@"; }',
    `ask ${shortcutCall(method)} && exit`,
    // Nobody has answered, and if nobody is there, all our keys are free again.
    `keys=${MEDIA_KEYS} folder=${FOLDER}`,
    'others=$(gsettings get $keys custom-keybindings | sed -E "s:.$folder/halvora[a-z-]*/.(, )?::g; s:, ]:]:")',
    `ask --dest=org.freedesktop.DBus / org.freedesktop.DBus.GetNameOwner string:${BUS_NAME} && exit`,
    'gsettings set $keys custom-keybindings "$others"',
    `for id in ${ids.join(' ')}; do gsettings reset-recursively $keys.custom-keybinding:$folder/$id/; done`,
  ];
  return `sh -c '${steps.join('; ')}'`;
}
